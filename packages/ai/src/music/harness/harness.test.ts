/*
 * Runs the harness against a mocked engine and song, and checks what a conversation gets from it:
 * the declared tools, the rewritten copy of a request, and the decision after a round. The mocks
 * at the top are shared and set anew before each test; a test then changes single answers to play
 * a new stage, a failure or a verdict. What the harness remembers between calls is under test as
 * well, so the order of sync, view, beforeRequest and afterRound matters, and each test makes its
 * own harness.
 */
import type { HistoryView, ReplyView, RoundEnd, StageBegin } from '@lumivane/core/music';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  type AssistantMessage,
  type Message,
  type ToolResultMessage,
  textOf,
  userMessage,
} from '../../messages/index.ts';
import { createMusicHarness } from './harness.ts';
import type { HarnessEngine, HarnessProject, MusicHarnessOpts } from './ports.ts';

const status = { started: true, stage: 'composition' as const, complete: false };
/**
 * Of these sections just the stage's text reaches the prompt, trimmed: the guidelines stay out and
 * the blank plan leaves no gap. The two lists of tools differ too: tessik_get_ir_view is named
 * without a declaration, tessik_stage is declared without being named.
 */
const begin: StageBegin = {
  ok: true,
  system: {
    sections: [
      { name: 'guidelines', text: 'No!' },
      { name: 'stage', text: ' Compose. ' },
      { name: 'plan', text: ' ' },
    ],
  },
  first: { stageSummary: 'Outlined.' },
  tools: {
    names: ['tessik_edit', 'tessik_get_ir_view'],
    describeTool: 'tessik_describe',
    toolDecl: 'auto',
    declare: ['tessik_edit', 'tessik_stage'].map((name) => ({ name, description: 'Short.', parameters: {} })),
  },
};
const song = {
  handle: 'p1',
  stageStatus: vi.fn<HarnessProject['stageStatus']>(),
  stageBegin: vi.fn<HarnessProject['stageBegin']>(),
  compactL0: vi.fn<HarnessProject['compactL0']>(),
  roundEnd: vi.fn<HarnessProject['roundEnd']>(),
};
const engine = { historyView: vi.fn<HarnessEngine['historyView']>(), view: vi.fn<HarnessEngine['view']>() };
const log = vi.fn();
let turn = 'a';

// The reset also drops answers queued for a single call, so none is left over for the next test,
// and the defaults have to be set after it. By default a stage is active, and a round's end says
// continue without a note, which comes out as the action none.
beforeEach(() => {
  vi.resetAllMocks();
  turn = 'a';
  song.stageStatus.mockResolvedValue(status);
  song.stageBegin.mockResolvedValue(begin);
  song.compactL0.mockResolvedValue({ ok: true, text: 'State', chars: 5, fullChars: 50 });
  song.roundEnd.mockResolvedValue({ ok: true, decision: { decision: 'continue' } });
  engine.historyView.mockResolvedValue({ ok: true, view: { replace: {} } });
  engine.view.mockImplementation(async (_, result) => ({ ok: true, forModel: result }));
});

/**
 * The options come last, so a test can replace any default, even the client that reaches the
 * engine. The turn is read through a function: setting the variable starts a new turn in a harness
 * that already exists.
 */
const harnessWith = (options: Partial<MusicHarnessOpts> = {}) =>
  createMusicHarness({
    client: (run) => run(engine),
    project: async () => song,
    lang: () => 'en',
    turn: () => turn,
    slim: () => true,
    log,
    ...options,
  });

const system: Message = { role: 'system', content: 'Prompt', timestamp: 0 };
/**
 * With calls the reply stops for tool use, without them it simply stops. The cast covers for the
 * fields left out here.
 */
const reply = (text: string, ...calls: [id: string, name: string, args?: object][]) =>
  ({
    role: 'assistant',
    stopReason: calls.length > 0 ? 'toolUse' : 'stop',
    content: [
      { type: 'text', text },
      ...calls.map(([id, name, args = {}]) => ({ type: 'toolCall', id, name, arguments: args })),
    ],
  }) as unknown as AssistantMessage;
