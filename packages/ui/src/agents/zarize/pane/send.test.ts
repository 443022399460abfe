/*
 * Checks that plain words from a phone go out synchronously and that messages keep their order
 * around an attachment. The fake page's remote link is replaced by mocks, and the last line of
 * each reply call is compared. No await stands before the first check, so any asynchronous step
 * added to the plain path makes it fail.
 */
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../../chat/fake-host.ts';

it('has a phone’s plain words on their way before anything can be drawn, but none before earlier ones', async () => {
  const host = fakeHost({ ...SAVED, engine: 'harness', harness: { shell: 'any', session: 's1' } });
  const phone = await host.openPage('phone');
  await phone.openChat('.vibe', 'chat1');
  const replyKvrChat = vi.fn(async (_chat: string, _text: string) => {});
  const viaRemote = { replyKvrChat, startKvrChat: vi.fn(), receiptOf: (...parts: string[]) => parts.join() };
  phone.useAppStore.setState(({ platform }) => ({ platform: { ...platform, viaRemote } as never }));
  const { sendDraft } = await import('./send.ts');
  const sent = () => replyKvrChat.mock.calls.map(([, text]) => text.split('\n').at(-1));

  sendDraft(KEY, { text: 'two', attachments: [] });
  expect(sent()).toEqual(['two']);
  sendDraft(KEY, { text: 'three', attachments: [{ id: 1, kind: 'file', name: 'a.txt', path: 'a.txt' }] });
  sendDraft(KEY, { text: 'four', attachments: [] });
  await vi.waitFor(() => expect(sent()).toEqual(['two', 'three', 'four']));
});
