/*
 * Checks fitDisplay on two displays that stand side by side.
 */
import { expect, it } from 'vitest';
import { fitDisplay } from './placement.ts';

const [main, right] = [
  { x: 0, y: 20, width: 1366, height: 748 },
  { x: 1366, y: 0, width: 1920, height: 1080 },
];

// In the third case the middle (1300, 800) is 32 pixels from the first display and 66 from the
// second, so the first one's limits hold: 1366 - 800 = 566 and 768 - 600 = 168.
it.each([
  [
    { x: 100, y: 100, width: 800, height: 600 },
    { x: 100, y: 100, width: 800, height: 600 },
  ],
  [
    { width: 1480, height: 920 },
    { width: 1366, height: 748 },
  ],
  [
    { x: 900, y: 500, width: 800, height: 600 },
    { x: 566, y: 168, width: 800, height: 600 },
  ],
  [
    { x: 5000, y: -900, width: 800, height: 600 },
    { x: 2486, y: 0, width: 800, height: 600 },
  ],
  [{ x: 5000 }, { x: 3286 }],
])('puts %j at %j', (wanted, fitting) => {
  expect(fitDisplay(wanted, [main, right])).toEqual(fitting);
});