const result = (toolCallId: string, toolName: string, text = '{}'): ToolResultMessage => ({
  ...{ role: 'toolResult', toolCallId, toolName, isError: false, timestamp: 0 },
  content: [{ type: 'text', text }],
});
/**
 * The checks below count on these places: the user's words at index 1, the two tool results at 3
 * and 4.
 */
const talk = [
  system,
  userMessage('Go'),
  reply('', ['1', 'tessik_library'], ['2', 'read_file']),
  result('1', 'tessik_library', '[1]'),
  result('2', 'read_file'),
];

it('declares the tools of the stage, the same objects until the stage changes, and all again without stages', async () => {
  const { sync, declared } = harnessWith();
  const tools = ['tessik_edit', 'tessik_get_ir_view', 'tessik_export_aaf', 'tessik_stage', 'read_file'].map((name) => ({
    name,
    description: 'Long.',
    label: name,
  }));
  // Null means that no stage narrows the tools, as nothing has been synced yet.
  expect(declared(tools)).toBeNull();
  await sync();
  await sync();
  expect(song.stageBegin).toHaveBeenCalledOnce();
  // The second sync found the same stage and didn't begin it again. tessik_export_aaf, which the
  // stage doesn't name, is gone, while read_file and tessik_stage stay without being named. Just
  // tessik_edit, both named and declared, takes the short description.
  const kept = declared(tools)!;
  expect(kept.map(({ name, description }) => `${name} ${description}`)).toEqual([
    'tessik_edit Short.',
    'tessik_get_ir_view Long.',
    'tessik_stage Long.',
    'read_file Long.',
  ]);
  expect(kept[0]).toMatchObject({ label: 'tessik_edit' });
  // Identity counts here, not equal contents: while the stage lasts, a second call has to hand
  // back the very same objects.
  expect(declared(tools)!.every((tool, index) => tool === kept[index])).toBe(true);
  song.stageStatus.mockResolvedValue({ ...status, stage: 'mixing' });
  await sync();
  expect(song.stageBegin).toHaveBeenCalledTimes(2);
  song.stageStatus.mockResolvedValue({ ...status, complete: true });
  await sync();
  expect(declared(tools)).toBeNull();
});

it('sends a copy with the stage, the song’s state and short old results, and leaves the conversation alone', async () => {
  const { beforeRequest } = harnessWith();
  const replace: HistoryView['replace'] = {
    '2.0': { digest: 'old' },
    '2.1': { digest: 'old' },
    '9.0': { digest: 'none' },
  };
  engine.historyView.mockResolvedValue({ ok: true, view: { replace } });
  const before = structuredClone(talk);
  const { messages, changed } = (await beforeRequest(talk))!;
  expect(talk).toEqual(before);
  expect(textOf(messages[0]!)).toMatch(/^Prompt\n\nCompose\.\n\nOutlined\.\n\n.*L0/s);
  // False marks what isn't the original object: the system prompt, the shortened result at 3, and
  // the state added at 5, past the end of the talk. The digest goes out as JSON, hence the quotes
  // around old below.
  expect(messages.map((message, index) => message === talk[index])).toEqual([false, true, true, false, true, false]);
  expect([textOf(messages[3]!), textOf(messages[5]!)]).toEqual(['"old"', 'State']);
  // A shortened message leads back to its original, an added one to null.
  expect([changed.get(messages[3]!), changed.get(messages[5]!)]).toEqual([talk[3], null]);

  // With a reminder at the end, the state joins its text instead of following as a message of its
  // own.
  const reminder = userMessage('Mind!', [], { nudge: 'round' });
  const reminded = (await beforeRequest([...talk, reminder]))!.messages;
  expect(textOf(reminded.at(-1)!)).toBe('Mind!\nState');
  song.compactL0.mockClear();
  await beforeRequest(talk.slice(0, 2));
  expect(song.compactL0).not.toHaveBeenCalled();
});

