/*
 * Pins down the geometry of the relation view with small numbers that can be checked by hand:
 * spacing on a line, reuse of a layout, relation cards between two cards, bends around obstacles,
 * and dimming. The two helpers build an edge and a 100 by 40 box with just enough data for that.
 */
import { describe, expect, it, vi } from 'vitest';
import { type Box, curvedEdgePath } from './curve.ts';
import { dimUnfocused, type RelationEdge, routeEdgeBend } from './edges.ts';
import { cachedLayout, type RelationsInput } from './layout-cache.ts';
import { placeRelationNodes } from './relation-nodes.ts';
import { isotonicSpacing } from './spacing.ts';

const edge = (source: string, target: string, kind: 'rel' | 'seg' = 'rel'): RelationEdge => ({
  id: source + target,
  source,
  target,
  data: { kind, color: 'blue', near: '', far: '', title: '', owner: source, index: 0 },
});
const box = (x: number, y: number): Box => ({ x, y, w: 100, h: 40 });

it('keeps order and room while staying close to what is wanted', () => {
  // Things are 10 long with a gap of 4, so middles are at least 14 apart. For 50, 0, 100 the first
  // two collide and share the mean of 50 and 0 - 14, which is 18; the third is far enough away to
  // get its 100.
  const space = (...wanted: number[]) => {
    const keys = wanted.map((_, index) => String(index));
    return [...isotonicSpacing(keys, new Map(keys.map((key, at) => [key, wanted[at]!])), () => 10, 4).values()];
  };
  expect(space(0, 0, 0)).toEqual([-14, 0, 14]);
  expect(space(50, 0, 100)).toEqual([18, 32, 100]);
});

it('lays out again only for changes that can be seen', () => {
  const layout = vi.fn(() => ({}));
  const cached = cachedLayout(layout);
  const input = (w: number, more: Partial<RelationsInput> = {}): RelationsInput => ({
    sizes: new Map([['a', { w, h: 40 }]]),
    keys: ['a'],
    edges: [{ a: 'a', b: 'b' }],
    bundles: [],
    ...more,
  });
  // Sizes are compared in units of 8: 101 and 104 both round to 13, while 112 gives 14. With the
  // ghost edge that makes three layouts for four calls.
  expect(cached(input(101))).toBe(cached(input(104)));
  cached(input(112));
  cached(input(112, { edges: [{ a: 'a', b: 'b', ghost: true }] }));
  expect(layout).toHaveBeenCalledTimes(3);
});

describe('relation cards between two cards', () => {
  const nodes = ['r', 's'].map((id) => ({ id, w: 80, h: 24 }));
  const [a, b] = [
    { x: 0, y: 0 },
    { x: 400, y: 0 },
  ];

  // The line is level, so the step is the height plus the gap, 24 + 16 = 40, centred on the line:
  // -20 and 20.
  it('fan out across the line', () => {
    expect([...placeRelationNodes(nodes, a, b, []).values()]).toEqual([
      { x: 200, y: -20 },
      { x: 200, y: 20 },
    ]);
  });

  // Both want the middle of the line. The first is blocked at 0 and gets free at the first shift,
  // 30; the stored one keeps its corner, despite the overlap, and is reported by its middle.
  it('evade what is there, unless the user placed them', () => {
    const taken = { x: 150, y: -10, w: 100, h: 20 };
    const stored = { x: 160, y: -12 };
    const places = placeRelationNodes([nodes[0]!, { ...nodes[1]!, stored }], a, b, [taken], [0, 0]);
    expect([...places.values()]).toEqual([
      { x: 200, y: 30 },
      { x: 200, y: 0 },
    ]);
  });
});

it('leads an edge around a card in its way, and only then', () => {
  const boxes = new Map([
    ['a', box(0, 0)],
    ['b', box(800, 0)],
  ]);
  // The same edge is routed three times while obstacles are added, so the steps depend on their
  // order and a later bend replaces the earlier one.
  const routed = edge('a', 'b');
  routeEdgeBend(routed, boxes);
  expect(routed.data.bend).toBe(0);
  boxes.set('c', box(400, 0));
  routeEdgeBend(routed, boxes);
  expect(routed.data.bend).toBe(100);
  boxes.set('d', box(400, 60));
  routeEdgeBend(routed, boxes);
  expect(routed.data.bend).toBe(200);
  // The straight line has its middle at (450, 20); a bend of 50 moves the curve there by half of
  // that, 25.
  expect(curvedEdgePath(boxes.get('a'), boxes.get('b'), 50)?.at(0.5)).toEqual({ x: 450, y: 45 });
  expect(curvedEdgePath(boxes.get('a'), undefined, 0)).toBeNull();
});

it('dims what has nothing to do with the focused card', () => {
  const edges = [edge('a', 'b'), edge('b', 'c'), edge('a', 'rc:1', 'seg'), edge('rc:1', 'd', 'seg')];
  const lit = (...focus: string[]) => dimUnfocused(edges, new Set(focus)).map(({ data }) => !data.dim);
  // Focusing `a` also lights the segment from `rc:1` to `d`, because both segments together are
  // one relation.
  expect(lit('a')).toEqual([true, false, true, true]);
  expect(lit('rc:1')).toEqual([false, false, true, true]);
  expect(dimUnfocused(edges, new Set(['x']))).toBe(edges);
});
