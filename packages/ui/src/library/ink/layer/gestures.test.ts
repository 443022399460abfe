/*
 * Checks what the drawing gesture stores after smoothing, thinning and dot handling. A helper
 * plays one whole press against a minimal target, whose `edit` merges each change into its
 * content, and returns the flat x, y, pressure list of the resulting stroke.
 */
import { expect, it } from 'vitest';
import { useInkStore } from '../tools/store.ts';
import type { InkChange, InkContent } from './content.ts';
import { draw, type InkPoint } from './gestures.ts';
import type { InkTarget } from './targets.ts';

const pixel = 1 / 1000;

function written(points: InkPoint[]): number[] {
  const target = {
    sizeFactor: 1,
    content: { ink: [] },
    edit: (change: InkChange) => Object.assign(target.content, change(target.content)),
  } as unknown as InkTarget;
  const trace = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  const gesture = draw({ target, trace, pixel }, 'pen', useInkStore.getState());
  gesture.move(points);
  gesture.finish();
  return (target.content as InkContent).ink[0]!.pts;
}

/** The heights of a line that is drawn with 8 pixels between its points, in pixels. */
const heightsOf = (points: number[]): number[] =>
  written(points.map((y, at) => [8 * at * pixel, y * pixel, 0.5]))
    .filter((_, at) => at % 3 === 1)
    .map((y) => y / pixel);

it('keeps a quick zigzag, and takes the steps out of a slow slope', () => {
  // Smoothing moves a height by half a pixel at most: inner points go from 0 and 12 to 0.5 and
  // 11.5, so the swing stays above 10.
  const zigzag = heightsOf(Array.from({ length: 20 }, (_, at) => (at % 2 ? 12 : 0)));
  expect(zigzag.length).toBeGreaterThan(15);
  expect(Math.max(...zigzag) - Math.min(...zigzag.slice(2, -2))).toBeGreaterThan(10);
  // Heights 0, 0, 1, 1, 2 become 0, 0.25, 0.75, 1.25 and so on: an even slope, which thinning cuts
  // to a few points.
  expect(heightsOf(Array.from({ length: 40 }, (_, at) => Math.floor(at / 2))).length).toBeLessThan(6);
});

it.each([
  ['a tap', [0], [1]],
  ['a tap that slips', [0, 0.7, 1.4, 2], [1, 1]],
  ['a short line', [0, 4, 8, 12], [0.2, 0.2]],
])('gives %s its width, though a quick pen hardly presses', (_, places, pressures) => {
  // Slipping 2 pixels is within the 3 allowed for a dot, so pressure becomes 1; at 12 pixels the
  // 0.2 stays.
  const pts = written(places.map((x) => [x * pixel, 0, 0.2]));
  expect(pts.filter((_, at) => at % 3 === 2)).toEqual(pressures);
});
