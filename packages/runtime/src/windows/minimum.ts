import type { Bounds } from '../types.ts';

type Size = Pick<Bounds, 'width' | 'height'>;

/** Milliseconds after which a window that is being resized counts as let go. */
const SETTLED = 400;

/** To be told each size of a window: gives back its least one when it was made smaller. */
export function keepMinimum(least: Size, resize: (size: Size) => Promise<void>): (size: Size) => void {
  let timer: NodeJS.Timeout | undefined;
  /** Some window managers decide themselves, and would go on for ever. */
  let imposed = '';
  return ({ width, height }) => {
    clearTimeout(timer);
    const size = `${width}×${height}`;
    if (size === imposed || (width >= least.width && height >= least.height)) return;
    timer = setTimeout(() => {
      imposed = size;
      resize({ width: Math.max(width, least.width), height: Math.max(height, least.height) }).catch(() => {});
    }, SETTLED);
  };
}
