import { onPage, type PageText } from './page-text.ts';

/** From top to bottom, in shares of the page's height. */
export type Extent = [top: number, bottom: number];

/** How far letters reach above and below their baseline, in shares of their size. */
const ASCENT = 0.76;
const DESCENT = 0.24;
const TOUCHING = 0.0001;
/** In a gap of this height every place is as good as its middle. */
const ROOMY = 0.006;
const THINNEST = 0.0003;
const CLEARANCE = 0.0015;

const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));
/** A height on the page as it is stored. */
export const share = (y: number): number => Math.round(clamp(y, 0, 1) * 1e4) / 1e4;

/** The extents of a page's lying text. A stamp along the margin would close all gaps beside it. */
export function textExtents(text: PageText): Extent[] {
  return text.runs.flatMap(({ str, transform: [, , upX, upY, x, y] }): Extent[] => {
    const top = onPage(text, x + ASCENT * upX, y + ASCENT * upY);
    const bottom = onPage(text, x - DESCENT * upX, y - DESCENT * upY);
    const isLying = Math.abs(bottom.y - top.y) > Math.abs(bottom.x - top.x);
    return str.trim() && isLying ? [[Math.min(top.y, bottom.y), Math.max(top.y, bottom.y)]] : [];
  });
}

function gapsBetween(extents: readonly Extent[]): Extent[] {
  const gaps: Extent[] = [];
  let reached = 0;
  for (const [top, bottom] of extents.toSorted(([one], [other]) => one - other)) {
    if (top > reached + TOUCHING) gaps.push([reached, top]);
    reached = Math.max(reached, bottom);
  }
  return [...gaps, [reached, 1]];
}

/** Moves a height of a page into the tallest gap between its lines that lies within `radius`. */
export function snapToLineGap(extents: readonly Extent[], y: number, radius: number): number {
  const gaps = gapsBetween(extents).map(([top, bottom]) => ({ top, bottom, height: share(bottom - top) }));
  if (gaps.some(({ top, bottom, height }) => y >= top && y <= bottom && height >= ROOMY)) return share(y);
  const away = (gap: (typeof gaps)[number]) => Math.abs((gap.top + gap.bottom) / 2 - y);
  const [best] = gaps
    .filter(({ top, bottom }) => bottom >= y - radius && top <= y + radius && bottom - top > THINNEST)
    .sort((one, other) => other.height - one.height || away(one) - away(other));
  if (!best) return share(y);
  const clearance = Math.min(CLEARANCE, (best.bottom - best.top) / 2);
  const middle = clamp((best.top + best.bottom) / 2, y - radius, y + radius);
  return share(clamp(middle, best.top + clearance, best.bottom - clearance));
}
