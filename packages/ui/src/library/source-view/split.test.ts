/*
 * Tests split reading through the real app and split stores, with a vault reduced to two sets of
 * four sources. Actions of the split store are called directly, and the state of both stores is
 * compared afterwards. The stores are shared by all tests, so the setup before each one replaces
 * the saved arrangement and the app's state. Only the test that switches sets needs `followApp`,
 * which it ends itself.
 */
import type { SetEntry, Vault } from '@lumivane/core/library';
import { beforeEach, describe, expect, it } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import {
  closeSplitPane,
  focusSplitPane,
  leaveSplit,
  reportPanePage,
  restoreSplit,
  setSplitLayout,
  showInSplit,
  useSplitStore,
} from '../reading/split-store.ts';
import { followApp } from './follow-app.ts';

const KEY = 'kq:split-reading';
/**
 * These are the getters themselves: each call gives the state of that moment, whereas a kept
 * result would go stale.
 */
const app = useAppStore.getState;
const split = useSplitStore.getState;
const sources = ['a', 'b', 'c', 'd'].map((path) => ({ path }));
const sets = new Map(['one', 'two'].map((id) => [id, { id, sources } as SetEntry]));

/**
 * One entry for each pane in order, with `-` for an empty one.
 */
const shown = () => split().panes.map(({ source }) => source ?? '-');
const focused = () => split().panes.findIndex(({ id }) => id === split().focus);
/** What an earlier visit left in the page's storage. */
function visitBefore(set: string, state: object): void {
  localStorage.setItem(KEY, JSON.stringify({ [set]: state }));
  // Browsers send this event only to other documents than the one that wrote, so the test has to
  // send it itself.
  window.dispatchEvent(new StorageEvent('storage', { key: KEY }));
}

beforeEach(() => {
  visitBefore('', {});
  app().patch({ vault: { sets } as Vault, set: 'one', source: 'a', page: 4, pageCount: 9, navTarget: null });
  restoreSplit('one');
});

describe('coming back to a set', () => {
  // The second pane gets the number 7 as its id, which is no valid id; the others are `x0`, `x2`
  // and so on.
  const panes = (...list: unknown[]) => list.map((source, id) => ({ id: id === 1 ? 7 : `x${id}`, source }));

  it.each([
    ['the first four panes', panes('a', 'b', 'c', 'd', 'e'), ['a', 'b', 'c', 'd']],
    ['each source once, and none that is gone', panes('a', 'a', 'gone', 5), ['a', '-', '-', '-']],
  ])('shows %s', (_, saved, expected) => {
    // Each field but `on` is spoilt in some way, to see what takes its place.
    visitBefore('one', { on: true, layout: 'odd', panes: saved, focus: 'none', x: 9, y: 'no' });
    restoreSplit('one');
    expect(shown()).toEqual(expected);
    // The unknown layout becomes `cols`, the unknown focus goes to the first pane, 9 is cut to
    // 0.85, and a `y` that is no number becomes 0.5.
    expect(split()).toMatchObject({ on: true, layout: 'cols', focus: 'x0', x: 0.85, y: 0.5, set: 'one' });
    expect(split().panes[1]?.id).toBe('p1');
  });

  it('keeps one reader when fewer than two panes were left', () => {
    visitBefore('one', { on: true, layout: 'grid', panes: panes('a'), x: 0.3 });
    restoreSplit('one');
    // The divider's place outlives the split: 0.3 is still there although no panes are.
    expect(split()).toMatchObject({ on: false, panes: [], x: 0.3 });
  });

  it('brings back what was arranged, with the focused source open', () => {
    setSplitLayout('rows');
    focusSplitPane(split().panes[1]!.id);
    showInSplit('c');
    const before = split();
    const end = followApp();
    app().patch({ set: 'two', source: 'b' });
    expect([split().on, app().source]).toEqual([false, 'b']);
    app().patch({ set: 'one', source: 'a' });
    expect(split()).toMatchObject({ on: true, layout: 'rows', panes: before.panes, focus: before.focus });
    // The set was opened with `a`, but without a `navTarget` the source of the focused pane wins.
    expect(app().source).toBe('c');
    app().patch({ set: 'two', source: 'b' });
    app().patch({ set: 'one', source: 'd', navTarget: { nonce: 1, source: 'd' } });
    // With a `navTarget`, `d` is shown instead, and takes the focused pane from `c`.
    expect(shown()).toEqual(['a', 'd']);
    end();
  });
});

it('keeps the focused pane and those that show something when there is less room', () => {
  setSplitLayout('grid');
  expect(shown()).toEqual(['a', '-', '-', '-']);
  focusSplitPane(split().panes[2]!.id);
  showInSplit('b');
  showInSplit('a');
  // `a` already had a pane, so the focus goes there and the empty panes stay as they were.
  expect([shown(), focused()]).toEqual([['a', '-', 'b', '-'], 0]);
  focusSplitPane(split().panes[3]!.id);
  setSplitLayout('cols');
  // Two places are left: the focused pane keeps one though it is empty, and `a` gets the other
  // ahead of `b`.
  expect([shown(), focused()]).toEqual([['a', '-'], 1]);
});

it('leaves the grid pane by pane', () => {
  setSplitLayout('grid');
  const [first, second, third, fourth] = split().panes.map(({ id }) => id) as [string, string, string, string];
  focusSplitPane(third);
  showInSplit('c');
  closeSplitPane('none');
  closeSplitPane(first);
  // The unknown id closed nothing. Three panes are left, which is still a grid.
  expect(split()).toMatchObject({ layout: 'grid', focus: third });
  closeSplitPane(fourth);
  expect(split()).toMatchObject({ on: true, layout: 'cols' });
  closeSplitPane(second);
  // One pane is no split: it ends, and the remaining source `c` becomes the window's.
  expect(split()).toMatchObject({ on: false, focus: third });
  expect(app().source).toBe('c');
});

it('takes the window’s page from the focused pane alone', () => {
  reportPanePage(undefined, { page: 5 });
  expect(app()).toMatchObject({ page: 5, pageCount: 9 });
  setSplitLayout('cols');
  const [first, second] = split().panes.map(({ id }) => id) as [string, string];
  reportPanePage(second, { page: 3, pageCount: 8 });
  // The second pane isn't focused, so its report is kept for it but doesn't reach the window.
  expect(app()).toMatchObject({ page: 5, pageCount: 9 });
  reportPanePage(first, { page: 2, pageCount: 6 });
  reportPanePage(second, { page: 4 });
  // A report without a count leaves the earlier one: the second pane keeps 8.
  expect(split().pages).toEqual({ [first]: { page: 2, count: 6 }, [second]: { page: 4, count: 8 } });
  expect(app()).toMatchObject({ page: 2, pageCount: 6 });
  focusSplitPane(second);
  expect(app()).toMatchObject({ page: 4, pageCount: 8, source: null });
  leaveSplit();
  // The focused pane was empty, so leaving goes back to the one that shows `a`, with its page and
  // count.
  expect(app()).toMatchObject({ page: 2, pageCount: 6, source: 'a' });
});
