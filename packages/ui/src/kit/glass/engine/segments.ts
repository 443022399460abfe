/*
 * Keeps a pill, and a lens for its lifted state, over the chosen button of each segmented control.
 * Observers ask for a sync, which measures the buttons and then either draws the pill in place or
 * flies it there. A flight is computed to its end, handed to the browser as keyframes, and its
 * frames are kept so that it can be stopped in the middle. A drag takes that state, draws by
 * itself while syncs are turned away, and gives its last state back with the choice.
 */
import { reduceMotion } from '../../appearance/index.ts';
import { knobLensFilter } from '../lens/index.ts';
import { clamp, create, px, setVars } from '../motion/index.ts';
import { isFullLens } from './level.ts';
import { FRAME_MS, type PillState, pillGeometry, restAt, type Slot, simulatePillFlight } from './pill-flight.ts';

export const SEGMENTS = '.seg';
/** How far the lifted lens stands out above and below. */
const OVERHANG = 4;

export const segments = new Map<Element, Segment>();

/** A segmented control whose selection is a pill that flies, and can be picked up as a lens. */
export class Segment {
  readonly element: HTMLElement;
  readonly #pill = create('i', 'lg-thumb');
  readonly #lens = create('i', 'lg-lens');
  readonly #ending = new AbortController();
  buttons: HTMLButtonElement[] = [];
  slots: Slot[] = [];
  /**
   * Where the pill rests or is flying to. Undefined while nothing is chosen or the control has no
   * layout.
   */
  goal?: Slot;
  isHeld = false;
  #top = 0;
  h = 0;
  readonly wide = 12;
  lw = 0;
  lh = 0;
  #flight?: { frames: PillState[]; animations: Animation[] };

