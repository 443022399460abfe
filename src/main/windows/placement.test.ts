/*
 * Checks that a new window stands 28 right of and below an ordinary one, and otherwise gets the
 * usual size without a position.
 */
import { expect, it } from 'vitest';
import { placeBeside } from './placement.ts';

const bounds = { x: 100, y: 100, width: 1200, height: 800 };
const window = (full: boolean) => ({ isFullScreen: () => full, bounds: () => bounds });

it('opens beside the window in use, but does not copy a full screen', () => {
  expect(placeBeside(window(false))).toEqual({ x: 128, y: 128, width: 1200, height: 800 });
  expect(placeBeside(window(true))).toEqual({ width: 1480, height: 920 });
  expect(placeBeside(null)).toEqual({ width: 1480, height: 920 });
});
