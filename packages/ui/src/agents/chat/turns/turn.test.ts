/*
 * Tests one window's turns against a fake host: how an answer grows from engine events, and what
 * becomes of messages that are sent, queued, withdrawn, stopped or retried. Most tests open the
 * saved conversation, whose two messages are `one` and `first`, begin a turn with `two`, and feed
 * events through `page.emit`. The new question therefore stands at index 2 and its answer at index
 * 3. The checks look at the session in the window, the saved file, and the calls that reached the
 * mocked agent.
 */
import type { AgentEvent } from '@lumivane/core/channels';
import { codedError } from '@lumivane/core/failures';
import { expect, it, vi } from 'vitest';
import { fakeHost, KEY, SAVED } from '../fake-host.ts';

const delta = (text: string): AgentEvent => ({ type: 'delta', text });
const done: AgentEvent = { type: 'done' };
const report: AgentEvent = { type: 'bg_done', id: 'r', title: 'Build ended', text: 'Exit code 0' };
const usage = { input: 10, output: 5, cacheRead: 100, cacheWrite: 0, cost: 0, calls: 1 };
const picture = { data: 'AAAA', mimeType: 'image/png' };

/**
 * Gives a turn under way. `ended` settles once the turn is over, and tests await it before they
 * read the file or retry.
 */
async function running() {
  const host = fakeHost();
  const page = await host.openChat();
  return { host, page, ...(await host.begin(page)) };
}

it('builds an answer from its events, with each call where it began', async () => {
  const { host, page, ended } = await running();
  // The retraction takes three characters off `Let me sea`, and the next delta makes it `Let me
  // see.`, which is 11 characters long. The tool call begins there, hence `at: 11` below.
  await page.emit(
    { type: 'thinking_delta', text: 'hm' },
    delta('Let '),
    delta('me sea'),
    { type: 'retract', text: 3, thinking: 0 },
    { type: 'reconnecting', attempt: 1, max: 3 },
  );
  // The notice stands until the answer goes on; by the end of the turn it is gone.
  expect(page.session().reconnecting).toEqual({ attempt: 1, max: 3 });
  await page.emit(
    delta('see.'),
    { type: 'assistant_end', stopReason: 'toolUse', usage, t: { ms: 900, ttft: 200 } },
    { type: 'tool_start', id: 'a', name: 'bash', args: { command: 'ls\n  -l' } },
    { type: 'tool_end', id: 'a', name: 'bash', isError: true, ms: 40, output: 'no', exitCode: 2 },
    { type: 'usage', usage: { ...usage, input: 500 } },
    delta('Failed.'),
    { type: 'assistant_end', stopReason: 'stop', usage },
    done,
  );
  await ended;
  expect(page.session()).toMatchObject({ running: false, reconnecting: undefined });
  // Calls add up to 1 + 1 + 1 = 3 and input to 10 + 500 + 10 = 520. The context is that of the
  // last reply alone: 10 + 5 + 100 + 0 = 115, so the separate usage event does not count towards
  // it.
  const answer = (await host.file()).messages[3];
  expect(answer).toMatchObject({
    text: 'Let me see.Failed.',
    thinkText: 'hm',
    ctx: 115,
    usage: { calls: 3, input: 520 },
  });
  expect(answer.tools).toMatchObject([
    { at: 11, status: 'err', detail: 'ls -l', kvr: { out: 'no', exit: 2 }, t: { model: 900, ttft: 200, tool: 40 } },
  ]);
  expect(answer.unfinished).toBeUndefined();
});

it('leaves the other messages as they are while an answer streams', async () => {
  const { page } = await running();
  // Kept to compare by identity: 200 deltas must replace the answer's object and leave this one,
  // or views of earlier messages would see a change with each delta.
  const earlier = page.session().messages[1];
  await page.emit(...Array.from({ length: 200 }, () => delta('x')));
  expect([page.texts()[3]?.length, page.session().messages[1] === earlier]).toEqual([200, true]);
});

it.each([
  ['full', false, { error: expect.stringContaining('可以点重试，或换个模型试试') }],
  ['bare', false, { error: expect.stringContaining('Reruvovid') }],
  ['full', true, { note: '已停止' }],
])('explains an empty answer in mode %s, stopped: %s', async (vibeMode, stopped, remark) => {
  const host = fakeHost({ ...SAVED, vibeMode });
  const page = await host.openChat();
  await host.begin(page);
  // No delta arrives in any row, so the answer is empty. A stop turns the explanation from an
  // error into a mere note.
  if (stopped) await page.stopTurn(KEY);
  await page.emit(done);
  expect(page.session().messages[3]).toMatchObject(remark);
});

