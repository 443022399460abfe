/*
 * Sends packed rows through JSON, as between two processes, and expects them back in order, with
 * their fields in order too.
 */
import { expect, it } from 'vitest';
import { packTables, type Tables, unpackTables } from './index.ts';

it('brings every row over as it was, in its order', () => {
  const rows = {
    b: { id: 'b', clipId: 'one', bar: 1 },
    a: { id: 'a', clipId: 'one', bar: 2 },
    c: { id: 'c', clipId: 'two', bar: 2, lyric: { text: 'la' } },
    d: { clipId: 'one', id: 'd', bar: 'odd' },
    e: { clipId: 'one', id: 'e', bar: 3 },
    f: { clipId: 'one', id: 'f', bar: null },
    g: JSON.parse('{"clipId":"one","__proto__":{"bar":1}}'),
    h: JSON.parse('{"clipId":"one","__proto__":{"bar":1}}'),
    i: {},
  };
  const packed = JSON.parse(JSON.stringify(packTables({ notes: rows, tracks: {} } as unknown as Tables)));
  const { notes, tracks } = unpackTables(packed);
  expect(JSON.stringify([...notes.values()].slice(0, 6))).toBe(JSON.stringify(Object.values(rows).slice(0, 6)));
  expect([...notes.keys()]).toEqual(Object.keys(rows));
  // `h` is second in its run, so its fields are assigned one by one: an assigned `__proto__` would
  // become its prototype, and `bar` would read 1.
  expect([notes.get('h')!.bar, notes.get('i'), tracks.size]).toEqual([undefined, {}, 0]);
});
