/*
 * Checks first how the model's history is cut to match a shortened conversation, then whole
 * rewinds on a fake host. A rewind can touch the project's files, the shown messages, the chat
 * file and the model's history, and the tests compare these after success, undo, refusal, failure
 * and a crash. Mocks that reject once or never settle place the disturbance at a chosen step.
 */
import { type ChatMessage, cutTranscript } from '@lumivane/ai/chat';
import { type Message, textOf } from '@lumivane/ai/messages';
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, replied, SAVED, said } from '../fake-host.ts';

/**
 * Six messages, with the user's at 0, 2 and 4, which are the indexes used in the table below.
 */
const shown = ['a', 'b', 'c'].flatMap((cp): ChatMessage[] => [
  { role: 'user', text: cp, tools: [], cp },
  { role: 'assistant', text: cp.toUpperCase(), tools: [] },
]);
const turn = (id: string) => [said(id, id), replied(id.toUpperCase())];
/**
 * Without an id on the message, the cut has to find the turn by its position.
 */
const unnamed = (id: string) => [said(id), replied(id.toUpperCase())];
const nudge = { ...said('nudge'), lumivane: { nudge: 'todo' } };
/**
 * One user message carries both a summary of `turns` earlier turns and the words of turn `id`, so
 * a cut may have to split it.
 */
const summarized = (turns: number, id: string) => [
  {
    role: 'user',
    content: ['summary', id].map((text) => ({ type: 'text', text })),
    lumivane: { turn: id, summary: { turns } },
  },
  replied(id.toUpperCase()),
];

// In the counting case index 2 means the second turn. Were the nudge counted as a turn, the cut
// would fall before it and leave `a A`. With a summary of two turns, index 4 drops `c` but keeps
// the summary, while index 2 lies inside it, so the summary gives way to a text that ends with
// turn `a`.
it.each([
  ['by the id of the turn', [...turn('a'), ...turn('b'), ...turn('c')], 2, 'a A'],
  ['when an earlier message never reached the model', [...turn('b'), ...turn('c')], 4, 'b B'],
  ['when the message itself never reached it', [...turn('a'), ...turn('c')], 2, 'a A'],
  ['by counting, without reminders', [...unnamed('a'), nudge, ...unnamed('b'), ...unnamed('c')], 2, 'a A nudge'],
  ['keeping the summary that rides on the turn', summarized(2, 'c'), 4, 'summary'],
  ['to a turn within a summary, which must not survive', summarized(2, 'c'), 2, /\[User\]: a\n\[Assistant\]: A$/],
  ['to the start', summarized(2, 'c'), 0, ''],
])('cuts the history %s', (_, transcript, index, expected) => {
  const kept = cutTranscript(transcript as Message[], shown, index).map((entry) => textOf(entry));
  expect(kept.join(' ')).toEqual(typeof expected === 'string' ? expected : expect.stringMatching(expected));
});

it('restores files without touching the conversation', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  expect(await page.rewindChat(KEY, 0, { code: true })).toHaveLength(1);
  // `t1` is the turn id of the message gone back to, and the empty list says that no file edited
  // by others may be overwritten.
  expect(host.agent.rewindFiles).toHaveBeenCalledWith(KEY, ['t1'], []);
  expect([page.texts(), page.session().changed]).toEqual([['one', 'first'], ['/project/a.txt']]);
});

it('brings the files, the conversation and the model’s history back when it is undone', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await page.readHistory(KEY);
  // A copy, so that later changes to the host's history cannot alter what is compared.
  const before = structuredClone(host.state.history);
  await page.rewindChat(KEY, 0, { code: true, chat: true });
  expect([page.texts(), host.state.history]).toEqual([[], []]);
  const undo = page.rewindUndos.getState()[KEY]!;
  // A refused file undo stops everything before the conversation is touched, so the texts stay
  // empty.
  host.agent.undoRewind.mockRejectedValueOnce(new Error('changed'));
  await expect(undo.run()).rejects.toThrow('changed');
  expect(page.texts()).toEqual([]);
  // Now the files come back and the model's history fails. The undo remembers the first part, so
  // the third run skips `undoRewind`, and the rejection set up for it below is never met.
  host.agent.load.mockRejectedValueOnce(new Error('offline'));
  await expect(undo.run()).rejects.toThrow('offline');
  host.agent.undoRewind.mockRejectedValueOnce(new Error('gone'));
  await undo.run();
  expect([page.texts(), host.state.history]).toEqual([['one', 'first'], before]);
  expect((await host.file()).messages).toEqual(SAVED.messages);
});

