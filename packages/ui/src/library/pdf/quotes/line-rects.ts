import type { PageRect } from '@lumivane/core/formats';

const round4 = (value: number): number => Math.round(value * 10_000) / 10_000;
export const roundRect = (rect: PageRect): PageRect => rect.map(round4) as PageRect;

/** How far apart two parts of a line may lie, as a share of the page's width. */
const WORD_GAP = 0.015;

/** Joins the rectangles of a text selection on one page: one for each line, or for each column of it. */
export function mergeSelectionRects(rects: PageRect[]): PageRect[] {
  const merged: PageRect[] = [];
  for (const [x, y, w, h] of rects.toSorted((one, other) => one[1] - other[1] || one[0] - other[0])) {
    const last = merged.at(-1);
    if (last && Math.abs(last[1] - y) < Math.min(last[3], h) / 2 && x <= last[0] + last[2] + WORD_GAP) {
      const [left, top] = [Math.min(last[0], x), Math.min(last[1], y)];
      const [right, bottom] = [Math.max(last[0] + last[2], x + w), Math.max(last[1] + last[3], y + h)];
      merged[merged.length - 1] = [left, top, right - left, bottom - top];
    } else merged.push([x, y, w, h]);
  }
  return merged.map(roundRect);
}

/** Joins the rectangles of glyphs into lines. A tall sign in a line widens it only by its middle half. */
export function mergeLineRects(rects: PageRect[]): PageRect[] {
  const lines: { left: number; right: number; top: number; bottom: number }[] = [];
  for (const [x, y, w, h] of rects.toSorted((one, other) => one[1] + one[3] / 2 - other[1] - other[3] / 2)) {
    const line = lines.find(
      ({ top, bottom }) => Math.min(bottom, y + h) - Math.max(top, y) > 0.4 * Math.min(bottom - top, h),
    );
    if (line) {
      line.left = Math.min(line.left, x);
      line.right = Math.max(line.right, x + w);
      line.top = Math.min(line.top, y + h / 4);
      line.bottom = Math.max(line.bottom, y + (h * 3) / 4);
    } else lines.push({ left: x, right: x + w, top: y, bottom: y + h });
  }
  return lines
    .sort((one, other) => one.top - other.top)
    .map(({ left, right, top, bottom }) => roundRect([left, top, right - left, bottom - top]));
}