it.each<['length' | 'stop', error: string | undefined, isCut: boolean]>([
  ['length', undefined, true],
  ['stop', undefined, false],
  ['length', 'Nothing helps', false],
])(
  'says of an answer whose last reply ended by %s (and %s) whether it can go on',
  async (stopReason, message, isCut) => {
    const host = fakeHost();
    const page = await host.openChat();
    await host.begin(page);
    // The first reply is cut in each row, yet the second goes on after it. What counts is how the
    // last reply ended, and an error takes the place of the note.
    await page.emit(delta('Half'), { type: 'assistant_end', stopReason: 'length' }, delta(' more'));
    await page.emit(
      { type: 'assistant_end', stopReason },
      ...(message ? [{ type: 'error' as const, message }] : []),
      done,
    );
    const note = isCut ? expect.stringContaining('长度上限') : undefined;
    const answer = page.session().messages[3];
    expect([answer?.text, answer?.note]).toEqual(['Half more', note]);
  },
);

it('saves a message with the window that closes before the engine has answered', async () => {
  const host = fakeHost();
  const isRunning = vi.spyOn(host.agent, 'running');
  const page = await host.openChat();
  // Set after the chat has opened, so that opening still gets its answers. From here on neither
  // call settles, and a save that waited for the engine would hang.
  for (const asked of [host.agent.prompt, isRunning]) asked.mockReturnValue(new Promise<never>(() => {}));
  void page.sendTurn(KEY, 'two');
  await vi.waitUntil(() => page.session().running);
  const { saveAll } = await import('../../../frame/app/index.ts');
  // The question must reach the disk although the engine has not confirmed it.
  expect(await saveAll()).toBe(true);
  expect((await host.file()).messages[2]).toMatchObject({ text: 'two' });
});

it('ends a refused turn with its reason, and retries it without doubling the question', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  // Just the first prompt is refused; the retry reaches the fake host's own engine.
  host.agent.prompt.mockRejectedValueOnce(new Error('先选一个项目文件夹'));
  await page.sendTurn(KEY, 'two', { context: 'Note', images: [picture] });
  expect(page.session()).toMatchObject({ running: false, messages: { 3: { error: '先选一个项目文件夹' } } });

  void page.retryTurn(KEY);
  await vi.waitUntil(() => host.state.running);
  expect(page.texts()).toEqual(['one', 'first', 'two', '']);
  // The retry repeats the whole request: the context goes before the text with a blank line
  // between, and the picture comes along again.
  expect(host.agent.prompt).toHaveBeenLastCalledWith(KEY, 'Note\n\ntwo', [picture], expect.anything());
  // `one`, `first` and `two`: the question entered the history once.
  expect(host.state.history).toHaveLength(3);
});

it('tells which messages it shows only where the main process wants to know', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  const refused = Promise.withResolvers<void>();
  // Holds the first prompt open, so that the stop arrives while it is still undecided.
  host.agent.prompt.mockReturnValueOnce(refused.promise);
  void page.sendTurn(KEY, 'two');
  await page.stopTurn(KEY);
  // This code makes the page prompt again, this time with the messages it shows.
  refused.reject(codedError('unseen', ''));
  await vi.waitUntil(() => host.state.running);
  // The call order is counted across all mocks. The last abort must follow the second prompt, or
  // the stop would be lost with the refused one.
  expect(host.agent.abort.mock.invocationCallOrder.at(-1)).toBeGreaterThan(
    host.agent.prompt.mock.invocationCallOrder.at(-1)!,
  );
  const shown = host.agent.prompt.mock.calls.map(([, , , options]) => Object.values(options?.shown ?? {}));
  // The first prompt names no shown messages, the second one names `one`.
  expect(shown).toEqual([[], ['one']]);
  expect(page.texts()).toEqual(['one', 'first', 'two', '']);
});

it('continues a failed turn whose tools ran, instead of forgetting what they did', async () => {
  const { host, page, ended } = await running();
  await page.emit({ type: 'tool_start', id: 'a', name: 'bash', args: {} }, { type: 'error', message: 'cut' }, done);
  await ended;
  void page.retryTurn(KEY);
  await vi.waitUntil(() => host.state.running);
  // Unlike a refused question, which is asked again in place, this one keeps its answer and gets a
  // new question after it, since the tool may have changed something already.
  expect(page.texts()).toEqual(['one', 'first', 'two', '', '继续', '']);
});

