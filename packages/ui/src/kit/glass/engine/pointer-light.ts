// Surfaces near the pointer catch its light. Values are coarse, so that most moves write nothing.
import { reduceMotion } from '../../appearance/index.ts';
import { clamp, px, radiusOf, setVars } from '../motion/index.ts';
import { hasMark } from './level.ts';
import { surfaces } from './surfaces.ts';

const REACH = 120;
const INTENSITY_STEPS = 12;
const GRID = 4;
const NEAR = 0.7;
const PAUSE = 200;

export function installPointerLight(signal: AbortSignal): void {
  /** By element, the values that it was last given. */
  const lit = new Map<HTMLElement, string>();
  // Measured boxes and radii are kept between frames, since measuring every surface in each frame
  // would force layout.
  let boxes = new WeakMap<HTMLElement, { box: DOMRect; r?: number }>();
  let [pointerX, pointerY, frame, lastTime] = [0, 0, 0, 0];

  function unlight(element: HTMLElement): void {
    // Does nothing for an element that is not lit, so light() may call it for each surface out of
    // reach without a write.
    if (!lit.delete(element)) return;
    element.removeAttribute('data-lg-lit');
    setVars(element, { lr: null, lx: null, ly: null, li: null });
  }

  function light(element: HTMLElement): void {
    const known = boxes.get(element) ?? { box: element.getBoundingClientRect() };
    boxes.set(element, known);
    const { left, top, width: w, height: h } = known.box;
    const [x, y] = [pointerX - left, pointerY - top];
    const distance = Math.hypot(Math.max(-x, 0, x - w), Math.max(-y, 0, y - h));
    // Falls off with the square and is rounded to twelfths: 60 px away gives 0.25, or 3/12. From
    // about 96 px the result rounds to 0, so a surface goes dark before REACH.
    const intensity = Math.round(Math.max(1 - distance / REACH, 0) ** 2 * INTENSITY_STEPS) / INTENSITY_STEPS;
    if (intensity === 0 || w === 0 || element.hasAttribute('data-lg-own')) {
      unlight(element);
      return;
    }

    // Outside, the nearest point of the outline is lit.
    known.r ??= radiusOf(element);
    // The nearest point of the box inset by its corner radius. From there the light lies at most
    // one radius away, which keeps it within the rounded outline.
    const [cx, cy] = [clamp(x, known.r, w - known.r), clamp(y, known.r, h - known.r)];
    // With w 100, h 40, r 20 and the pointer at (130, 20), the inset point is (80, 20), 50 away;
    // the share 0.4 puts the light at x = 100, on the edge. A radius of 0 with the pointer inside
    // divides 0 by 0, and the NaN becomes 0.
    const share = Math.min(1, known.r / Math.hypot(x - cx, y - cy)) || 0;
    const onGrid = (value: number) => px(Math.round(value / GRID) * GRID);
    const values = { lx: onGrid(cx + (x - cx) * share), ly: onGrid(cy + (y - cy) * share), li: intensity };
    if (lit.get(element) === JSON.stringify(values)) return;
    if (!lit.has(element))
      setVars(element, { lr: px(Math.round(Math.min(Math.min(w, h) * (w < 1.5 * h ? 0.8 : 1.25), 64))) });
    lit.set(element, JSON.stringify(values));
    element.dataset.lgLit = intensity > NEAR ? 'near' : '';
    setVars(element, values);
  }

  function pointerLightFrame(time: number): void {
    // Steady movement reuses the boxes. After more than 200 ms without a frame they are measured
    // anew.
    if (time - lastTime > PAUSE) boxes = new WeakMap();
    [frame, lastTime] = [0, time];
    for (const element of lit.keys()) if (!surfaces.has(element)) unlight(element);
    for (const element of surfaces.keys()) light(element);
  }

  function unlightAll(): void {
    cancelAnimationFrame(frame);
    // Must return to 0, because moved() asks for a frame only while none is noted.
    frame = 0;
    for (const element of lit.keys()) unlight(element);
  }

  function moved({ clientX, clientY, pointerType, buttons }: PointerEvent): void {
    // A drag needs its frames for what is dragged.
    if (pointerType === 'touch' || buttons !== 0 || hasMark('lg-low') || reduceMotion()) {
      unlightAll();
      return;
    }
    [pointerX, pointerY] = [clientX, clientY];
    frame ||= requestAnimationFrame(pointerLightFrame);
  }
  window.addEventListener('pointermove', moved, { capture: true, passive: true, signal });
  document.documentElement.addEventListener('pointerleave', unlightAll, { signal });
  // The signal removes the listeners, but a pending frame and the marks on lit elements need this.
  signal.addEventListener('abort', unlightAll);
}
