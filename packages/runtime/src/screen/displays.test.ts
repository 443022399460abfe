/*
 * Checks by worked numbers that display areas turn into pixels and that a rectangle carried over
 * to them comes back unchanged.
 */
import { expect, it } from 'vitest';
import { carryOver, pixelAreas } from './displays.ts';

const display = (x: number, y: number, width: number, height: number, scale: number) => {
  const bounds = { x, y, width, height };
  return { id: `${x},${y}`, isPrimary: x === 0 && y === 0, scale, bounds, workArea: bounds };
};

it('finds places on displays of different scales in pixels, and back', () => {
  const all = [display(0, 0, 1280, 720, 1.5), display(1280, 100, 1920, 1080, 1), display(-800, 0, 800, 600, 2)];
  const pixels = pixelAreas(all);
  // The first is 1280 × 1.5 = 1920 wide, so its right neighbour starts at 1920, and at 100 × 1.5 =
  // 150 down. The left one starts at -800 × 2 = -1600.
  expect(pixels).toEqual([
    { x: 0, y: 0, width: 1920, height: 1080 },
    { x: 1920, y: 150, width: 1920, height: 1080 },
    { x: -1600, y: 0, width: 1600, height: 1200 },
  ]);
  const places = all.map(({ bounds }) => bounds);
  const banner = { x: 1290, y: 110, width: 330, height: 64 };
  const there = carryOver(banner, places, pixels);
  // The banner stays 10 in from its display's corner both ways: 1920 + 10 and 150 + 10. Scale 1
  // keeps its size.
  expect(there).toEqual({ x: 1930, y: 160, width: 330, height: 64 });
  expect(carryOver(there, pixels, places)).toEqual(banner);
  // On the display of scale 1.5, 100 becomes 150 and 20 becomes 30.
  expect(carryOver({ x: 100, y: 10, width: 20, height: 20 }, places, pixels)).toMatchObject({ x: 150, width: 30 });
});
