import { preference } from '../../../kit/preferences/index.ts';
import type { Reader } from '../state/reader.ts';
import { relayout } from './scrolling.ts';

export const LEAST_ZOOM = 0.25;
export const MOST_ZOOM = 5;
const STEPS = [0.25, 0.5, 0.67, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5];

const limit = (zoom: number): number => Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, zoom));

/** The zoom that a reader was given last; the next one opens with it. */
export const lastZoom = preference('pdf-zoom', 1, (stored) => (typeof stored === 'number' ? limit(stored) : undefined));

/** Zooms. What shows at a point of the view stays there; without one that is the top of the view and its middle. */
export function zoomTo(reader: Reader, wanted: number, point?: { x: number; y: number }): void {
  const [view, column] = [reader.view.current, reader.column.current?.getBoundingClientRect()];
  const zoom = limit(wanted);
  if (!view || !column?.width || zoom === reader.store.getState().zoom) return;
  const x = point?.x ?? view.clientWidth / 2;
  reader.across = { share: (view.getBoundingClientRect().left + x - column.left) / column.width, x };
  relayout(reader, { zoom }, point?.y);
  lastZoom.set(zoom);
}

export function stepZoom(reader: Reader, direction: 1 | -1): void {
  const { zoom } = reader.store.getState();
  const next = direction > 0 ? STEPS.find((step) => step > zoom + 0.01) : STEPS.findLast((step) => step < zoom - 0.01);
  if (next) zoomTo(reader, next);
}

/** How much a wheel's pixel zooms; the pinch of a trackpad arrives as a wheel with the control key. */
const WHEEL = 0.0025;
const LARGEST_STEP = 120;

/** Zooms by the wheel with ⌘ or Ctrl, and by two fingers, about the point where they are. */
export function zoomByGesture(reader: Reader, view: HTMLElement): () => void {
  const listening = new AbortController();
  const options = { signal: listening.signal, passive: false };
  const inView = (x: number, y: number) => {
    const { left, top } = view.getBoundingClientRect();
    return { x: x - left, y: y - top };
  };
  const zoomBy = (factor: number, x: number, y: number) =>
    zoomTo(reader, reader.store.getState().zoom * factor, inView(x, y));

  view.addEventListener(
    'wheel',
    (event) => {
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      const pixels = event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? event.deltaY : event.deltaY * 30;
      const step = Math.max(-LARGEST_STEP, Math.min(LARGEST_STEP, pixels));
      // A trackpad sends many small steps, which move as far as the fingers do.
      zoomBy(Math.exp(-step * (Math.abs(step) < 40 ? 4 : 1) * WHEEL), event.clientX, event.clientY);
    },
    options,
  );

  let apart = 0;
  const spread = ({ touches: [one, other] }: TouchEvent) =>
    one && other ? Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) : 0;
  // A hand that rests while one writes is kept from all that it would do.
  view.addEventListener('touchstart', (event) => (apart = event.defaultPrevented ? 0 : spread(event)), {
    ...options,
    passive: true,
  });
  view.addEventListener(
    'touchmove',
    (event) => {
      const [one, other] = event.touches;
      const now = spread(event);
      if (!apart || !one || !other || !event.cancelable) return;
      event.preventDefault();
      zoomBy(now / apart, (one.clientX + other.clientX) / 2, (one.clientY + other.clientY) / 2);
      apart = now;
    },
    options,
  );
  return () => listening.abort();
}
