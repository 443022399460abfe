/*
 * Checks the history at three levels: the bare list of places, the real app store with a library
 * in memory, and a hand-made source whose move ends only when the test says so. The store and the
 * registered sources are shared by the later tests, so setup comes first and order matters. Places
 * are recorded in a microtask, which is why the tests wait after each change before they go on.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { beforeAll, describe, expect, it, vi } from 'vitest';
import type { Platform } from '../../kit/platform/index.ts';
import { registerMode, switchMode, useAppStore } from '../app/index.ts';
import { canGo, conversationPlaces, goHistory, installNavHistory, NavHistory, registerNavSource } from './index.ts';

const any = () => true;

describe('NavHistory', () => {
  // Each character is one place, so 'aabbcd' means six visits.
  const visited = (places: string, cap = 10) => {
    const history = new NavHistory(cap);
    for (const place of places) history.visit(place);
    return history;
  };
  const state = ({ entries, index }: NavHistory) => [entries.join(''), index];

  it('keeps each place once in a row, up to its cap, and drops the way forward after a new one', () => {
    const history = visited('aabbcd', 3);
    // Repeats are dropped, giving 'abcd'; the cap of 3 then cuts the oldest, 'a'.
    expect(state(history)).toEqual(['bcd', 2]);
    history.move(-1, any);
    // From 'c' the first step reaches 'b' and the second finds nothing, which leaves the index at
    // 0. The visit to 'x' therefore cuts off 'c' and 'd'.
    expect([history.move(-1, any), history.move(-1, any)]).toEqual(['b', null]);
    history.visit('x');
    expect(state(history)).toEqual(['bx', 1]);
  });

  it.each([
    ['a', 'ac', 0],
    ['c', 'ac', 1],
    ['x', 'axc', 1],
  ])('puts %s in the place of a current one that is gone', (entry, entries, index) => {
    // The current place becomes 'b', between 'a' and 'c', and then counts as gone. Visiting a
    // neighbour removes 'b' so that no place stands twice in a row; 'x' takes its position.
    const history = visited('abc');
    history.move(-1, any);
    expect(history.visit(entry, (place) => place !== 'b')).toBe(true);
    expect(state(history)).toEqual([entries, index]);
  });

  it('skips what is gone or the same', () => {
    const history = visited('abcb');
    // From the last 'b', 'c' fails the test and the earlier 'b' equals the current place, so the
    // step goes from index 3 to 0.
    expect(history.move(-1, (place) => place !== 'c')).toBe('a');
    expect(history.can(-1, any)).toBe(false);
  });
});

const app = useAppStore.getState;
beforeAll(async () => {
  const fs = new MemoryFS();
  const vault = new Vault(fs, false);
  for (const name of ['a', 'b', 'c']) await vault.createSet(name);
  for (const name of ['1.md', '2.md']) await vault.importSource('a', name, new Uint8Array([35]));
  registerMode({ id: 'zarize', label: () => '', icon: () => null });
  await app().init({ os: 'linux', shell: 'desktop', fs, currentVault: async () => 'x' } as unknown as Platform);
  // Comes after `init`, so the shelf is the first place noted for 'reading'.
  installNavHistory();
});
/**
 * A timer fires after the pending microtasks, so `recordPlace` has run by then.
 */
const settled = () => new Promise((done) => setTimeout(done));
/**
 * Cuts off 'sources/', which is 8 characters long. A set without a source leaves a trailing space,
 * as in 'c '.
 */
const place = () => (app().screen === 'set' ? `${app().set} ${app().source?.slice(8) ?? ''}` : 'shelf');

it('goes through shelf, sets and their sources, each mode on its own, past deleted sets', async () => {
  const visits = [
    () => app().openSet('a'),
    () => app().openSource('sources/2.md'),
    () => app().openSet('b'),
    () => app().openSet('c'),
  ];
  for (const visit of visits) {
    visit();
    await settled();
  }

  let chat = 'z::1';
  const store = {
    active: () => chat,
    count: () => 2,
    has: any,
    isSide: (key: string) => key === 'z::side',
    open: (id: string) => {
      chat = `z::${id}`;
    },
    // Never reports a change, so the history learns of 'z::2' below only because `goHistory` notes
    // the current place before it moves.
    subscribe: () => () => {},
  };
  registerNavSource('zarize', conversationPlaces(store));
  switchMode('zarize');
  await settled();
  expect(canGo(-1)).toBe(false);
  chat = 'z::2';
  expect(goHistory(-1)).toBe(true);
  expect(chat).toBe('z::1');
  // `go` of the conversations is async, so that move still runs here and blocks moves in other
  // modes too.
  expect(goHistory(-1, 'reading')).toBe(false);
  await settled();
  switchMode('reading');
  await settled();

  await app().vault?.deleteSet('b');
  // 'b' is skipped as deleted, and the fourth step back finds nothing before the shelf. These
  // moves need no waiting, since `go` of the reading places returns no promise.
  const seen = [-1, -1, -1, -1, 1, 1, 1].map((step) => (goHistory(step as -1 | 1) ? place() : 'stayed'));
  expect(seen).toEqual(['a 2.md', 'a 1.md', 'shelf', 'stayed', 'a 1.md', 'a 2.md', 'c ']);
});

it('refuses a second move on the way, and notes where the first one really led', async () => {
  let shown = 'a';
  let arrive = () => {};
  let heard = () => {};
  const go = vi.fn(() => new Promise<void>((done) => (arrive = done)));
  registerNavSource('test', {
    current: () => shown,
    exists: any,
    go,
    subscribe: (listener) => {
      heard = listener;
      return () => {};
    },
  });
  // 'a' is replaced before the microtask of the registration reads it, so the history holds just
  // 'b' and 'c'.
  for (const next of ['b', 'c']) {
    shown = next;
    heard();
    await settled();
  }
  expect([goHistory(-1, 'test'), goHistory(-1, 'test')]).toEqual([true, false]);
  // Not recorded, because the key is still the one that is moving.
  shown = 'passed';
  heard();
  await settled();
  // The move aimed at 'b' but ends at 'a', so `landedAt` puts 'a' in the position of 'b' and 'c'
  // stays ahead.
  shown = 'a';
  arrive();
  await vi.waitFor(() => expect(canGo(-1, 'test')).toBe(false));
  expect(go.mock.calls).toEqual([['b']]);
  expect(canGo(1, 'test')).toBe(true);
});
