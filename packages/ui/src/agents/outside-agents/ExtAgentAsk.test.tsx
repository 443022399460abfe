/*
 * Renders the card dialog on a stubbed platform with fake timers, to check which answers get
 * through before and after a card has stood for 500 ms.
 */
import type { Ask } from '@lumivane/core/channels';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { ExtAgentAsk } from './ExtAgentAsk.tsx';

it('lets no card be allowed or dismissed in its first half second, also one that only comes to the front', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const cards = [1, 2, 3].map((id): Ask => ({ id, kind: 'pair', client: 'a', title: 'a', detail: '' }));
  const answer = vi.fn(async () => {});
  // Stands in for both subscriptions and returns an unsubscriber that does nothing; the cards come
  // from `pending` alone.
  const subscribe = () => () => {};
  const extAgents = { onAsk: subscribe, onSettled: subscribe, pending: async () => cards, answer };
  useAppStore.setState({ platform: { extAgents } as unknown as Platform });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
  });
  await act(async () => root.render(<ExtAgentAsk />));
  // `p` is the button that allows, `s` the one that refuses.
  const button = (kind: 'p' | 's') => document.querySelector<HTMLElement>(`.modal .btn.${kind}`)!;
  const pressEscape = () =>
    button('s').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));

  act(() => button('p').click());
  act(() => void pressEscape());
  expect(answer).not.toHaveBeenCalled();
  act(() => void vi.advanceTimersByTime(500));
  // The first click allows card 1. Card 2 then comes to the front unarmed, so the second click on
  // `p` is ignored, while `s` refuses it at once. Card 3 is refused by Escape after its own 500
  // ms.
  for (const kind of ['p', 'p', 's'] as const) act(() => button(kind).click());
  act(() => void vi.advanceTimersByTime(500));
  act(() => void pressEscape());
  expect(answer.mock.calls).toEqual([
    [1, true],
    [2, false],
    [3, false],
  ]);
});
