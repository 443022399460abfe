/*
 * Lets the user pick up the pill of a segmented control and drop it on another button. A press on
 * the chosen button lifts it at once, one on another button after a hold or a small movement.
 * Pointer moves then set targets for four springs, and the spring frames draw their state through
 * the segment. The release picks a button and passes the last state on, so that the flight starts
 * where the hand let go. One drag runs at a time, and aborting its controller removes all its
 * listeners.
 */
import { reduceMotion } from '../../appearance/index.ts';
import { clamp, onSpringFrame, Spring } from '../motion/index.ts';
import { muteClick } from './mute-click.ts';
import { type PillState, STANDARD, squeezeAt } from './pill-flight.ts';
import { type Segment, segments } from './segments.ts';

const HOLD_DELAY = 200;
const TAP = 4;
/** So far above or below, a release chooses nothing. */
const FAR = 60;
const RUBBER_BAND = 40;
/** For so many milliseconds a fling carries on. */
const FLING = 60;

/** The springs of a pill in the hand. */
function liftPill(segment: Segment) {
  // Ends a running flight, so the springs start from where the pill was in it.
  const from = segment.stopFlight()!;
  const [c, w] = [new Spring(from.c, [0.14, 0.9], 0.04), new Spring(from.w, STANDARD, 0.04)];
  const [n, u] = [new Spring(from.n, [0.25, 0.6]), new Spring(from.u, [0.3, 0.62])];
  const state = (): PillState => ({ c: c.x, cv: c.v, w: w.x, wv: w.v, n: n.x, nv: n.v, u: u.x, uv: u.v });
  // Keeps syncPill from moving the pill while the springs draw it. Segment.choose clears it.
  segment.isHeld = true;
  segment.sizeSegmentLens(from.w);
  segment.element.classList.add('lg-hand');
  if (segment.element.classList.toggle('lg-up', !reduceMotion())) u.to(1);
  const stop = onSpringFrame(() => {
    const squeeze = reduceMotion() ? 0 : squeezeAt(c.v);
    if (squeeze !== n.g) n.to(squeeze);
    segment.draw(state());
  });

  return {
    /** Beyond the ends it follows less and less, and stretches. */
    follow(centre: number): void {
      const inside = clamp(centre, segment.slots[0]!.c, segment.slots.at(-1)!.c);
      // Nears 40 but never reaches it: 80 px beyond the end gives 20. The centre then moves 10 and
      // the width grows 20, so the inner edge stays and only the outer one stretches.
      const pull = RUBBER_BAND * (1 - 1 / (Math.abs(centre - inside) / (2 * RUBBER_BAND) + 1));
      c.to(inside + (Math.sign(centre - inside) * pull) / 2);
      w.to(segment.slotOf(nearest(segment, centre))!.w + pull);
      // A new size means a new lens filter, so small changes of the target width are left to
      // scaling.
      if (Math.abs(w.g + segment.wide - segment.lw) > 4) segment.sizeSegmentLens(w.g);
    },
    drop(): PillState {
      // Must be read before the springs are jumped, which would lose their speeds.
      const last = state();
      stop();
      for (const spring of [c, w, n, u]) spring.jump(0);
      segment.element.classList.remove('lg-hand');
      return last;
    },
  };
}

function nearest(segment: Segment, centre: number): HTMLButtonElement {
  // A disabled button is never nearer than another. On a tie the earlier button stays.
  const distance = (button: HTMLButtonElement) =>
    button.disabled ? Infinity : Math.abs(segment.slotOf(button)!.c - centre);
  return segment.buttons.reduce((best, button) => (distance(button) < distance(best) ? button : best));
}

function drag(
  segment: Segment,
  button: HTMLButtonElement,
  down: PointerEvent,
  ending: AbortController,
  outer: AbortSignal,
): void {
  const scale = segment.measureSegments();
  const [home, start] = [segment.goal!, segment.slotOf(button)!.c];
  const left = segment.element.getBoundingClientRect().left;
  // The chosen pill keeps its offset from the pointer. From another button, the pill comes to the
  // pointer itself.
  const origin = button === segment.selected ? start : (down.clientX - left) * scale;
  const trail = [down];
  const centreAt = (x: number) => origin + (x - down.clientX) * scale;
  const isFar = () => Math.abs(trail.at(-1)!.clientY - down.clientY) > FAR;
  let hand: ReturnType<typeof liftPill> | undefined;
  let peak = 0;

  function followDrag(): void {
    hand ??= liftPill(segment);
    hand.follow(isFar() ? home.c : centreAt(trail.at(-1)!.clientX));
  }
  // Whichever comes first, the timer or a movement, lifts the pill; the other finds `hand` set.
  const timer = setTimeout(followDrag, HOLD_DELAY);
  if (button === segment.selected) followDrag();

  function moved(event: PointerEvent): void {
    if (event.pointerId !== down.pointerId) return;
    trail.push(event);
    // Never falls, so a drag that returns to its start does not count as a tap.
    peak = Math.max(peak, Math.hypot(event.clientX - down.clientX, event.clientY - down.clientY));
    if (hand || peak > TAP) followDrag();
  }

  function endSegmentDrag(event?: PointerEvent): void {
    if (event && event.pointerId !== down.pointerId) return;
    // First of all, so that no second event can end the same drag.
    ending.abort();
    clearTimeout(timer);
    const from = hand?.drop();
    // Without a lift the browser's own click makes the choice.
    if (!from || outer.aborted) return;
    let chosen = segment.selected ?? button;
    if (event?.type === 'pointerup' && !isFar()) {
      // Speed is taken over the last 80 ms, so a pause before the release cancels the fling. 40 px
      // in 50 ms is 0.8 px/ms and carries on 48 px, though at most half the width of the first
      // slot. The floor of 16 ms avoids a division by zero.
      const earlier = trail.find(({ timeStamp }) => event.timeStamp - timeStamp < 80) ?? event;
      const speed = (event.clientX - earlier.clientX) / Math.max(16, event.timeStamp - earlier.timeStamp);
      chosen =
        peak < TAP ? button : nearest(segment, centreAt(event.clientX + clamp(speed * FLING, -home.w / 2, home.w / 2)));
    }
    // Only a tap on the chosen button keeps its own click.
    if (peak >= TAP || button !== segment.selected) muteClick(outer);
    segment.choose(chosen, from);
  }

  const options = { capture: true, signal: ending.signal };
  window.addEventListener('pointermove', moved, options);
  for (const type of ['pointerup', 'pointercancel'] as const) window.addEventListener(type, endSegmentDrag, options);
  window.addEventListener('keydown', () => endSegmentDrag(), options);
  window.addEventListener('blur', () => endSegmentDrag(), { signal: ending.signal });
  outer.addEventListener('abort', () => endSegmentDrag(), { signal: ending.signal });
}

export function installSegmentDrag(signal: AbortSignal): void {
  let running: AbortController | undefined;
  function pressed(event: PointerEvent): void {
    // Ctrl with a click opens the context menu on a Mac.
    if ((running && !running.signal.aborted) || !event.isPrimary || event.button !== 0 || event.ctrlKey) return;
    const button = event.target instanceof Element ? event.target.closest('button') : null;
    const segment = button?.parentElement && segments.get(button.parentElement);
    // Without a goal there is no pill to lift.
    if (!segment?.goal || button!.matches('.off, .more, :disabled')) return;
    running = new AbortController();
    drag(segment, button!, event, running, signal);
  }
  window.addEventListener('pointerdown', pressed, { capture: true, signal });
}
