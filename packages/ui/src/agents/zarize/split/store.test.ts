/*
 * Tests how the split store loads a record, changes layout and follows the chat store. `make`
 * hands out predictable keys and `shown` condenses both stores into one string to compare.
 * `keepSplit` has to run for the panes to follow the active chat, and each test stops it at the
 * end so that its subscriptions don't reach the next one.
 */
import { beforeEach, expect, it } from 'vitest';
import { patchSession, setActiveChat, useChatStore, VIBE } from '../../chat/index.ts';
import { keepSplit, loadVibeSplit, setVibeSplitLayout, useVibeSplitStore } from './store.ts';

let made = 0;
const make = () => `.vibe::new${++made}`;

/** The panes' chat ids, the focused one with a star, and then the active chat. */
function shown(): string {
  const { panes, focus } = useVibeSplitStore.getState();
  const marked = panes.map((key, at) => (at === focus ? `${key}*` : key));
  return `${marked.join(' ')} | ${useChatStore.getState().active[VIBE]}`.replaceAll('.vibe::', '').trim();
}

beforeEach(() => {
  made = 0;
  useVibeSplitStore.setState(loadVibeSplit({}));
  useChatStore.setState({ sessions: {}, active: { [VIBE]: '.vibe::a' } });
});

// In the fourth case the filter drops the empty id and the number, leaving one id for two panes. A
// focus outside the panes falls back to 0 without losing the layout.
it.each([
  [{ layout: 'one', panes: ['a', 'b', 'c'] }, 'one', 0],
  [{ layout: 'toString', panes: ['a', 'b'] }, 'one', 0],
  [{ layout: 'columns', panes: ['a', 'a'] }, 'one', 0],
  [{ layout: 'columns', panes: ['a', '', 3] }, 'one', 0],
  [{ layout: 'columns', panes: ['a', 'b'], focus: 5 }, 'columns', 0],
  [{ layout: 'columns', panes: ['a', 'b'], focus: 1 }, 'columns', 1],
])('loads %j as %s with the focus at %i', (record, layout, focus) => {
  const panes = layout === 'one' ? [] : ['.vibe::a', '.vibe::b'];
  expect(loadVibeSplit({ ...record, sizes: { x: 1 } })).toEqual({ layout, panes, focus, sizes: { x: 1 } });
});

// Going from three panes to two with the focus at 2, `new2` takes the last remaining place, 1, and
// pushes out `new1`.
it('keeps the focused chat on screen through every change of layout', () => {
  const stop = keepSplit(make);
  setVibeSplitLayout('three', make);
  expect(shown()).toBe('a new1* new2 | new1');
  setActiveChat(VIBE, '.vibe::new2');
  setVibeSplitLayout('columns', make);
  expect(shown()).toBe('a new2* | new2');
  setVibeSplitLayout('one', make);
  expect(shown()).toBe('| new2');
  expect(loadVibeSplit().layout).toBe('one');
  stop();
});

// Chat `a` gets a session entry first because only a key that had one and lost it counts as
// deleted. `b` takes the place of `new1`, so the refill is `new2`.
it('opens a chat in the focused pane, and fills the pane of a deleted one', () => {
  patchSession('.vibe::a', {});
  const stop = keepSplit(make);
  setVibeSplitLayout('columns', make);
  setActiveChat(VIBE, '.vibe::b');
  useChatStore.setState({ sessions: {} });
  expect(shown()).toBe('new2 b* | b');
  expect(loadVibeSplit().panes).toEqual(['.vibe::new2', '.vibe::b']);
  stop();
});
