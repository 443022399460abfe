/*
 * Checks the arithmetic behind the arrangement without a canvas or a page: the tile cache, row
 * layout and drop places, folders, free bars, small notes and chord numerals. Each test calls
 * plain functions with small numbers that can be followed by hand.
 */
import { expect, test } from 'vitest';
import { layoutRows, rowAndLaneAt, rowIndexAt, visibleRows, visibleTrackRows } from '../../state/index.ts';
import { drawnRange, freeRange } from '../clips/ranges.ts';
import { insertIndexAt, trackAfter } from '../heads/drag.ts';
import { romanOf } from '../ruler/lists.ts';
import { layoutMiniNotes, noteRects } from './mini-notes.ts';
import { TileCache } from './tile-cache.ts';

/**
 * The cache looks at the size alone, so an empty object will do as a picture.
 */
const tile = (bytes: number) => ({ picture: {} as CanvasImageSource, bytes, drawnFrom: '' });

test('tiles of the current screen stay, older ones make room', () => {
  const cache = new TileCache(200);
  cache.mark();
  for (const key of ['a', 'b', 'c', 'd']) cache.put(key, tile(30));
  // With 120 bytes held and 100 allowed, `e` needs 50 freed, so the two oldest tiles go.
  cache.maxBytes = 100;
  cache.mark();
  expect(cache.put('e', tile(30))).toBe(true);
  expect([cache.ids(), cache.bytes]).toEqual([['c', 'd', 'e'], 90]);
  // Reading `c` and `d` makes them part of the current round beside `e`, and `f` finds nothing it
  // may push out.
  cache.get('c');
  cache.get('d');
  expect(cache.put('f', tile(30))).toBe(false);
  // A larger `c` would need 120 bytes. It is refused, and the old `c` is gone as well.
  expect(cache.put('c', tile(60))).toBe(false);
  expect(cache.ids()).toEqual(['e', 'd']);
});

test('rows lie below each other with their open lanes', () => {
  const layout = layoutRows(['a', 'folder:f', 'b'], 50, { a: ['x', 'y'] }, 20);
  // The first row is 50 high with two lanes of 20, so the next begins at 90.
  expect(layout.tops).toEqual([0, 90, 140, 190]);
  expect([-1, 0, 89, 90, 189, 190].map((y) => rowIndexAt(layout, y))).toEqual([-1, 0, 0, 1, 2, 3]);
  // Lane -1 is the row itself, above its lanes.
  expect([49, 50, 75, 190].map((y) => rowAndLaneAt(layout, y)?.lane)).toEqual([-1, 0, 1, undefined]);
  expect(visibleRows(layout, 80, 141)).toEqual({ first: 0, last: 2 });
  expect(visibleRows(layoutRows([], 50, {}, 20), 0, 100)).toEqual({ first: 0, last: -1 });
  // Anywhere in the open lanes, as at 60, means after that row.
  expect([-5, 20, 30, 60, 300].map((y) => insertIndexAt(layout, y))).toEqual([0, 0, 1, 1, 3]);
  // The dragged track is never its own successor: `b` at index 2 finds none.
  expect([trackAfter(layout, 1, 'a'), trackAfter(layout, 2, 'b')]).toEqual(['b', undefined]);
});

test('folders show before their first track, unless they hold none of them', () => {
  const folder = (id: string, members: string[], more = {}) => ({ [id]: { id, name: id, members, ...more } });
  const rows = (folders: object) => visibleTrackRows(['a', 'b', 'c'], folders as never);
  expect(rows({})).toEqual(['a', 'b', 'c']);
  expect(rows(folder('f', ['b', 'gone']))).toEqual(['a', 'folder:f', 'b', 'c']);
  expect(rows(folder('f', ['b', 'c'], { collapsed: true }))).toEqual(['a', 'folder:f']);
  expect(rows({ ...folder('top', []), ...folder('in', ['c'], { parent: 'top' }) })).toEqual([
    'a',
    'b',
    'folder:top',
    'folder:in',
    'c',
  ]);
  // Two folders that name each other as parent must still end, with three tracks and two folders
  // shown.
  expect(rows({ ...folder('f', ['a'], { parent: 'g' }), ...folder('g', [], { parent: 'f' }) })).toHaveLength(5);
  expect(rows(folder('f', []))).toEqual(['a', 'b', 'c']);
});

test('a new clip takes the free bars', () => {
  const taken = [
    { startBar: 3, endBar: 4 },
    { startBar: 8, endBar: 8 },
  ];
  // Up to four bars, fewer before a taken one; a taken start or one past bar 16 gives nothing.
  expect([1, 3, 5, 9, 17].map((bar) => freeRange(taken, 16, bar))).toEqual([
    { startBar: 1, endBar: 2 },
    null,
    { startBar: 5, endBar: 7 },
    { startBar: 9, endBar: 12 },
    null,
  ]);
  // Drawn backwards from 7 to 5, the range still comes out in order.
  expect(drawnRange(taken, 16, 7, 5)).toEqual({ startBar: 5, endBar: 7 });
  expect(drawnRange(taken, 16, 15, 20)).toEqual({ startBar: 15, endBar: 16 });
  // Reaching the taken bar 8 gives nothing, and neither does starting past the end.
  expect([drawnRange(taken, 16, 7, 8), drawnRange(taken, 16, 17, 15)]).toEqual([null, null]);
});

test('notes of one pitch lie in the middle, wide ranges stay visible', () => {
  const notes = (...pitches: number[]) => ({
    tick: pitches.map((_, index) => index * 960) as never as Float64Array,
    pitch: pitches as never as Float32Array,
    dur: pitches.map(() => 480) as never as Float32Array,
    lo: Math.min(...pitches),
    hi: Math.max(...pitches),
  });
  expect(layoutMiniNotes(notes(60, 60), 0, 2, 0, 0.1, 10, 20, 41, 1)).toBe(2);
  // The second note: x is 10 + 960 * 0.1, y is 20 plus half of the 36 left over, and the width is
  // 48 less 0.5.
  expect([...noteRects.slice(4, 8)]).toEqual([106, 38, 47.5, 5]);
  layoutMiniNotes(notes(30, 90), 0, 2, 0, 0.001, 0, 0, 40, 1);
  // 61 pitches in 40 pixels would be thinner than 1.5, so that minimum holds, and the lowest note
  // lies at 40 - 1.5.
  expect([...noteRects.slice(0, 4)]).toEqual([0, 38.5, 1, 1.5]);
});

// The numeral follows the root within the key, its case follows the chord's quality, and the bass
// after a slash is dropped. A symbol that cannot be read gives null.
test.each([
  ['Am7', 'C', 'major', 'vi7'],
  ['G7', 'C', 'major', 'V7'],
  ['Bb', 'C', 'major', 'bVII'],
  ['Bdim', 'C', 'major', 'vii°'],
  ['Fmaj7', 'C', 'major', 'IVmaj7'],
  ['Am', 'A', 'minor', 'i'],
  ['F', 'A', 'minor', 'VI'],
  ['D/F#', 'G', 'major', 'V'],
  ['nothing', 'C', 'major', null],
])('%s in %s %s is %s', (symbol, root, scale, roman) => {
  expect(romanOf(symbol, { root, scale })).toBe(roman);
});
