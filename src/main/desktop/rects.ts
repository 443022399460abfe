import type { Rect } from '@lumivane/core/channels';

export interface Point {
  x: number;
  y: number;
}

export const centreOf = ({ x, y, width, height }: Rect): Point => ({
  x: x + width / 2,
  y: y + height / 2,
});

/** The right and the lower edge lie outside. */
export const contains = (area: Rect, { x, y }: Point): boolean =>
  x >= area.x && y >= area.y && x < area.x + area.width && y < area.y + area.height;

/** Whether a window lies there: its centre decides. */
export const liesIn = (area: Rect, window: Rect | undefined): boolean =>
  window !== undefined && contains(area, centreOf(window));

const LEAST_SIDE = 40;
/** Windows keeps minimised windows at -32000, fewer where the display is scaled, with a size that says nothing. */
const PARKED = -16_000;

export const isMinimised = ({ bounds }: { bounds?: Rect }): boolean =>
  bounds !== undefined && bounds.x < PARKED && bounds.y < PARKED;

/** Menu-bar extras and invisible helpers have such windows. */
export const isTiny = ({ bounds }: { bounds?: Rect }): boolean =>
  Boolean(bounds && (bounds.width < LEAST_SIDE || bounds.height < LEAST_SIDE || isMinimised({ bounds })));
