/*
 * Checks that of two overlapping showChat calls only the later one decides about the focus, with
 * an openChat whose answers the test settles by hand.
 */
import { expect, it, vi } from 'vitest';
import { useFocusRequest } from '../thread/index.ts';
import { showChat } from './actions.ts';

const loading = new Map<string, PromiseWithResolvers<boolean>>();
vi.mock('../chat/index.ts', async (original) => ({
  ...(await original<object>()),
  openChat: (_: string, id: string) => {
    loading.set(id, Promise.withResolvers());
    return loading.get(id)!.promise;
  },
}));

it('keeps what is typed for the chat that was asked for last, and lets go when it can’t be read', async () => {
  const [first, second] = [showChat('first'), showChat('second')];
  // The first chat is found, but `latest` already names the second, so showChat returns before
  // enterChat.
  loading.get('first')!.resolve(true);
  await first;
  expect([document.activeElement!.className, useFocusRequest.getState().key]).toEqual(['typed-ahead', null]);
  loading.get('second')!.resolve(false);
  await second;
  expect(document.activeElement).toBe(document.body);
});
