/*
 * Tests which practice feed a phone opens at start, and the mode bar both on its own and inside
 * the phone app. The feed cases share one in-memory vault with three sets, and the bar is rendered
 * into one root that is reused.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { useBotsHere } from '../../bots/presence.ts';
import { registerMode, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { ALL_SETS, lastFeedSet } from '../../library/practice/index.ts';
import { PhoneModeBar, resumePracticeFeed, startFlag, startSet } from './index.ts';

const vault = new Vault(new MemoryFS(), false);
beforeAll(async () => {
  for (const name of ['a', 'b', 'c']) await vault.createSet(name);
});

// The chosen set comes first, then the last feed's, then the last visit's, then the vault's first;
// unknown sets are passed over. So `gone`, `c`, `a` gives `c`, and an unknown visit with nothing
// else gives `a`. With `ALL_SETS` the visit still supplies `set`, here `b`.
it.each([
  ['0', 'b', 'c', 'a', null],
  ['1', 'b', 'c', 'a', { set: 'b', all: false }],
  ['1', 'gone', 'c', 'a', { set: 'c', all: false }],
  ['1', '', 'gone', 'b', { set: 'b', all: false }],
  ['1', '', '', 'gone', { set: 'a', all: false }],
  ['1', ALL_SETS, 'c', 'b', { set: 'b', all: true }],
  ['1', '', ALL_SETS, 'b', { set: 'b', all: true }],
])('with the flag %s, the set %j, the last feed in %j and the last visit in %j', (flag, set, feed, visit, expected) => {
  startFlag.set(flag);
  startSet.set(set);
  lastFeedSet.set(feed);
  expect(resumePracticeFeed(vault, visit)).toEqual(expected);
});

const place = document.createElement('div');
const root = createRoot(place);
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// Empties the root without unmounting it, so the next test can render into it.
afterEach(() => act(() => root.render(null)));
const show = (phoneNav?: unknown) =>
  act(() => {
    useAppStore.setState({ platform: { shell: 'mobile', viaRemote: phoneNav && { phoneNav } } as Platform });
    root.render(<PhoneModeBar />);
  });

it('offers modes once there are two, and lets the phone app choose where it navigates', async () => {
  await show();
  // Too few modes are available before `bot` is registered, so the bar renders nothing.
  expect(place.innerHTML).toBe('');
  registerMode({ id: 'bot', label: () => 'Bot', icon: () => null });
  useBotsHere.setState({ here: true });
  await show();
  act(() => place.querySelector<HTMLElement>('[data-mode-id=bot]')?.click());
  expect(useAppStore.getState()).toMatchObject({ mode: 'bot', sidebarOpen: true });
  expect(place.querySelector('[aria-current]')?.getAttribute('data-mode-id')).toBe('bot');

  const select = vi.fn();
  await show({ modes: ['reading', 'music'], select });
  act(() => place.querySelector<HTMLElement>('[data-mode-id=music]')?.click());
  expect(select).toHaveBeenCalledWith('music');
  // The mode stays `bot` since the tap went to `select` alone.
  expect(useAppStore.getState().mode).toBe('bot');
});
