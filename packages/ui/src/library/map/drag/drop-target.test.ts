/*
 * Checks which drop target a dragged card gets at a point, using a real camera and arrangement on
 * a stage of fixed size. Positions are given on the canvas and turned into screen points by
 * `over`, which undoes the camera set up before each test. `drop` calls the finder twice, first to
 * take the card and then to move it, because the target depends on where it was taken.
 */
import type { MapNode, MindMap } from '@lumivane/core/formats';
import { beforeEach, describe, expect, it } from 'vitest';
import { Camera } from '../../pan-zoom/index.ts';
import { type Arrangement, arrange } from '../scene/arrangement.ts';
import { type DropFinder, dropFinder } from './drop-target.ts';

const node = (id: string, ...children: MapNode[]): MapNode => ({ node: id, card: '', children });

// root → a, b (→ b1, b2), c in one column at x 156, each 40 tall and 58 apart; b1 and b2 further right.
const map: MindMap = {
  id: 'm',
  set: 's',
  title: '',
  root: node('root', node('a'), node('b', node('b1'), node('b2')), node('c')),
  floats: [{ ...node('free', node('f1')), x: 1000, y: 1000 }],
};
let on: Arrangement;
let multi: string[];
let finder: DropFinder;
let camera: Camera;

beforeEach(() => {
  const stage = document.createElement('div');
  stage.getBoundingClientRect = () => new DOMRect(100, 50, 800, 600);
  camera = new Camera(stage, document.createElement('div'));
  // With the stage at 100, an offset of 10 and a zoom of 0.5, canvas x 200 lies at screen x 210.
  camera.set({ x: 10, y: 20, zoom: 0.5 });
  on = arrange(map, () => ({ w: 100, h: 40 }), false);
  multi = [];
  // The finder gets functions, so a test can change `multi` after it was made.
  finder = dropFinder({ stage, camera, arrangement: () => on, root: () => 'root', multi: () => multi });
});

const place = (id: string) => on.byId.get(id)!.box;
/** The screen point over a point of the canvas. */
const over = (x: number, y: number) => ({ clientX: 100 + 10 + x / 2, clientY: 50 + 20 + y / 2 });

/** Takes a node by its corner and drops it with the corner at a point. */
function drop(id: string, x: number, y: number) {
  const from = on.byId.get(id)!;
  finder.dropTargetAt(over(from.box.x, from.box.y), from, false);
  return finder.dropTargetAt(over(x, y), from, true);
}
/**
 * Half of 100 by 40, so the dragged corner lands in the middle of the target.
 */
const dropOn = (id: string, target: string) => drop(id, place(target).x + 50, place(target).y + 20);

it('nests on a card, merges into the parent, and leaves the root and what hangs below alone', () => {
  expect(dropOn('a', 'c')).toEqual({ mode: 'into', target: 'c' });
  expect(dropOn('b1', 'b')).toEqual({ mode: 'merge', target: 'b' });
  // A card can't go below its own child; the same spot counts as a place among the root's
  // children.
  expect(dropOn('b', 'b1')).toMatchObject({ mode: 'reorder', parent: 'root' });
  expect(dropOn('root', 'a')).toBeNull();
  expect(dropOn('free', 'a')).toEqual({ mode: 'into', target: 'a' });
  expect(drop('free', 400, 900)).toBeNull();
});

it('nests several cards, also on the parent of one of them', () => {
  multi = ['b1', 'c'];
  // Alone, b1 would merge into its parent b; together with c it is nested there.
  expect(dropOn('b1', 'b')).toEqual({ mode: 'into', target: 'b' });
  expect(finder.record()?.group).toEqual(['b1', 'c']);
});

describe('between siblings', () => {
  const line = (y: number) => ({ x: place('a').x, y, w: 100 });
  // The index counts the dragged card too, so below all is 3 for three children. The line runs in
  // the middle of the gap: with cards 40 tall and 58 apart, 9 pixels from either edge.
  it.each([
    ['above all', () => place('a').y - 60, 0, () => place('a').y - 9],
    ['after the first', () => place('a').y + 24, 1, () => (place('a').y + 40 + place('b').y) / 2],
    ['below all', () => place('c').y + 50, 3, () => place('c').y + 40 + 9],
  ])('draws the line %s', (_, y, index, at) => {
    expect(drop('c', place('a').x - 150, y())).toEqual({ mode: 'reorder', parent: 'root', index, line: line(at()) });
  });

  it('reaches 260 pixels to either side', () => {
    const { x, y } = place('a');
    expect(drop('a', x - 260, y + 200)).toMatchObject({ mode: 'reorder' });
    // The reach includes its limit: 260 to the left still counts, 261 doesn't.
    expect(drop('a', x - 261, y + 200)).toBeNull();
  });
});

it('keeps the card under the pointer where it was taken, while the canvas moves', () => {
  const from = on.byId.get('a')!;
  finder.dropTargetAt(over(from.box.x + 30, from.box.y + 10), from, false);
  // The canvas moves 100 screen pixels to the left, which at a zoom of 0.5 is 200 on the canvas.
  // The pointer stays still, so the card's x grows by 200, and the 30 and 10 between corner and
  // pointer are kept.
  camera.set({ x: -90, y: 20, zoom: 0.5 });
  const at = finder.dragPositionAt(over(from.box.x + 30, from.box.y + 10), from, finder.record()!);
  expect(at).toEqual({ x: from.box.x + 200, y: from.box.y });
});