it('queues a second Enter, and shows it where the engine takes it', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  void page.sendTurn(KEY, 'two');
  await page.sendTurn(KEY, 'three');
  expect(host.agent.prompt).toHaveBeenCalledOnce();
  const { id } = page.session().queued[0]!;
  // Promoting changes the mode to `steer`; the message stays queued until the engine reports it as
  // injected.
  await page.promoteQueued(KEY, id);
  expect(page.session().queued).toMatchObject([{ text: 'three', mode: 'steer' }]);

  // The injection closes the answer `second` and puts `three` after it, with its queue id as `cp`.
  // As `done` follows at once, no empty answer is left behind.
  await page.emit(delta('second'), { type: 'injected', id }, done);
  expect(page.texts()).toEqual(['one', 'first', 'two', 'second', 'three']);
  expect(page.session()).toMatchObject({ queued: [], messages: { 4: { cp: id } } });
  expect(page.takeRestored(KEY)).toBeNull();
});

it('makes a queued message an interjection with its pictures, also after a reload', async () => {
  const { host, page } = await running();
  // A file of one zero byte, which is `AA==` in base64. The part of the key before `::` is the
  // folder that the attachment's name is relative to.
  await host.fs.writeBinary(`${KEY.split('::')[0]}/a.png`, new Uint8Array(1));
  await page.sendTurn(KEY, 'three', { id: 'q', attach: { images: ['a.png'] } });
  // The new page has no picture data in memory, just the saved file name, so it must read the file
  // to send the picture.
  const anew = await host.openChat();
  await anew.promoteQueued(KEY, 'q');
  const picture = { data: 'AA==', mimeType: 'image/png' };
  expect(host.agent.steer).toHaveBeenLastCalledWith(KEY, 'q', 'three', [picture], 'steer', undefined);
});

it('keeps offering a message to a turn that takes long to set up', async () => {
  const { host, page } = await running();
  // The engine turns the first offer down, as one does that has no turn ready yet.
  host.agent.steer.mockResolvedValueOnce(false);
  // The first reading of the clock gives the start, and each later one 20 seconds more, so a long
  // wait is simulated without waiting.
  const startedAt = Date.now();
  const clock = vi
    .spyOn(Date, 'now')
    .mockReturnValueOnce(startedAt)
    .mockReturnValue(startedAt + 20_000);
  await page.sendTurn(KEY, 'three');
  clock.mockRestore();
  expect(page.session().queued).toMatchObject([{ text: 'three' }]);
});

it('gives accepted messages back to the composer when the turn is stopped, while reports go on waiting', async () => {
  const { page } = await running();
  await page.sendTurn(KEY, 'three', { images: [picture], attach: { images: ['a.png'] } });
  await page.sendTurn(KEY, 'report', { auto: true });
  await page.sendTurn(KEY, 'four');
  await page.stopTurn(KEY);
  await page.emit(done);
  // The queue is given up after the end of the turn, so the box's content arrives a little later
  // than `done`.
  await vi.waitUntil(() => page.session().restore);
  // The two texts the user wrote are joined by a blank line in their order, with the attachments
  // of the first. The automatic report between them is left out and stays queued.
  expect(page.takeRestored(KEY)).toEqual({ text: 'three\n\nfour', images: ['a.png'], imageData: [picture] });
  expect(page.session().queued.map(({ text }) => text)).toEqual(['report']);
  // Taking the content empties it, so a second call finds nothing.
  expect(page.takeRestored(KEY)).toBeNull();
});

it('hands over a question that is stopped at once, and then stops it', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  const ended = page.sendTurn(KEY, 'two');
  await page.stopTurn(KEY);
  const [prompted] = host.agent.prompt.mock.invocationCallOrder;
  // An abort that came before the prompt would find no turn to stop, and the question would then
  // run on.
  expect(host.agent.abort.mock.invocationCallOrder[0]).toBeGreaterThan(prompted!);
  await page.emit(done);
  await ended;
  expect(page.session().messages.slice(2)).toMatchObject([{ text: 'two' }, { note: '已停止' }]);
  expect(page.session().messages[2]!.unsent).toBeUndefined();
});

it('keeps a message that is withdrawn too late', async () => {
  const { host, page } = await running();
  await page.sendTurn(KEY, 'three');
  // The engine says that it no longer holds the message, so putting it back into the box would
  // make it appear twice.
  host.agent.unqueue.mockResolvedValueOnce(false);
  expect(await page.withdrawQueued(KEY, page.session().queued[0]!.id)).toBe(false);
  expect([page.toast(), page.session().queued.length, page.session().restore]).toEqual(['已发送', 1, undefined]);
});

