import { swallowNextClick } from '../../../kit/controls/index.ts';
import type { Box, Camera, Point } from '../../pan-zoom/index.ts';
import { type Arrangement, touches } from '../scene/arrangement.ts';

export interface MarqueeOptions {
  mayStart: (event: PointerEvent) => boolean;
  arrangement: () => Arrangement | null;
  onChange: (nodes: string[]) => void;
}

/** Selects the cards that a frame touches, which the pointer pulls open on the canvas. Gives the function that ends it. */
export function marquee(
  stage: HTMLElement,
  frame: HTMLElement,
  camera: Camera,
  { mayStart, arrangement, onChange }: MarqueeOptions,
): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let from: (Point & { id: number; shown: boolean }) | null = null;
  let chosen = '';

  const end = ({ pointerId }: PointerEvent) => {
    if (from?.id !== pointerId) return;
    from = null;
    frame.style.display = 'none';
  };
  stage.addEventListener(
    'pointerdown',
    (event) => {
      if (!mayStart(event)) return;
      event.preventDefault();
      from = { x: event.clientX, y: event.clientY, id: event.pointerId, shown: false };
    },
    { signal },
  );
  stage.addEventListener(
    'pointermove',
    (event) => {
      if (from?.id !== event.pointerId) return;
      if (!from.shown) {
        if (Math.hypot(event.clientX - from.x, event.clientY - from.y) < 4) return;
        from.shown = true;
        stage.setPointerCapture(event.pointerId);
        swallowNextClick();
      }
      const [one, other] = [camera.toCanvas(from), camera.toCanvas({ x: event.clientX, y: event.clientY })];
      const box: Box = {
        x: Math.min(one.x, other.x),
        y: Math.min(one.y, other.y),
        w: Math.abs(one.x - other.x),
        h: Math.abs(one.y - other.y),
      };
      const { style } = frame;
      style.display = 'block';
      style.transform = `translate(${box.x}px, ${box.y}px)`;
      style.width = `${box.w}px`;
      style.height = `${box.h}px`;
      const ids = (arrangement()?.nodes ?? []).filter((node) => touches(node.box, box)).map(({ id }) => id);
      if (ids.join() === chosen) return;
      chosen = ids.join();
      onChange(ids);
    },
    { signal },
  );
  window.addEventListener('pointerup', end, { signal, capture: true });
  window.addEventListener('pointercancel', end, { signal, capture: true });
  return () => listening.abort();
}
