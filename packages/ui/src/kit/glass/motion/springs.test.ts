/*
 * Drives a spring by hand-made frame times until it asks for no more frames.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { Spring } from './springs.ts';

afterEach(() => vi.unstubAllGlobals());

it.each([
  [60, 20],
  [10, 5],
  [2, 2],
])('arrives in about a second at %d frames a second, and then asks for no frame', (rate, leastFrames) => {
  const asked: FrameRequestCallback[] = [];
  // `push` returns the new length, which is never 0, so it passes for a pending frame's handle.
  vi.stubGlobal('requestAnimationFrame', (callback: FrameRequestCallback) => asked.push(callback));
  const spring = new Spring(0, [0.36, 0.88], 0.4);
  spring.to(800);
  let frames = 0;
  while (asked.length > 0) asked.shift()!((++frames * 1000) / rate);
  expect(spring.x).toBe(800);
  expect(frames).toBeGreaterThan(leastFrames);
  // The first frame only starts the clock, so it isn't counted.
  expect(frames - 1).toBeLessThanOrEqual(rate);
});
