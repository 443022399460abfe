// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../fake-host.ts';

it('sends a message that was never confirmed again as the same one, and equal messages as two', async () => {
  const host = fakeHost({ ...SAVED, engine: 'harness', harness: { shell: 'any', session: 's1' } });
  const page = await host.openChat();
  const { useAppStore } = await import('../../../frame/app/index.ts');
  const replyKvrChat = vi.fn(async (_chat: string, _text: string, _command: string) => {});
  const viaRemote = { replyKvrChat, startKvrChat: vi.fn(), receiptOf: (...parts: string[]) => parts.join() };
  useAppStore.setState(({ platform }) => ({ platform: { ...platform, viaRemote } as never }));
  const commands = () => replyKvrChat.mock.calls.map(([, text, command]) => [text, command]);

  replyKvrChat.mockRejectedValueOnce(new Error('line cut'));
  await page.sendTurn(KEY, 'one');
  await page.sendTurn(KEY, 'two');
  await page.sendTurn(KEY, 'one');
  const [one, , again] = commands();
  expect(again).toEqual(one);

  replyKvrChat.mockRejectedValueOnce(new Error('confirmation lost'));
  await page.sendTurn(KEY, 'go on');
  const [, lost] = commands().at(-1)!;
  const arrived = { role: 'user' as const, text: 'go on', tools: [], cp: `chat1,${lost},go on` };
  page.patchSession(KEY, { running: false, messages: [arrived, { role: 'assistant', text: 'Done', tools: [] }] });
  await page.sendTurn(KEY, 'go on');
  expect(commands().at(-1)).not.toEqual(['go on', lost]);

  replyKvrChat.mockClear();
  await Promise.all([page.sendTurn(KEY, 'yes'), page.sendTurn(KEY, 'yes')]);
  expect(new Set(commands().map(([, command]) => command)).size).toBe(2);
});