it('gets the next request ready while the engine decides about the round, and anew when that no longer holds', async () => {
  // Fake time stands still until it is advanced, so a prepared answer can't grow old during the
  // awaits.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { sync, beforeRequest, afterRound, view } = harnessWith();
  const round = {
    message: reply('', ['1', 'tessik_edit']),
    toolResults: [result('1', 'tessik_edit')],
    messages: talk,
  };
  const say = (text: string) => song.compactL0.mockResolvedValue({ ok: true, text, chars: 5, fullChars: 50 });
  const lastText = async (...more: Message[]) => textOf((await beforeRequest([...talk, ...more]))!.messages.at(-1)!);
  await sync();
  await view('tessik_edit', {}, {});
  song.stageStatus.mockResolvedValue({ ...status, stage: 'mixing' });
  say('Mixed');
  await view('tessik_stage', {}, {});
  await afterRound(round);
  // The round is judged under the stage that is current at its end, not the one synced at the
  // start of the test.
  expect(song.roundEnd.mock.lastCall?.[0]).toBe('mixing');
  say('Later');
  // The state asked for during afterRound was Mixed, and the first request uses it. A prepared
  // answer is taken once, so the second request asks again and gets Later.
  expect([await lastText(), await lastText()]).toEqual(['Mixed', 'Later']);

  await afterRound(round);
  expect(await lastText(userMessage('Mind!', [], { nudge: 'round' }))).toBe('Mind!\nLater');
  // The end of a stage throws away what was prepared a moment before, so the next request asks
  // again and gets Done, not Later.
  song.roundEnd.mockResolvedValueOnce({ ok: true, decision: { decision: 'stage_done' } });
  await afterRound(round);
  say('Done');
  expect(await lastText()).toBe('Done');
  await afterRound(round);
  say('Last');
  // A prepared answer holds for less than 100 ms, so at exactly 100 it is too old: the request
  // gets Last instead of Done.
  vi.advanceTimersByTime(100);
  expect(await lastText()).toBe('Last');
});

it('goes on as if there were no stages when the engine fails, and gives a stopped request up', async () => {
  const { beforeRequest, afterRound, view, touched } = harnessWith({ client: () => Promise.reject(new Error('gone')) });
  expect(await beforeRequest(talk)).toBeNull();
  // The reply comes back as the tool gave it. Viewing also marks the turn as worked on, so
  // afterRound below goes as far as the sync instead of returning early.
  expect(await view('tessik_edit', {}, { ok: 1 })).toEqual({ ok: 1 });
  touched();
  expect(await afterRound({ message: reply('Done'), toolResults: [] })).toEqual({ action: 'none' });
  expect(log).toHaveBeenCalledWith('harness: sync failed: gone');
  // A stop isn't handled like a failing engine, which gives null: the signal's own reason is
  // thrown.
  await expect(beforeRequest(talk, AbortSignal.abort(new Error('stop')))).rejects.toThrow('stop');
});

it('asks for a tool’s description again once a compaction has taken it away', async () => {
  const { beforeRequest, view } = harnessWith();
  await beforeRequest(talk);
  await view('tessik_describe', {}, {}, 'd1');
  await beforeRequest([...talk, result('d1', 'tessik_describe')]);
  await view('tessik_edit', { a: 1 }, {}, 'e1');
  // Leaving out the result d1 plays the compaction: the description is no longer in the
  // conversation.
  await beforeRequest(talk);
  await view('tessik_edit', { a: 1 }, {}, 'e2');
  await view('tessik_edit', { a: 1 }, {}, 'e3');
  // One entry for each view, tessik_describe first. At e1 the description was still there; e2 asks
  // for it anew, and e3 needn't.
  expect(engine.view.mock.calls.map(([, , { args }]) => args.refresh)).toEqual([undefined, undefined, true, undefined]);
});

