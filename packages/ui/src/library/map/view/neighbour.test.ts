/*
 * Lays out a small tree of equally large cards and checks where each arrow key leads, with
 * undefined where there is nothing that way.
 */
import type { MapNode } from '@lumivane/core/formats';
import { expect, it } from 'vitest';
import { arrange } from '../scene/arrangement.ts';
import { type Direction, neighbour } from './neighbour.ts';

const node = (id: string, ...children: MapNode[]): MapNode => ({ node: id, card: '', children });

// From a2, down skips b and lands on c1, because b stands in another column and shares no width
// with a2.
it.each<[string, Direction, string | undefined]>([
  ['root', 'ArrowLeft', undefined],
  ['root', 'ArrowRight', 'b'],
  ['b', 'ArrowLeft', 'root'],
  ['b', 'ArrowDown', 'c'],
  ['a2', 'ArrowDown', 'c1'],
  ['c1', 'ArrowUp', 'a2'],
  ['a1', 'ArrowUp', undefined],
  ['c', 'ArrowDown', undefined],
])('%s, %s', (from, direction, to) => {
  const root = node('root', node('a', node('a1'), node('a2')), node('b'), node('c', node('c1'), node('c2')));
  const on = arrange({ id: 'm', set: 's', title: '', root }, () => ({ w: 100, h: 40 }), false);
  expect(neighbour(on, on.byId.get(from)!, direction)?.id).toBe(to);
});