it('empties the file too when it goes back to the first message', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  await page.rewindChat(KEY, 0, { chat: true });
  expect(host.agent.rewindFiles).not.toHaveBeenCalled();
  expect(await host.file()).toMatchObject({ messages: [], transcript: [] });
  expect(page.takeRestored(KEY)).toEqual({ text: 'one' });
});

it('gives the next page the message that went back to it, where its own page has ended meanwhile', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  // The change goes through but its answer never comes, as for a page that ends in between. The
  // inner call reaches the usual mock, because this one serves a single call.
  page.sync.change.mockImplementationOnce(async (key, change) => {
    void page.sync.change(key, change);
    return new Promise(() => {});
  });
  void page.rewindChat(KEY, 0, { chat: true });
  const next = await host.openChat();
  await vi.waitFor(() => expect(next.texts()).toEqual([]));
  page.end();
  await next.returnUnsent(KEY);
  expect(next.session().restore).toBe('one');
});

it('gives a phone the message that went back to it, where the application began anew before it answered', async () => {
  const host = fakeHost();
  const phone = await host.openPage('phone');
  await phone.openChat('.vibe', 'chat1');
  // The change is made and saved before the restart, then made once more on the new host. The
  // phone must get its words back although they are already gone from the file.
  phone.sync.change.mockImplementationOnce(async (key, change) => {
    await phone.sync.change(key, change);
    await phone.sync.save(key, 0);
    host.restart();
    return phone.sync.change(key, change);
  });
  await phone.rewindChat(KEY, 0, { chat: true });
  expect([phone.session().restore, (await host.file()).messages]).toEqual(['one', []]);
});

it.each(['while it waited', 'in the same moment'])('takes nothing back that others have said %s', async (when) => {
  const host = fakeHost();
  const page = await host.openChat();
  await page.readHistory(KEY);
  const later: ChatMessage = { role: 'user', text: 'later', tools: [], cp: 'x' };
  const hear = () => page.useChatStore.getState().patchSession(KEY, { messages: [...page.session().messages, later] });
  // Forgets earlier loads, so the empty list at the end shows that the refused rewind replaced no
  // history.
  host.agent.load.mockClear();
  if (when === 'while it waited')
    host.agent.transcript.mockImplementationOnce(async () => {
      hear();
      return host.state.history;
    });
  const rewound = page.rewindChat(KEY, 0, { chat: true });
  // `rewindChat` has already noted two messages by now, so the third one makes it refuse.
  if (when === 'in the same moment') hear();
  await expect(rewound).rejects.toThrow('别处');
  expect([page.texts(), host.agent.load.mock.calls]).toEqual([['one', 'first', 'later'], []]);
});

it('leaves the conversation whole when its files cannot be restored', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  host.agent.rewindFiles.mockRejectedValueOnce(new Error('Read-only'));
  await expect(page.rewindChat(KEY, 0, { code: true, chat: true })).rejects.toThrow('Read-only');
  expect(page.texts()).toHaveLength(2);
  // The remark about an interruption was saved before the restore began, so equality also shows
  // that the failure path removed it again.
  expect((await host.file()).messages).toEqual(SAVED.messages);
});

it('tells after a crash that the files may be restored in part, until a rewind has ended', async () => {
  const host = fakeHost();
  const crashed = await host.openChat();
  // Never settles, so the remark stays in the file just as after a crash.
  host.agent.rewindFiles.mockReturnValueOnce(new Promise(() => {}));
  void crashed.rewindChat(KEY, 0, { code: true, chat: true });
  await vi.waitUntil(() => host.agent.rewindFiles.mock.calls.length > 0);
  const page = await host.openChat();
  expect(page.session().messages[1]).toMatchObject({ text: 'first', note: expect.stringContaining('再回退一次') });
  // A restore that ends takes the old remark away too, instead of putting back the answer as it
  // found it.
  await page.rewindChat(KEY, 0, { code: true });
  expect((await host.file()).messages).toEqual(SAVED.messages);
});