it('sends the report of a background command that just missed the turn as a turn of its own', async () => {
  const { host, page } = await running();
  // The engine has finished while the page still takes the turn for running: the gap in which a
  // report can miss it.
  host.state.running = false;
  await page.emit(report, delta('second'), done);
  await vi.waitUntil(() => host.agent.prompt.mock.calls.length === 2);
  // The report's text becomes the prompt, marked `auto`, so it is not taken for something the user
  // wrote.
  expect(host.agent.prompt.mock.lastCall).toMatchObject([KEY, 'Exit code 0', undefined, { auto: true }]);
  expect(page.session().restore).toBeUndefined();
});

it('begins nothing after Stop: what ends in the background waits for the next message', async () => {
  const { host, page, ended } = await running();
  await page.stopTurn(KEY);
  await page.emit(done);
  await ended;
  await page.emit(report);
  // The toast shows that the report has arrived, so the two checks below do not merely run too
  // early.
  await vi.waitUntil(() => page.toast() === 'Build ended');
  expect(host.agent.prompt).toHaveBeenCalledTimes(1);
  expect(host.agent.steer).not.toHaveBeenCalled();

  void page.sendTurn(KEY, 'three');
  await vi.waitUntil(() => host.agent.steer.mock.calls.length > 0);
  // The next message begins the turn, and the report joins it under its own id `r`.
  expect(host.agent.steer).toHaveBeenLastCalledWith(KEY, 'r', 'Exit code 0', undefined, 'steer', { auto: true });
});

it.each([
  [undefined, '修复登录'],
  ['Mine', 'Mine'],
])('names a new conversation, unless the user did meanwhile (%s)', async (own, expected) => {
  const host = fakeHost({ ...SAVED, title: undefined, messages: [] });
  const page = await host.openChat();
  const reply = Promise.withResolvers<string>();
  // Holds the title back, so that the user can name the conversation before it arrives.
  host.complete.mockReturnValueOnce(reply.promise);
  const { ended } = await host.begin(page, 'The login\nis broken');
  await page.emit(delta('Fixed.'), done);
  await ended;
  // Until a title is generated the first words stand in, with the line break turned into a space.
  expect((await host.file()).title).toBe('The login is broken');
  if (own) await page.setChatOptions(KEY, { title: own });
  // `cleanTitle` keeps the first line and strips the label, the quotes and the full stop, which
  // leaves `修复登录`. `generateTitle` drops that when the title has changed since it asked.
  reply.resolve('标题：“修复登录”。\nmore');
  await reply.promise;
  await vi.waitFor(async () => expect((await host.file()).title).toBe(expected));
});

it('sends a permission level at once, and a model only with the next turn', async () => {
  const host = fakeHost();
  const page = await host.openChat();
  const model = { provider: 'p', model: 'm' };
  await page.setChatOptions(KEY, { model });
  expect(host.agent.configure).not.toHaveBeenCalled();
  // This change calls `configure` at once, even with an undefined value, and the model chosen
  // before goes along with it.
  await page.setChatOptions(KEY, { ctxCap: undefined });
  expect(host.agent.configure).toHaveBeenCalledExactlyOnceWith(KEY, {
    root: '/project',
    mode: 'full',
    perm: 'manual',
    model,
  });
});

it.each([
  ['auto', '', 'auto', 'approved'],
  ['keep', 'Smaller steps', 'plan', 'keep'],
] as const)('answers a finished plan with %s', async (choice, note, perm, state) => {
  const plans = [{ id: 'p', text: 'Plan', state: 'ready' }];
  const host = fakeHost({ ...SAVED, messages: [SAVED.messages[0], { ...SAVED.messages[1], plans }] });
  const page = await host.openChat();
  void page.answerPlan(KEY, 'p', choice, note);
  await vi.waitUntil(() => host.state.running);
  // `auto` approves the plan and raises the permission level, while `keep` leaves it at `plan` and
  // sends the note as the next prompt's text.
  expect(host.agent.configure.mock.lastCall?.[1]).toMatchObject({ perm });
  expect(host.agent.prompt.mock.lastCall?.[1]).toContain(note);
  expect(page.session().messages[1]?.plans).toMatchObject([{ state }]);
});

it('takes no answer to a plan that a later turn has passed', async () => {
  const plans = [{ id: 'p', text: 'Plan', state: 'ready' }];
  const host = fakeHost({
    ...SAVED,
    messages: [SAVED.messages[0], { ...SAVED.messages[1], plans }, ...SAVED.messages],
  });
  const page = await host.openChat();
  void page.answerPlan(KEY, 'p', 'auto');
  // Neither the permission level nor the plan's state may change.
  expect([page.session().perm === 'auto', page.session().messages[1]?.plans]).toEqual([false, plans]);
});
