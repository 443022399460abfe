/*
 * Checks both tree arrangements against the same geometric rules on pseudo-random trees, then pins
 * exact distances on small hand-made ones and the estimated card sizes. The trees come from a
 * seeded generator whose state is shared by the whole run, so the order of the calls decides which
 * trees appear. Box sizes derive from node ids, which lets a test work them out again from the
 * result.
 */
import type { Card, MapNode } from '@lumivane/core/formats';
import { describe, expect, it } from 'vitest';
import { MAP_GAP_X, MAP_GAP_Y } from '../../reading/index.ts';
import { estimateCardSize } from './estimate.ts';
import { layoutMap, type SizeOf } from './layout-map.ts';

let seed = 7;
const random = (below: number) => {
  // The product stays below 2^53, so it is exact and each run draws the same numbers.
  seed = (seed * 48271) % 2147483647;
  return seed % below;
};

/** A tree of `count` nodes whose ids are their numbers. */
function grow(count: number, widest: number, foldEvery = 0): MapNode {
  const all: MapNode[] = [];
  for (let id = 0; id < count; id++) {
    const node: MapNode = { node: String(id), card: `s/${id}`, children: [] };
    // With 9 this folds nodes 5, 14, 23 and so on; a value of 5 or less would fold none.
    if (foldEvery > 0 && id % foldEvery === 5) node.collapsed = true;
    // The parent is one of the last `widest` nodes, so a small `widest` gives deep trees. For id 0
    // the index is NaN, which finds no parent and leaves the node as the top.
    all[id - 1 - random(Math.min(id, widest))]?.children.push(node);
    all.push(node);
  }
  return all[0]!;
}
const sizeOf: SizeOf = (node) => ({ w: 100 + (Number(node.node) % 5) * 40, h: 20 + ((Number(node.node) * 37) % 300) });
const node = (id: number, children: MapNode[] = [], collapsed = false): MapNode => ({
  node: String(id),
  card: '',
  children,
  collapsed,
});

describe.each([
  ['compact', false],
  ['banded', true],
])('the %s arrangement', (_, banded) => {
  it('keeps boxes apart and parents between their children', () => {
    for (let round = 0; round < 60; round++) {
      const tree = grow(2 + random(140), 1 + random(30), round % 3 === 0 ? 9 : 0);
      const laid = layoutMap(tree, sizeOf, banded);
      // The stub is enough because `sizeOf` reads nothing but the id. Its size must be spread
      // last, over the undefined `w` and `h` of the laid node.
      const boxes = laid.map((at) => ({ ...at, ...sizeOf({ node: at.id } as MapNode, 0) }));
      const byId = new Map(boxes.map((box) => [box.id, box]));
      const centre = (box: { y: number; h: number }) => box.y + box.h / 2;
      expect(laid[0]).toMatchObject({ id: '0', x: 0, parent: null });
      expect(centre(boxes[0]!)).toBeCloseTo(0);
      for (const [index, one] of boxes.entries()) {
        const parent = byId.get(one.parent ?? '');
        if (parent) expect(one.x).toBe(parent.x + parent.w + MAP_GAP_X);
        const children = boxes.filter((box) => box.parent === one.id);
        if (children.length > 0) {
          expect(centre(one)).toBeCloseTo((centre(children[0]!) + centre(children.at(-1)!)) / 2);
          expect(children.map(({ y }) => y)).toEqual(children.map(({ y }) => y).sort((a, b) => a - b));
        }
        for (const other of boxes.slice(index + 1)) {
          // Boxes need the full gap on one axis only; the 0.01 absorbs rounding errors.
          const apartX = one.x + one.w + MAP_GAP_X <= other.x + 0.01 || other.x + other.w + MAP_GAP_X <= one.x + 0.01;
          const apartY = one.y + one.h + MAP_GAP_Y <= other.y + 0.01 || other.y + other.h + MAP_GAP_Y <= one.y + 0.01;
          if (!apartX && !apartY) throw new Error(`round ${round}: ${one.id} lies over ${other.id}`);
        }
      }
    }
  });

  it('shows a folded node as a leaf and counts what it hides', () => {
    // Folded node 1 hides 2, 3 and 4, yet still reports its two direct children.
    const tree = node(0, [node(1, [node(2, [node(3)]), node(4)], true), node(5)]);
    const laid = layoutMap(tree, sizeOf, banded);
    expect(laid.map(({ id, hidden, children, depth }) => [id, hidden, children, depth])).toEqual([
      ['0', 0, 2, 0],
      ['1', 3, 2, 1],
      ['5', 0, 0, 1],
    ]);
    expect(layoutMap({ ...tree, collapsed: true }, sizeOf, banded)).toMatchObject([{ hidden: 5, children: 2 }]);
  });
});

it('tucks a small subtree beside a deep one, or gives it a band of its own', () => {
  const size: SizeOf = () => ({ w: 100, h: 100 });
  const deep = node(1, [node(2), node(3), node(4)]);
  const tree = node(0, [deep, node(5)]);
  const gap = (banded: boolean) => {
    const at = Object.fromEntries(layoutMap(tree, size, banded).map((laid) => [laid.id, laid.y]));
    return at['5']! - at['1']!;
  };
  // Nodes 1 and 5 are neighbours in their column, as the children of 1 stand in the next one.
  expect(gap(false)).toBe(100 + MAP_GAP_Y);
  // The band of 1 is three boxes high with 1 in its middle, so 5 comes two box heights below it.
  expect(gap(true)).toBe(2 * (100 + MAP_GAP_Y));
});

it('centres the children of a tall card on it', () => {
  const tree = node(0, [node(1), node(2)]);
  const laid = layoutMap(tree, ({ node: id }) => ({ w: 10, h: id === '0' ? 500 : 20 }), true);
  // The children's centres lie half a box and gap above and below 0; each top is another 10
  // higher.
  expect(laid.map(({ y }) => y)).toEqual([-250, -10 - (20 + MAP_GAP_Y) / 2, -10 + (20 + MAP_GAP_Y) / 2]);
});

describe('estimateCardSize', () => {
  const card = (fields: Partial<Card>) => ({ note: '', tags: [], ...fields }) as Card;
  it.each([
    [null, 0, { w: 160, h: 40 }],
    [card({ title: 'only', parts: [] }), 0, { w: 300, h: 46 }],
    [card({ title: 'only' }), 3, { w: 300, h: 42 }],
    [card({ note: 'x'.repeat(100) }), 1, { w: 300, h: 81 }],
    [card({ excerpt: 'x'.repeat(34) }), 1, { w: 300, h: 44 }],
    [card({ excerpt: `${'x'.repeat(34)}\n` }), 1, { w: 300, h: 84 }],
    [card({ title: 't', image: 'i', parts: [{ excerpt: 'x', image: 'j' }] }), 1, { w: 300, h: 62 + 75 + 37 + 75 }],
  ])('%#', (given, depth, size) => {
    // The width is passed so that the expected numbers don't depend on `CARD_W`.
    expect(estimateCardSize(given, depth, 300)).toEqual(size);
  });
});
