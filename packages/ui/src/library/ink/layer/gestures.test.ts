import { expect, it } from 'vitest';
import { useInkStore } from '../tools/store.ts';
import type { InkChange, InkContent } from './content.ts';
import { draw } from './gestures.ts';
import type { InkTarget } from './targets.ts';

/** The heights of a line that is drawn with 8 pixels between its points, in pixels. */
function heightsOf(points: number[]): number[] {
  const pixel = 1 / 1000;
  const target = {
    sizeFactor: 1,
    content: { ink: [] },
    edit: (change: InkChange) => Object.assign(target.content, change(target.content)),
  } as unknown as InkTarget;
  const trace = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  const gesture = draw({ target, trace, pixel }, 'pen', useInkStore.getState());
  gesture.move(points.map((y, at) => [8 * at * pixel, y * pixel, 0.5]));
  gesture.finish();
  const { ink } = target.content as InkContent;
  return ink[0]!.pts.filter((_, at) => at % 3 === 1).map((y) => y / pixel);
}

it('keeps a quick zigzag, and takes the steps out of a slow slope', () => {
  const zigzag = heightsOf(Array.from({ length: 20 }, (_, at) => (at % 2 ? 12 : 0)));
  expect(zigzag.length).toBeGreaterThan(15);
  expect(Math.max(...zigzag) - Math.min(...zigzag.slice(2, -2))).toBeGreaterThan(10);
  expect(heightsOf(Array.from({ length: 40 }, (_, at) => Math.floor(at / 2))).length).toBeLessThan(6);
});
