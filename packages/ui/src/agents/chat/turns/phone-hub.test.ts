// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../fake-host.ts';

const HUB = { ...SAVED, engine: 'harness', harness: { shell: 'any', session: 's1' } };

// A command id stands for one message, so resending after a failure must repeat the id, while a
// message that only has the same words needs a new one. The three parts cover a failed send, a
// lost confirmation and two sends at once.
it('sends a message that was never confirmed again as the same one, and equal messages as two', async () => {
  const host = fakeHost(HUB);
  const page = await host.openChat();
  const { useAppStore } = await import('../../../frame/app/index.ts');
  const replyKvrChat = vi.fn(async (_chat: string, _text: string, _command: string) => {});
  // Joining with commas gives receipts such as "chat1,<command>,go on", which the tests can write
  // by hand to match what sendToHub computes.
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
  // With the receipt in the list and no turn running, isAnswered holds for the lost command, so
  // the next "go on" gets a fresh id.
  const arrived = { role: 'user' as const, text: 'go on', tools: [], cp: `chat1,${lost},go on` };
  page.patchSession(KEY, { running: false, messages: [arrived, { role: 'assistant', text: 'Done', tools: [] }] });
  await page.sendTurn(KEY, 'go on');
  expect(commands().at(-1)).not.toEqual(['go on', lost]);

  replyKvrChat.mockClear();
  // The second call finds the first "yes" unconfirmed but still on the way, and so may not reuse
  // its id.
  await Promise.all([page.sendTurn(KEY, 'yes'), page.sendTurn(KEY, 'yes')]);
  expect(new Set(commands().map(([, command]) => command)).size).toBe(2);
});

/** A phone, and the window of the computer that carries on for it. */
async function openBoth() {
  const host = fakeHost(HUB);
  const [computer, phone] = [await host.openChat(), await host.openPage('phone')];
  await phone.openChat('.vibe', 'chat1');
  // The third argument has the form that receiptOf gives on the phone, which is how the phone
  // finds its own message again in what the computer shows.
  const replyKvrChat = vi.fn((_chat: string, text: string, command: string) =>
    computer.takeRelayed(KEY, text, `chat1,${command},${text}`),
  );
  const viaRemote = { replyKvrChat, startKvrChat: vi.fn(), receiptOf: (...parts: string[]) => parts.join() };
  phone.useAppStore.setState(({ platform }) => ({ platform: { ...platform, viaRemote } as never }));
  return { host, computer, phone, replyKvrChat };
}

it('shows a message where the computer has it, though somebody there was quicker', async () => {
  const { host, computer, phone } = await openBoth();
  // Not awaited, because this turn must still be running when the phone sends "three".
  const ended = computer.sendTurn(KEY, 'two');
  await phone.sendTurn(KEY, 'three');
  await vi.waitUntil(() => host.state.running && phone.session().queued.length === 1);
  const { id } = phone.session().queued[0]!;
  // Text before the injected event belongs to the answer to "two", text after it to "three".
  await host.hear({ type: 'delta', text: 'second' }, { type: 'injected', id }, { type: 'delta', text: 'third' });
  await host.hear({ type: 'done' });
  await ended;
  for (const page of [computer, phone])
    await vi.waitFor(() => expect(page.texts()).toEqual(['one', 'first', 'two', 'second', 'three', 'third']));
});

it('takes nothing of others away with a message that the computer could not take', async () => {
  const { computer, phone, replyKvrChat } = await openBoth();
  replyKvrChat.mockImplementation(async () => {
    // Failing only once "two" is on the phone makes sendToHub clean up in a list that already
    // holds somebody else's message.
    await vi.waitUntil(() => phone.texts().includes('two'));
    throw new Error('disk full');
  });
  void computer.sendTurn(KEY, 'two');
  await phone.sendTurn(KEY, 'three');
  const { running, restore } = phone.session();
  // The empty text is the open answer to "two", whose turn goes on, while "three" is back in the
  // composer.
  expect([phone.texts(), running, restore]).toEqual([['one', 'first', 'two', ''], true, 'three']);
});
