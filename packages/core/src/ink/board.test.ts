/*
 * Checks the board functions on small documents: reading stored items, carrying edits over to a
 * newer version, resizing and finding free places. `item` supplies a complete sticky note, so a
 * case names just the members that matter to it.
 */
import { expect, it } from 'vitest';
import {
  addItems,
  contentBox,
  freeBoardPlace,
  normalizeBoardItems,
  rebaseBoardEdits,
  rectsOverlap,
  removeItems,
  resizeRect,
  updateItems,
} from './board.ts';
import type { BoardDoc, BoardItem } from './documents.ts';

const item = (id: string, more: Partial<BoardItem> = {}): BoardItem => ({
  id,
  kind: 'sticky',
  x: 0,
  y: 0,
  w: 0.2,
  h: 0.2,
  z: 0,
  updatedAt: 0,
  data: {},
  ...more,
});

it('loses only the damaged entries of a stored list', () => {
  expect(normalizeBoardItems({})).toBeUndefined();
  const stored = [
    1,
    'a',
    {},
    { id: 'k', kind: 'film' },
    { id: 'a', kind: 'sticky', x: '3', data: [], extra: 1 },
    item('a', { x: 9 }),
    item('b', { w: -3 }),
  ];
  // The first `a` claims the id, so the later one with x 9 is skipped. Its text `'3'` is no number
  // and becomes 0, its missing sides become 0.2, its array becomes an empty record, and `extra` is
  // dropped.
  expect(normalizeBoardItems(stored)).toEqual([item('a'), item('b', { w: 0.005 })]);
});

it('carries local edits over to a newer version', () => {
  const base: BoardDoc = { ink: [], items: [item('moved'), item('deleted'), item('untouched')] };
  const local = addItems(
    removeItems(
      updateItems(base, ['moved'], () => ({ x: 1 }), 5),
      ['deleted'],
    ),
    [item('mine')],
  );
  const newer = {
    ink: [],
    deleted: { a: 1 },
    items: [item('deleted', { y: 2 }), item('untouched', { y: 3 }), item('theirs')],
  };
  // Without edits the very same object comes back, not a copy.
  expect(rebaseBoardEdits(base, base)(newer)).toBe(newer);
  const rebased = rebaseBoardEdits(base, { ...local, deleted: { b: 2 } })(newer);
  // `moved` is missing from the newer version but was changed here, so it returns; `deleted` stays
  // away although the other side had moved it.
  expect(rebased.items?.map(({ id, x, y }) => `${id} ${x} ${y}`)).toEqual([
    'moved 1 0',
    'untouched 0 3',
    'theirs 0 0',
    'mine 0 0',
  ]);
  expect(rebased.deleted).toEqual({ a: 1, b: 2 });
});

it.each([
  ['se', false, { x: 0.1, y: 0.2 }, { x: 1, y: 1, w: 0.5, h: 0.4 }],
  ['nw', false, { x: 9, y: 9 }, { x: 1.39, y: 1.19, w: 0.01, h: 0.01 }],
  ['nw', true, { x: -0.4, y: 0 }, { x: 0.6, y: 0.8, w: 0.8, h: 0.4 }],
  ['e', true, { x: -9, y: 0 }, { x: 1, y: 1.095, w: 0.02, h: 0.01 }],
] as const)('resizes from %s, keeping the ratio: %s', (handle, keepRatio, by, result) => {
  // In the last case the width would shrink to 0.01, but the height must keep 0.01 too, so the
  // scale is 0.01 / 0.2 = 0.05. The height loses 0.19, half of it above, which puts y at 1.095.
  expect(resizeRect({ x: 1, y: 1, w: 0.4, h: 0.2 }, handle, by, keepRatio, 0.01)).toEqual(result);
});

it('lays items out in rows, clear of each other and of handwriting', () => {
  let doc: BoardDoc = { ink: [{ id: 's', tool: 'pen', color: 'red', size: 0.01, pts: [0, 0, 1, 0.3, 0.3, 1] }] };
  const taken = [{ x: 0, y: 0, w: 0.3, h: 0.3 }];
  for (let index = 0; index < 30; index++) {
    const size = { w: 0.2 + (index % 3) * 0.2, h: 0.1 + (index % 4) * 0.15 };
    const placed = item(String(index), { ...size, ...freeBoardPlace(doc, size) });
    expect(taken.filter((rect) => rectsOverlap(rect, placed))).toEqual([]);
    taken.push(placed);
    doc = addItems(doc, [placed]);
  }
  const [, , right, bottom] = contentBox(doc)!;
  // The heights alone add up to 9.45, so a bottom below 7 proves that items share rows.
  expect([right <= 1.6, bottom < 7]).toEqual([true, true]);
});

it('merges what both sides did to one note', () => {
  const withNote = (data: BoardItem['data']): BoardDoc => ({ ink: [], items: [item('a', { data })] });
  const rebase = rebaseBoardEdits(withNote({ text: 'both' }), withNote({ text: 'we both' }));
  expect(rebase(withNote({ text: 'both wrote', color: 'red' }))).toEqual(
    withNote({ text: 'we both wrote', color: 'red' }),
  );
});
