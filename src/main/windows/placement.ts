import { type AppWindow, type Bounds, usualSize } from '@lumivane/runtime';

const step = 28;

/** A new window stands a little beside the one in use, in the same size. */
export function placeBeside(window: Pick<AppWindow, 'isFullScreen' | 'bounds'> | null): Partial<Bounds> {
  if (!window || window.isFullScreen()) return usualSize;
  const { x, y, width, height } = window.bounds();
  return { x: x + step, y: y + step, width, height };
}