it('decides after a round only where the song was worked on, and never nags', async () => {
  const { afterRound, touched } = harnessWith();
  const chat = { message: reply('Hi'), toolResults: [] };
  const work = {
    message: reply('', ['1', 'tessik_stage', { action: 'status' }]),
    toolResults: [result('1', 'tessik_stage')],
  };
  const answer = (
    decision: 'continue' | 'stop' | 'stage_done' | 'nudge',
    kind?: 'nudge' | 'continue' | 'host_note',
  ): RoundEnd => ({
    ok: true,
    decision: { decision, reason: 'why' },
    ...(kind && { note: { kind, text: 'Note' } }),
  });
  // Nothing has touched the song in this turn yet, so the engine isn't even asked.
  expect(await afterRound(chat)).toEqual({ action: 'none' });
  expect(song.roundEnd).not.toHaveBeenCalled();

  touched();
  // The rows share one turn and build on each other. Two nudges after plain replies use up the
  // limit, so the third gives none; the host note of the first row doesn't count, as that reply
  // had calls. The first stop still lets the model tell the user, the second ends. A finished
  // stage goes on where tool results wait for an answer, and ends after a plain reply without a
  // note.
  const table: [object, RoundEnd, object][] = [
    [work, answer('continue', 'host_note'), { action: 'continue', nudge: 'Note' }],
    [chat, answer('continue', 'continue'), { action: 'none' }],
    [chat, answer('nudge', 'nudge'), { action: 'continue', nudge: 'Note' }],
    [chat, answer('nudge', 'nudge'), { action: 'continue', nudge: 'Note' }],
    [chat, answer('nudge', 'nudge'), { action: 'none' }],
    [work, answer('stop'), { action: 'continue', stop: 'why', nudge: expect.stringContaining('why') }],
    [chat, answer('stop'), { action: 'end', stop: 'why' }],
    [work, answer('stage_done'), { action: 'continue', stageDone: true }],
    [chat, answer('stage_done'), { action: 'end', stageDone: true }],
    [chat, { ok: false }, { action: 'none' }],
  ];
  for (const [round, end, outcome] of table) {
    song.roundEnd.mockResolvedValueOnce(end);
    expect(await afterRound(round as typeof chat)).toEqual(outcome);
  }
  const [[stage, , calls, extra], [, , , later]] = song.roundEnd.mock.calls as [
    Parameters<HarnessProject['roundEnd']>,
    Parameters<HarnessProject['roundEnd']>,
  ];
  // The action is lifted out of the arguments, ok is the reverse of isError, and reset is true
  // just for the first round of the turn that reaches the engine.
  expect([stage, calls, extra.reset, later.reset]).toEqual([
    'composition',
    [{ id: '1', name: 'tessik_stage', action: 'status', args: { action: 'status' }, ok: true }],
    true,
    false,
  ]);
  // A new turn clears the mark that the song was worked on, so the count of engine calls stays at
  // the ten rows of the table.
  turn = 'b';
  expect(await afterRound(chat)).toEqual({ action: 'none' });
  expect(song.roundEnd).toHaveBeenCalledTimes(table.length);
});

it('lets a check’s clips be heard with one request, by models that can', async () => {
  const clips = vi.fn(async () => ({
    ...{
      blocks: [{ type: 'image' as const, data: 'UklG', mimeType: 'audio/wav' }],
      names: ['mid'],
      seconds: 3,
      bytes: 4,
    },
  }));
  const audio = vi.fn(() => true);
  const { beforeRequest, view, afterRound, takeAudio } = harnessWith({ clips, audio });
  engine.view.mockResolvedValue({
    ok: true,
    forModel: {},
    attach: [{ path: 'listen/mid.wav', kind: 'mid', seconds: 3 }],
  } satisfies ReplyView);
  await view('tessik_bounce_and_probe', {}, {}, '1');
  await afterRound({
    message: reply('', ['1', 'tessik_bounce_and_probe']),
    toolResults: [result('1', 'tessik_bounce_and_probe')],
  });
  // The sound joins the user's message, behind a text that names the clip.
  const heard = (await beforeRequest(talk))!.messages[1]!;
  expect(heard.content).toMatchObject([
    { text: 'Go' },
    { text: expect.stringContaining('mid') },
    { mimeType: 'audio/wav' },
  ]);
  // Taking the seconds resets them: 3 for the clip just sent, then 0.
  expect([takeAudio().secs, takeAudio().secs]).toEqual([3, 0]);
  // For a model that can't hear, the message stays the original object.
  audio.mockReturnValueOnce(false);
  expect((await beforeRequest(talk))!.messages[1]).toBe(talk[1]);
  // Another round has ended since, so the clip isn't sent again, though the model could hear it.
  await afterRound({ message: reply('Nice'), toolResults: [] });
  expect((await beforeRequest(talk))!.messages[1]).toBe(talk[1]);
});
