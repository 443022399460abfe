/*
 * Fits a wanted place into the work area nearest to its middle; the areas come from the browser's
 * helper, in the coordinates that the fitting uses.
 */
import type { Bounds } from '../types.ts';
import type { Stage } from './stage.ts';

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** The same place, moved and made smaller as far as the nearest display asks for it. */
export function fitDisplay({ x, y, width, height }: Partial<Bounds>, displays: Bounds[]): Partial<Bounds> {
  // What is missing counts as 0 here, so a bare size of 1480×920 is looked for around (740, 460).
  const middle = { x: (x ?? 0) + (width ?? 0) / 2, y: (y ?? 0) + (height ?? 0) / 2 };
  const distance = (area: Bounds) =>
    Math.hypot(
      middle.x - clamp(middle.x, area.x, area.x + area.width),
      middle.y - clamp(middle.y, area.y, area.y + area.height),
    );
  // The sort is stable: at equal distance the earlier display wins, which is why the order of the
  // list matters.
  const [area] = displays.toSorted((one, other) => distance(one) - distance(other));
  if (!area) return { x, y, width, height };
  const [wide, high] = [width && Math.min(width, area.width), height && Math.min(height, area.height)];
  // The size is cut first, so the upper limit can't fall below the lower one. A missing coordinate
  // stays missing.
  return {
    x: x === undefined ? x : clamp(x, area.x, area.x + area.width - (wide ?? 0)),
    y: y === undefined ? y : clamp(y, area.y, area.y + area.height - (high ?? 0)),
    width: wide,
    height: high,
  };
}

/** The parts of the displays that windows may cover, the main one first. */
export async function workAreas(helper: Stage['helper']): Promise<Bounds[]> {
  const displays = (await helper.evaluate('chrome.system.display.getInfo()')) as {
    isPrimary: boolean;
    workArea: { left: number; top: number; width: number; height: number };
  }[];
  return displays
    .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map(({ workArea: { left, top, width, height } }) => ({ x: left, y: top, width, height }));
}
