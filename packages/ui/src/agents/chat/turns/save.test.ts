/*
 * Checks that two windows on one conversation, and the file they share, end up agreeing when both
 * change it at nearly the same time. Each test starts from `openApart`, which leaves the second
 * window cut off from change notices until `deliver` is called. A test then changes one window,
 * saves from the other and compares the file with what a window shows.
 */
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, replied } from '../fake-host.ts';

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Two windows on a saved conversation. What the first says reaches the second only with `deliver`. */
async function openApart() {
  const host = fakeHost();
  const [first, second] = [await host.openChat(), await host.openChat()];
  const ask = async (text: string) => {
    const { ended } = await host.begin(first, text);
    host.state.history!.push(replied('Yes'));
    await first.emit({ type: 'delta', text: 'Yes' }, { type: 'done' });
    await ended;
    await sleep(20);
  };
  await ask('two');
  // The second window must have caught up before its handler is swapped, or part of this turn
  // would be held back too. Four texts are 'one', 'first', 'two' and 'Yes'.
  await vi.waitUntil(() => second.texts().length === 4 && !second.session().running);
  const held: unknown[][] = [];
  const { changed } = second.handlers;
  second.handlers.changed = (...change) => void held.push(change);
  const deliver = () => {
    // `splice(0)` empties the list as it reads it, so a second `deliver` never replays a change.
    for (const change of held.splice(0)) changed!(...change);
  };
  const texts = async () => (await host.file()).messages.map(({ text }: { text: string }) => text);
  return { host, first, second, ask, deliver, texts };
}

it('keeps in the file what a window hears of another only while it saves', async () => {
  const { second, ask, deliver, texts } = await openApart();
  await second.setChatOptions(KEY, { pinned: true });
  await ask('three');
  const save = second.sync.save.getMockImplementation()!;
  // `finally` delivers 'three' after the host's save has settled but before the window gets its
  // result.
  second.sync.save.mockImplementationOnce(async (...chat) => save(...chat).finally(deliver));
  await second.setChatOptions(KEY, { pinned: undefined });
  expect([await texts(), second.texts()]).toEqual(Array(2).fill(['one', 'first', 'two', 'Yes', 'three', 'Yes']));
});

it('brings nothing back that another window has taken away a moment ago', async () => {
  const { first, second, texts } = await openApart();
  await first.rewindChat(KEY, 2, { chat: true });
  // `deliver` is never called here, so the second window can learn of the rewind only through its
  // own save.
  await second.setChatOptions(KEY, { pinned: true });
  expect([await texts(), second.texts()]).toEqual(Array(2).fill(['one', 'first']));
});

it('takes away what another window takes back of the questions that were asked here', async () => {
  const { first, second, texts } = await openApart();
  await second.rewindChat(KEY, 2, { chat: true });
  await vi.waitUntil(() => first.texts().length === 2);
  await first.setChatOptions(KEY, { pinned: true });
  expect([await texts(), first.texts()]).toEqual(Array(2).fill(['one', 'first']));
});

it('saves the name that another window gives a conversation while this one saves it', async () => {
  const { host, first, second, deliver } = await openApart();
  const save = second.sync.save.getMockImplementation()!;
  second.sync.save.mockImplementationOnce(async (...chat) => {
    await first.setChatOptions(KEY, { title: 'Renamed' });
    await sleep(20);
    // The rename arrives after this save's arguments were taken, so they cannot be counted on to
    // hold it.
    deliver();
    return save(...chat);
  });
  await second.setChatOptions(KEY, { pinned: true });
  await vi.waitUntil(async () => (await host.file()).title === 'Renamed', 5000);
  expect((await host.file()).pinned).toBe(true);
});
