/*
 * Runs chat pages against a fake host and checks how a message that a phone sends under an id gets
 * into the chat file, to the shell and into the shown conversation. The tests swap one mock for a
 * slow, failing or recording one, then compare the file, the shown texts and the calls to the
 * shell. Repeating an id is the recurring case: a stored message must not be sent twice, while one
 * that failed to be stored must be accepted again.
 */
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../fake-host.ts';

/**
 * The spread comes first, so the engine and the missing transcript override what `SAVED` holds.
 */
const HUB = { ...SAVED, engine: 'harness', harness: { shell: 'any', session: 's1' }, transcript: undefined };

async function open() {
  const host = fakeHost(HUB);
  const page = await host.openChat();
  // Reads the file anew on each call and gives it as one string, so a test can look for a fragment
  // wherever it stands.
  const stored = async () => JSON.stringify(await host.file());
  return { host, page, stored };
}

it('has a phone’s message in the file before the shell gets it, and sends it once', async () => {
  const { host, page, stored } = await open();
  const atPrompt = vi.fn();
  const { prompt } = host.agent;
  const send = prompt.getMockImplementation()!;
  // Looks into the file at the moment of the prompt, since a look after `takeRelayed` could not
  // tell which came first.
  prompt.mockImplementation(async (...args) => {
    atPrompt((await stored()).includes('"cp":"receipt1"'));
    return send(...args);
  });
  await page.takeRelayed(KEY, 'two', 'receipt1');
  expect(await stored()).toContain('"cp":"receipt1"');
  // The id is already among the messages, so this call just saves again, as does the third one
  // after the turn has ended. The single `[true]` below therefore shows both one prompt and the
  // right order.
  await page.takeRelayed(KEY, 'two', 'receipt1');
  await vi.waitUntil(() => host.state.running);
  await page.emit({ type: 'delta', text: 'Done' }, { type: 'done' });
  await vi.waitUntil(() => !page.session().running);
  await page.takeRelayed(KEY, 'two', 'receipt1');
  expect([atPrompt.mock.calls, page.texts()]).toEqual([[[true]], ['one', 'first', 'two', 'Done']]);
});

it('has the message saved without hearing first that it was taken, and again where it was not', async () => {
  const { page, stored } = await open();
  const change = page.sync.change.getMockImplementation()!;
  const drawn = Promise.withResolvers<void>();
  // Makes the change but holds back its answer until `drawn` resolves. If saving waited for that
  // answer, the wait for `save` below would time out.
  page.sync.change.mockImplementationOnce(async (...said) => {
    const taken = await change(...said);
    await drawn.promise;
    return taken;
  });
  const relayed = page.takeRelayed(KEY, 'two', 'receipt1');
  await vi.waitFor(() => expect(page.sync.save).toHaveBeenCalledOnce());
  drawn.resolve();
  await relayed;
  await page.emit({ type: 'done' });
  await vi.waitUntil(() => !page.session().running);

  // The change is answered with `changed` and not carried out, yet the message must still end up
  // in the file.
  page.sync.change.mockResolvedValueOnce('changed');
  await page.takeRelayed(KEY, 'three', 'receipt2');
  expect(await stored()).toContain('"cp":"receipt2"');
});

it('sends nothing that it could not store, and takes it when it comes again', async () => {
  const { host, page } = await open();
  const save = page.sync.save.getMockImplementation()!;
  page.sync.save.mockRejectedValue(new Error('disk full'));
  await expect(page.takeRelayed(KEY, 'two', 'receipt1')).rejects.toThrow('没能保存');
  expect([page.texts(), page.session().running, host.agent.prompt.mock.calls]).toEqual([['one', 'first'], false, []]);
  page.sync.save.mockImplementation(save);
  // The failed attempt has left no message with this id, so it counts as new.
  await page.takeRelayed(KEY, 'two', 'receipt1');
  await vi.waitUntil(() => host.state.running);
  expect(host.agent.prompt).toHaveBeenCalledOnce();

  page.sync.save.mockRejectedValue(new Error('disk full'));
  // The turn of `two` is still running, so `three` belongs in the queue, and the failed save has
  // to take it out again.
  page.takeRelayed(KEY, 'three', 'receipt2').catch(() => {});
  await vi.waitUntil(() => page.session().queued.length === 0);
  page.sync.save.mockImplementation(save);
  await page.takeRelayed(KEY, 'three', 'receipt2');
  // Leaves time for a late clean-up of the failed attempt, which has the same id and could remove
  // the new item.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(page.session().queued).toMatchObject([{ id: 'receipt2' }]);
});

it('takes away only the message that it could not store, and no question that came after it', async () => {
  const { host, page } = await open();
  const other = await host.openChat();
  // Fails no sooner than the page shows `three`, so the other page's question lies between storing
  // `two` and taking it back.
  page.sync.save.mockImplementation(async () => {
    await vi.waitUntil(() => page.texts().includes('three'));
    throw new Error('disk full');
  });
  const relayed = page.takeRelayed(KEY, 'two', 'receipt1');
  void other.sendTurn(KEY, 'three');
  await expect(relayed).rejects.toThrow('没能保存');
  for (const each of [page, other]) await vi.waitFor(() => expect(each.texts()).toEqual(['one', 'first', 'three', '']));
  expect(page.session().running).toBe(true);
});

it('queues a message during a turn, and sends one that came too late as a turn of its own', async () => {
  const { host, page, stored } = await open();
  await host.begin(page);
  // `false` means that the running turn did not take the message, so it stays queued and starts
  // the second prompt once that turn is done.
  host.agent.steer.mockResolvedValue(false);
  await page.takeRelayed(KEY, 'three', 'receipt1', 'steer');
  expect(await stored()).toContain('"id":"receipt1","text":"three","mode":"steer"');
  await page.emit({ type: 'delta', text: 'Done' }, { type: 'done' });
  await vi.waitUntil(() => host.agent.prompt.mock.calls.length === 2);
  expect(host.agent.prompt.mock.lastCall).toMatchObject([KEY, 'three', undefined, { turn: 'receipt1' }]);
  expect([page.session().queued, page.texts().slice(2)]).toEqual([[], ['two', 'Done', 'three', '']]);
});

it('answers a shell’s open question, and no card that would let it act', async () => {
  const { host, page } = await open();
  await host.begin(page);
  const askAnswer = vi.fn(async () => ({ ok: true }));
  Object.assign(host.agent.corvash, { askAnswer });
  const question = { key: 'q', question: 'Which?', other: true, options: [] };
  await page.emit({ type: 'ask_user', id: 'a1', questions: [question] } as never);
  await page.takeRelayed(KEY, 'the blue one', 'receipt1');
  await vi.waitUntil(() => page.texts().includes('the blue one'));
  // The answer is filed under the question's own key, `q`, and the words are not steered into the
  // turn as well.
  expect(askAnswer).toHaveBeenCalledWith(KEY, 'a1', { q: 'the blue one' });
  expect(host.agent.steer).not.toHaveBeenCalled();
  // With a plan card open, `fine` goes to the shell as an ordinary message, because relayed words
  // must not count as an approval.
  page.showCard(7, { plan: true } as never);
  await page.takeRelayed(KEY, 'fine', 'receipt2');
  await vi.waitUntil(() => host.agent.steer.mock.calls.length > 0);
  expect(host.agent.approve).not.toHaveBeenCalled();
});
