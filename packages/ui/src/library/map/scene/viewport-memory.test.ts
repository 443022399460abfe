/*
 * Runs the viewport memory on a fake clock that starts at 5000, against a localStorage emptied
 * before each test. The module's own maps outlast a test, so each test uses map keys that the
 * others don't recall.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { recallMapViewport, rememberMapViewport } from './viewport-memory.ts';

const ITEM = 'kq:map-viewports';
const stored = () => JSON.parse(localStorage.getItem(ITEM) ?? '{}');
const view = (x: number) => ({ x, y: 1.4, zoom: 0.12345 });

beforeEach(() => {
  vi.useFakeTimers({ now: 5000 });
  localStorage.clear();
});
afterEach(() => vi.useRealTimers());

it('stores a map’s last viewport after a pause, and only that of the map that moved last', () => {
  rememberMapViewport('s/a', view(1));
  vi.advanceTimersByTime(299);
  rememberMapViewport('s/b', view(2.6));
  vi.advanceTimersByTime(300);
  // The clock stands at 5000 + 299 + 300 = 5599 when the timer for s/b fires. The second call had
  // cleared the timer of s/a, which is recalled from memory, unrounded.
  expect(stored()).toEqual({ 's/b': { x: 3, y: 1, zoom: 0.123, t: 5599 } });
  expect(recallMapViewport('s/a')).toEqual(view(1));
});

it('lets go of what was stored longest ago, and leaves an unreadable item alone', () => {
  const many = Object.fromEntries(Array.from({ length: 200 }, (_, at) => [`s/${at}`, { ...view(at), t: 1000 - at }]));
  // Without a time s/7 counts as 0, the oldest of 201 entries, so it goes before s/199 with its
  // 801.
  localStorage.setItem(ITEM, JSON.stringify({ ...many, 's/7': view(7) }));
  rememberMapViewport('s/new', view(0));
  vi.advanceTimersByTime(300);
  expect(Object.keys(stored())).toHaveLength(200);
  expect(stored()['s/7']).toBeUndefined();
  expect(recallMapViewport('s/199')).toEqual(view(199));

  localStorage.setItem(ITEM, '{');
  rememberMapViewport('s/new', view(1));
  vi.advanceTimersByTime(300);
  // Parsing throws before anything is written.
  expect(localStorage.getItem(ITEM)).toBe('{');
  expect(recallMapViewport('s/unknown')).toBeUndefined();
});

it('keeps the viewports of side panes apart, in memory only', () => {
  rememberMapViewport('s/p', view(1), { floating: true, slot: 'one' });
  rememberMapViewport('s/p', view(2), { floating: true, slot: 'two' });
  // Without a slot there is no key to keep this under.
  rememberMapViewport('s/p', view(3), { floating: true });
  vi.advanceTimersByTime(300);
  expect(recallMapViewport('s/p', { floating: true, slot: 'one' })).toEqual(view(1));
  expect(recallMapViewport('s/p', { floating: true })).toBeUndefined();
  expect(recallMapViewport('s/p')).toBeUndefined();
  expect(stored()).toEqual({});
});
