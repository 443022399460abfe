// The glass that flies in a pop-up's place while that opens or closes.
import { create, px, setVars } from '../motion/index.ts';
import type { Lens } from './surfaces.ts';

export type Box = [l: number, t: number, r: number, b: number];

export interface Source {
  /** None for a bare point. */
  element?: HTMLElement;
  box: Box;
  radius: number;
}

export interface MorphRecord extends Lens {
  element: HTMLElement;
  home: Box;
  source?: Source;
  shadow: string;
  /** Its ancestors as they were when it opened, the parent first, and the height at which it lay. */
  trail: HTMLElement[];
  z: string;
  /** The backdrop that dims the page behind it. */
  dim: Element | null;
}

const BACKDROPS = '.modal-backdrop, .settings-backdrop, .sheet-backdrop';
/** Others take the presence of these for an open dialog or menu. */
const NOT_COPIED = `${BACKDROPS}, .menu-backdrop`;

export function boxOf(element: Element): Box {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return [left, top, right, bottom];
}

export function morphRecord(element: HTMLElement, lens: Lens, source?: Source): MorphRecord {
  const trail: HTMLElement[] = [];
  for (let above = element.parentElement; above; above = above.parentElement) trail.push(above);
  const z =
    [element, ...trail].map((one) => getComputedStyle(one).zIndex).findLast((index) => index !== 'auto') ?? 'auto';
  const dim = element.closest(BACKDROPS);
  return { ...lens, element, source, trail, z, dim, home: boxOf(element), shadow: getComputedStyle(element).boxShadow };
}

export class Ghost {
  readonly element = create('div', 'lg-ghost', create('i', 'lg-cast'));
  /** The origin and scale of what it lies in. */
  #frame = { x: 0, y: 0, k: 1 };
  #size = { w: 1, h: 1 };

  constructor(record: MorphRecord) {
    this.element.inert = true;
    this.takeLook(record);
  }

  takeLook({ w, h, value, shadow }: MorphRecord): void {
    this.#size = { w, h };
    Object.assign(this.element.style, { width: px(w), height: px(h) });
    setVars(this.element, { gf: value, gw: shadow });
  }

  #measure(): void {
    this.element.style.transform = '';
    const { x, y, width } = this.element.getBoundingClientRect();
    this.#frame = { x, y, k: width / this.#size.w || 1 };
  }

  /** Just below the pop-up, whose content shows on it. */
  mountUnder({ element }: MorphRecord): void {
    element.before(this.element);
    this.element.style.zIndex = getComputedStyle(element).zIndex;
    this.#measure();
  }

  /** With the pop-up inside it. Only for one that its view has removed already, and will not touch again. */
  mountClosingGhost({ element, trail, z }: MorphRecord, scrolled: Map<Element, [number, number]>): void {
    const container = trail.find((above) => above.isConnected) ?? document.body;
    // Style rules that go by its former ancestors keep matching.
    const shells = trail.slice(0, trail.indexOf(container)).filter((above) => !above.matches(NOT_COPIED));
    const content = shells.reduce((inner, above) => create('div', `${above.className} lg-shell`, inner), element);
    for (const live of element.querySelectorAll('iframe, video, audio, .lg-ghost')) live.remove();
    for (const named of [element, ...element.querySelectorAll('[id], [name], [role]')])
      for (const mark of ['id', 'name', 'role']) named.removeAttribute(mark);
    element.classList.add('lg-gone');
    element.addEventListener('animationend', ({ target }) => target === element && content.remove());
    this.element.append(content);
    this.element.style.zIndex = z;
    // The page's own layout must not notice it.
    (container.closest(':fullscreen') ?? document.body).append(this.element);
    for (const [scroller, [left, top]] of scrolled)
      if (element.contains(scroller)) scroller.scrollTo({ left, top, behavior: 'instant' });
    this.#measure();
  }

  draw([l, t, r, b]: Box, radius: number, opacity: number): void {
    const { x, y, k } = this.#frame;
    const [sx, sy] = [Math.max(0.004, (r - l) / k / this.#size.w), Math.max(0.004, (b - t) / k / this.#size.h)];
    this.element.style.transform = `translate(${px((l - x) / k)}, ${px((t - y) / k)}) scale(${sx.toFixed(4)}, ${sy.toFixed(4)})`;
    setVars(this.element, { gx: px(radius / sx), gy: px(radius / sy), ga: opacity });
  }
}

/** Lets the dimming of a backdrop that has gone fade out. */
export function fadeDim({ z }: MorphRecord): void {
  const dim = document.body.appendChild(create('div', 'lg-ghost-dim'));
  dim.style.zIndex = z;
  dim.onanimationend = () => dim.remove();
}
