import type { Camera, Point } from './camera.ts';

export interface PanZoomOptions {
  /** Whether a press here moves the canvas. */
  mayPan: (event: PointerEvent) => boolean;
  /** Called when a press has turned into a movement of the canvas. */
  onPan?: () => void;
  /** Tells when two fingers take over from any other gesture, and when they have left again. */
  onPinch?: (pinching: boolean) => void;
  /** How the wheel zooms: by e to the power of `rate` for each pixel, of at most `limit` pixels a step. */
  wheel?: { limit: number; rate: number };
}

/** Small steps, for canvases that are written on. */
export const FINE_WHEEL = { limit: 15, rate: 0.01 };

const THRESHOLD = 3;
const LINE = 16;
const WHEEL = { limit: 40, rate: 0.008 };
/** A flick of the finger goes on for a moment. */
const FRICTION = 0.94;

/** Whether the wheel belongs to what is under the pointer: a field, or a long card that can still scroll. */
function isTaken({ target, deltaY }: WheelEvent): boolean {
  if (!(target instanceof Element)) return false;
  if (target.closest('.nowheel')) return true;
  const area = target.closest('.scrolls');
  if (!area) return false;
  const { scrollTop, scrollHeight, clientHeight } = area;
  return deltaY < 0 ? scrollTop > 0 : scrollTop + clientHeight < scrollHeight - 1;
}

/**
 * Moves and scales a canvas: the wheel and two fingers on a trackpad move it, with Ctrl or ⌘ they zoom; a drag moves
 * it, two fingers pinch. Gives the function that ends it.
 */
export function panAndZoom(stage: HTMLElement, camera: Camera, options: PanZoomOptions): () => void {
  const { mayPan, onPan, onPinch, wheel = WHEEL } = options;
  const listening = new AbortController();
  const { signal } = listening;
  const fingers = new Map<number, Point>();
  let pan: { id: number; from: Point; last: Point; moving: boolean; speed: Point; at: number } | null = null;
  let flick = 0;

  const middle = (): { centre: Point; span: number } => {
    const [one, two] = [...fingers.values()] as [Point, Point];
    return {
      centre: { x: (one.x + two.x) / 2, y: (one.y + two.y) / 2 },
      span: Math.max(20, Math.hypot(one.x - two.x, one.y - two.y)),
    };
  };

  stage.addEventListener(
    'wheel',
    (event) => {
      if (!event.ctrlKey && !event.metaKey && isTaken(event)) return;
      event.preventDefault();
      cancelAnimationFrame(flick);
      const unit = event.deltaMode === 1 ? LINE : event.deltaMode === 2 ? stage.clientHeight : 1;
      let [x, y] = [event.deltaX * unit, event.deltaY * unit];
      if (event.ctrlKey || event.metaKey) {
        const step = Math.min(wheel.limit, Math.max(-wheel.limit, y));
        camera.zoomAt({ x: event.clientX, y: event.clientY }, Math.exp(-step * wheel.rate));
        return;
      }
      if (event.shiftKey && x === 0) [x, y] = [y, 0];
      camera.moveBy(-x, -y);
    },
    { passive: false, signal },
  );

  stage.addEventListener(
    'pointerdown',
    (event) => {
      cancelAnimationFrame(flick);
      const at = { x: event.clientX, y: event.clientY };
      if (event.pointerType === 'touch') {
        fingers.set(event.pointerId, at);
        if (fingers.size === 2) {
          pan = null;
          onPinch?.(true);
          for (const id of fingers.keys()) stage.setPointerCapture(id);
          return;
        }
        if (fingers.size > 2) return;
      }
      if (!mayPan(event)) return;
      pan = { id: event.pointerId, from: at, last: at, moving: false, speed: { x: 0, y: 0 }, at: event.timeStamp };
    },
    { signal },
  );

  // A hand that came to rest before its pen must not move the canvas under it. Writing keeps the press to itself.
  window.addEventListener(
    'pointerdown',
    ({ pointerType }) => {
      if (pointerType !== 'pen' || fingers.size === 0) return;
      fingers.clear();
      pan = null;
      stage.classList.remove('panning');
      onPinch?.(false);
    },
    { signal, capture: true },
  );

  const pinch = (event: PointerEvent, at: Point): void => {
    const before = middle();
    fingers.set(event.pointerId, at);
    const after = middle();
    camera.moveBy(after.centre.x - before.centre.x, after.centre.y - before.centre.y);
    camera.zoomAt(after.centre, after.span / before.span);
  };

  stage.addEventListener(
    'pointermove',
    (event) => {
      const at = { x: event.clientX, y: event.clientY };
      if (fingers.size === 2 && fingers.has(event.pointerId)) return pinch(event, at);
      if (fingers.has(event.pointerId)) fingers.set(event.pointerId, at);
      if (pan?.id !== event.pointerId) return;
      if (!pan.moving) {
        if (Math.hypot(at.x - pan.from.x, at.y - pan.from.y) < THRESHOLD) return;
        pan.moving = true;
        stage.setPointerCapture(event.pointerId);
        stage.classList.add('panning');
        onPan?.();
      }
      const [dx, dy] = [at.x - pan.last.x, at.y - pan.last.y];
      const frames = Math.max(1, (event.timeStamp - pan.at) / 16);
      pan.speed = { x: dx / frames, y: dy / frames };
      pan.last = at;
      pan.at = event.timeStamp;
      camera.moveBy(dx, dy);
    },
    { signal },
  );

  const glide = ({ x, y }: Point): void => {
    if (Math.hypot(x, y) < 1) return;
    flick = requestAnimationFrame(() => {
      camera.moveBy(x, y);
      glide({ x: x * FRICTION, y: y * FRICTION });
    });
  };

  const end = (event: PointerEvent): void => {
    if (fingers.delete(event.pointerId) && fingers.size === 0) onPinch?.(false);
    if (pan?.id !== event.pointerId) return;
    const { moving, speed, at } = pan;
    pan = null;
    stage.classList.remove('panning');
    if (moving && event.type === 'pointerup' && event.pointerType === 'touch' && event.timeStamp - at < 50)
      glide(speed);
  };
  // Whatever lies over the stage may keep the end of a press to itself.
  window.addEventListener('pointerup', end, { signal, capture: true });
  window.addEventListener('pointercancel', end, { signal, capture: true });
  signal.addEventListener('abort', () => cancelAnimationFrame(flick));
  return () => listening.abort();
}
