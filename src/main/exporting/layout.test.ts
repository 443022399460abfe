/*
 * Checks how a content size in pixels becomes a page in inches.
 */
import { expect, it } from 'vitest';
import { pdfLayout } from './layout.ts';

// The first row exceeds the limit: 200 × 96 / 30,000 = 0.64, and 10,000 × 0.64 / 96 ≈ 66.67.
it.each([
  { size: { width: 30_000, height: 10_000 }, zoom: 0.64, page: [200, 66.67] },
  { size: { width: 1000, height: 800 }, zoom: 1, page: [10.42, 8.33] },
  { size: { width: 1000 }, zoom: undefined, page: [undefined, undefined] },
])('lays $size out on $page inches', ({ size, zoom, page }) => {
  const layout = pdfLayout(size);
  const rounded = (inches?: number) => inches && Number(inches.toFixed(2));
  expect([layout.zoom, [rounded(layout.width), rounded(layout.height)]]).toEqual([zoom, page]);
  expect(layout.margin).toBe(zoom ? 0 : 0.6);
});
