/*
 * Checks the arithmetic of the views with bare objects in place of a real camera, which carry just
 * the size, view and sight that the functions read.
 */
import { expect, it, vi } from 'vitest';
import { type Camera, sightIn, type Viewport } from '../../pan-zoom/index.ts';
import type { PlacedNode } from '../scene/arrangement.ts';
import { bringIntoView, stillWhole, wholeView } from './places.ts';

const bounds = { x: 100, y: -300, w: 800, h: 600 };
const wide = { w: 1000, h: 800 };
const beside = { w: 400, h: 800 };

function cameraOf(size: typeof wide, view?: Viewport): Camera {
  const camera = { size } as Camera;
  const now = view ?? wholeView(camera, bounds);
  return { size, view: now, sight: sightIn(now, size) } as Camera;
}

// In 400 by 800 the width decides: (400 - 40) / 800 = 0.45. In 1000 by 800 the map would fit at
// more than 1, which is the cap. A width of 200 gives 0.2, below the limit of 0.3.
it.each([
  ['shrinks with its room', beside, wide, false, 0.45],
  ['grows again with it', wide, beside, false, 1],
  ['is left alone where all that somebody chose to see is still there', wide, beside, true, undefined],
  ['is not made too small to read', { w: 200, h: 800 }, wide, false, undefined],
])('a map that is seen as a whole %s', (_, now, former, isChosen, zoom) => {
  const before = wholeView({ size: former } as Camera, bounds);
  expect(stillWhole(cameraOf(now, before), bounds, former, isChosen)?.zoom).toBe(zoom);
});

// From afar the narrow room cuts the map off, but showing it whole would take 0.45, nearer than
// the chosen 0.4.
it.each([
  ['only a part was seen', { x: 0, y: 0, zoom: 1 }, false],
  ['somebody looks from afar', { x: 600, y: 400, zoom: 0.4 }, true],
])('leaves a map alone when %s', (_, view, isChosen) => {
  expect(stillWhole(cameraOf(beside, view), bounds, wide, isChosen)).toBeUndefined();
});

it('leaves a map that shows whole where it is when a card at its side is chosen', () => {
  const glideTo = vi.fn();
  const { x, w } = bounds;
  // At 0.45 its right edge lands at 380, exactly the margin of 20 from the edge.
  const atSide = { box: { x: x + w - 200, y: 0, w: 200, h: 40 } } as PlacedNode;
  bringIntoView({ ...cameraOf(beside), glideTo } as unknown as Camera, atSide, 0);
  expect(glideTo).not.toHaveBeenCalled();
});
