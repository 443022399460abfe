/*
 * Checks the viewer's geometry with numbers that follow from its margin of 24 pixels and its
 * largest scale of 12.
 */
import { expect, it } from 'vitest';
import { fitScale, settled, zoomedAt } from './view-geometry.ts';

const window = { width: 1000, height: 600 };

it('shows the whole picture first, small ones as they are', () => {
  // The width decides: (1000 - 48) / 1904 is 0.5, while the height would allow 1.84.
  expect(fitScale({ width: 1904, height: 300 }, window)).toBe(0.5);
  expect(fitScale({ width: 100, height: 50 }, window)).toBe(1);
});

it('keeps the spot under the pointer while zooming', () => {
  const before = { x: 10, y: -20, scale: 0.5 };
  const at = { x: 130, y: 40 };
  const after = zoomedAt(before, at, 2);
  const spot = (view: typeof before) => [(at.x - view.x) / view.scale, (at.y - view.y) / view.scale];
  expect(spot(after)).toEqual(spot(before));
});

it('leaves no empty room beside a large picture and centres a small one', () => {
  const picture = { width: 2000, height: 300 };
  // At most (2000 - 1000) / 2 + 24 = 524 sideways; a height of 300 fits, so y returns to 0.
  expect(settled({ x: 5000, y: 90, scale: 1 }, picture, window)).toEqual({ x: 524, y: 0, scale: 1 });
  expect(settled({ x: 1, y: 1, scale: 0.001 }, picture, window).scale).toBe(0.476);
  expect(settled({ x: 1, y: 1, scale: 99 }, picture, window).scale).toBe(12);
});
