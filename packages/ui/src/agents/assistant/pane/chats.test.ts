/*
 * Checks that ensureChat returns to a conversation whose question had reached the agent, but whose
 * save was still pending when the window closed.
 */
import { expect, it, vi } from 'vitest';
import { fakeHost } from '../../chat/fake-host.ts';

it('goes on with the question that was asked just before the window was reloaded', async () => {
  const host = fakeHost();
  const page = await host.openPage();
  const key = page.newChat('set');
  // This save never settles, so the page is sure to close before it is done.
  page.sync.save.mockReturnValueOnce(new Promise(() => {}));
  void page.sendTurn(key, 'My question');
  await vi.waitUntil(() => host.agent.prompt.mock.calls.length > 0);
  page.close();
  const reloaded = await host.openPage();
  reloaded.useAppStore.setState({ vault: { fs: host.fs, subscribe: () => () => {} } } as never);
  const { ensureChat } = await import('./chats.ts');
  expect(await ensureChat('set')).toBe(key);
  expect(reloaded.texts(key)[0]).toBe('My question');
});