  constructor(element: HTMLElement) {
    this.element = element;
    element.append(this.#pill, this.#lens);
    element.toggleAttribute('data-lg-seg', true);
    const { signal } = this.#ending;
    const sizes = new ResizeObserver(() => this.syncPill(false));
    // Class changes count only on buttons. The control's own `lg-up` and `lg-hand` are toggled in
    // flights and drags, and would otherwise set off further syncs.
    const changes = new MutationObserver((records) => {
      if (records.some(({ type, target }) => type === 'childList' || target instanceof HTMLButtonElement))
        this.syncPill(true);
    });
    sizes.observe(element);
    changes.observe(element, { subtree: true, childList: true, attributeFilter: ['class'] });
    signal.addEventListener('abort', () => [sizes, changes].map((observer) => observer.disconnect()));
    this.syncPill(false);
  }

  dispose(): void {
    // Aborted first, as this also turns away any later syncPill.
    this.#ending.abort();
    this.stopFlight();
    this.#pill.remove();
    this.#lens.remove();
    this.element.removeAttribute('data-lg-seg');
    this.element.classList.remove('lg-hand', 'lg-up');
    segments.delete(this.element);
  }

  /** Layout pixels per pixel of the screen: a control may stand on something zoomed. */
  measureSegments(): number {
    const { element } = this;
    const box = element.getBoundingClientRect();
    // 300 layout pixels shown as 150 give 2. A difference of up to 1 px is taken for rounding,
    // since offsetWidth is a whole number.
    const scale = box.width && Math.abs(element.offsetWidth - box.width) > 1 ? element.offsetWidth / box.width : 1;
    this.buttons = [...element.querySelectorAll<HTMLButtonElement>(':scope > button')];
    this.slots = this.buttons.map((button) => {
      const { left, width } = button.getBoundingClientRect();
      const w = Number.parseFloat(getComputedStyle(button).width) || button.offsetWidth;
      // Screen distances are scaled to layout pixels, then counted from inside the border and with
      // the scrolled part added. The width needs no scaling, as the computed style is in layout
      // pixels already.
      return { c: (left + width / 2 - box.left) * scale - element.clientLeft + element.scrollLeft, w };
    });
    [this.#top, this.h] = [this.selected?.offsetTop ?? 0, this.selected?.offsetHeight ?? 0];
    return scale;
  }

  get selected(): HTMLButtonElement | undefined {
    return this.buttons.find((button) => button.classList.contains('on'));
  }

  slotOf(button?: HTMLButtonElement): Slot | undefined {
    // A missing button has index -1, which gives undefined.
    return this.slots[this.buttons.indexOf(button!)];
  }

  syncPill(animate: boolean): void {
    if (this.isHeld || this.#ending.signal.aborted) return;
    // Kept from before, because measuring overwrites the top and the height.
    const [goal, top, height] = [this.goal, this.#top, this.h];
    this.measureSegments();
    // A hidden control loses its goal, so when it shows again the pill is placed without a flight.
    const slot = this.element.offsetWidth > 0 ? this.slotOf(this.selected) : undefined;
    this.#pill.hidden = !slot;
    const isThere = slot && goal && Math.max(Math.abs(goal.c - slot.c), Math.abs(goal.w - slot.w)) < 0.2;
    if (isThere && height === this.h && top === this.#top) return;
    // A running flight is redirected even when no animation was asked for; a jump would break it
    // off.
    if (slot && goal && (animate || this.#flight)) {
      this.flyPill(slot);
      return;
    }
    this.goal = slot;
    if (slot) this.draw(restAt(slot));
  }

  sizeSegmentLens(width: number): void {
    // A pill of 80 in a control 36 high gets a lens of 92 by 44.
    [this.lw, this.lh] = [Math.round(width + this.wide), Math.round(this.element.offsetHeight + 2 * OVERHANG)];
    Object.assign(this.#lens.style, { width: px(this.lw), height: px(this.lh) });
    const isFlat = this.#lens.classList.toggle('flat', !isFullLens());
    setVars(this.#lens, { lens: isFlat ? null : knobLensFilter('segment', this.lw, this.lh) });
  }

  /** The pill fades as the lens is lifted. */
  #keyframes(state: PillState) {
    const { c, W, H } = pillGeometry(this, state);
    // Places a box of the laid-out size around the centre and scales it to the wanted one: 80 wide
    // shown as 60 is 0.75. Frames thus change no layout. A size of 0, as before the lens is first
    // sized, divides by 1.
    const placed = (w: number, h: number) =>
      `translate(${px(c - w / 2)}, ${px(this.#top + (this.h - h) / 2)}) scale(${W / (w || 1)}, ${H / (h || 1)})`;
    // They cross over: the lens is opaque from u = 0.5, and the pill is gone from u = 0.625.
    return {
      pill: { transform: placed(this.goal!.w, this.h), opacity: clamp(1 - 1.6 * state.u) },
      lens: { transform: placed(this.lw, this.lh), opacity: clamp(2 * state.u) },
    };
  }

  draw(state: PillState): void {
    if (!this.goal) return;
    const { pill, lens } = this.#keyframes(state);
    Object.assign(this.#pill.style, pill, { width: px(this.goal.w), height: px(this.h) });
    Object.assign(this.#lens.style, lens);
  }

  /** Gives the state that the pill was in. */
  stopFlight(): PillState | undefined {
    const { frames, animations = [] } = this.#flight ?? {};
    // 100 ms into a flight is frame 6, at 60 frames a second. Must come before cancel(), which
    // clears the current time.
    const state = frames?.[Math.round(Number(animations[0]?.currentTime) / FRAME_MS)];
    for (const animation of animations) animation.cancel();
    this.#flight = undefined;
    return state ?? (this.goal && restAt(this.goal));
  }

  /**
   * The default runs before the goal changes, so a resting pill starts from its old slot. A caller
   * that passes `from` must have stopped the flight already.
   */
  flyPill(slot: Slot, from = this.stopFlight() ?? restAt(slot)): void {
    this.goal = slot;
    const frames = simulatePillFlight(from, slot, reduceMotion());
    // The end state is written as style first. The animation covers it while it plays and uncovers
    // it at the end without a jump.
    this.draw(frames.at(-1)!);
    const keyframes = frames.map((frame) => this.#keyframes(frame));
    // Keyframes are spread evenly, so n frames last n - 1 intervals: 61 of them take one second.
    const play = (element: HTMLElement, part: 'pill' | 'lens') =>
      element.animate(
        keyframes.map((frame) => frame[part]),
        (frames.length - 1) * FRAME_MS,
      );
    // A pill that starts unlifted needs no lens, so only one animation is played.
    const isLifted = this.element.classList.toggle('lg-up', from.u > 0.002);
    const animations = [play(this.#pill, 'pill'), ...(isLifted ? [play(this.#lens, 'lens')] : [])];
    this.#flight = { frames, animations };
    animations[0]!.onfinish = () => {
      this.#flight = undefined;
      this.element.classList.remove('lg-up');
    };
  }

  /** Lets go of the pill over a button. A choice that is refused brings it back. */
  choose(button: HTMLButtonElement, from: PillState): void {
    this.measureSegments();
    const slot = this.slotOf(button);
    if (slot) this.flyPill(slot, from);
    // Cleared before the click, or the sync that follows a changed selection would be turned away.
    this.isHeld = false;
    if (button !== this.selected) button.click();
    // By then an accepted choice matches the goal and nothing happens. Otherwise the pill flies
    // back to the button that is still chosen.
    requestAnimationFrame(() => this.syncPill(true));
  }
}

export function followSegments(): void {
  // Controls that left the document go first, which frees their observers. Deleting from a Map
  // while iterating over it is allowed.
  for (const segment of segments.values())
    if (!segment.element.isConnected || segment.element.closest('.lg-ghost')) segment.dispose();
  for (const element of document.querySelectorAll<HTMLElement>(SEGMENTS))
    if (!segments.has(element) && !element.closest('.lg-ghost')) segments.set(element, new Segment(element));
}
