/*
 * Checks the full-auto loop and the translation between the driver's messages and the model's,
 * with no real engine or model. A test scripts the driver's steps as a queue; `runAuto` takes them
 * from a fake engine, asks a fake `generate` for each model step and feeds the answer back. A run
 * is then judged by the order of engine calls, the progress reports, the events and the closing
 * text. Running uses up the scripted steps, so a world serves one run.
 */
import type { AgentEvent, AutoRun } from '@lumivane/core/channels';
import { setLang } from '@lumivane/core/i18n';
import type { AutoModelRequest, AutoStep, StageStatus } from '@lumivane/core/music';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { AssistantMessage } from '../messages/index.ts';
import { type AutoDeps, type AutoModelReply, neutralToPi, piToReply, runAuto } from './index.ts';

// The closing texts matched below are Chinese. `deps.lang` is 'en' in these worlds, but it only
// goes into the config for `open`, so this global setting decides the language of the summary.
beforeAll(() => setLang('zh'));
afterAll(() => setLang('zh'));

type Status = Pick<StageStatus, 'started' | 'stage' | 'complete' | 'policy'>;

/**
 * The stage also forms the round, so 'mixing' gives 'mixing-1'. `runAuto` learns the stage from
 * the request, as these scripts hold no `stage_begin` event.
 */
const ask = (stage: string, fields: Partial<AutoModelRequest> = {}): AutoStep => ({
  ok: true,
  do: 'model',
  request: { purpose: `stage:${stage}`, system: '', messages: [], tools: null, stage, round: `${stage}-1` } as never,
  effects: [],
  ...fields,
});
/**
 * Counts as 120 tokens read, because cached ones are added to the input (100 + 20 + 0), and 10
 * written.
 */
const tokens = { input: 100, output: 10, cacheRead: 20, cacheWrite: 0, cost: 0 };
const reply = (text = 'Good'): AutoModelReply => ({ text, toolCalls: [], tokens });

/** A driver that gives these steps, one for each question to it. */
function world(steps: AutoStep[], status: Partial<Status> | null = {}, deps: Partial<AutoDeps> = {}) {
  // Null is kept as null and stands for an engine without full auto. Otherwise the song is
  // unstarted and stalls aren't consented to, unless `status` says so. Tests change this object
  // while a run is under way.
  const now: Status | null = status && {
    ...{ started: false, stage: null, complete: false, policy: { unattendedStall: false } },
    ...status,
  };
  const calls: string[] = [];
  const reports: AutoRun[] = [];
  const events: AgentEvent[] = [];
  // `next` and `feed` draw from this one queue, so steps come in the order written, whichever is
  // called. An empty queue answers 'done', so a script needs no closing step.
  const next = async () => steps.shift() ?? { ok: true, do: 'done' as const, effects: [] };
  const called =
    <A extends unknown[], R>(name: string, answer: (...args: A) => Promise<R>) =>
    (...args: A) => {
      // Noted before the answer is awaited, so a call that hangs or fails still shows up in the
      // order.
      calls.push(name);
      return answer(...args);
    };
  const open = vi.fn(
    async (_config: object) => ({ ok: true, runId: 'r' }) as Awaited<ReturnType<AutoDeps['engine']['open']>>,
  );
  const stop = new AbortController();
  const all: AutoDeps = {
    engine: {
      // Status reads aren't noted in `calls`, so an empty list means that no run was opened,
      // driven or closed. The copy keeps a later change to `now` from showing before the next
      // read.
      status: async () => now && { ...now },
      open: called('open', open),
      next: called('next', next),
      feed: called('feed', next),
      close: called('close', async () => {}),
    },
    generate: vi.fn(async () => reply()),
    forbidden: () => undefined,
    lang: 'en',
    progress: (run) => reports.push(run),
    event: (event) => events.push(event),
    ...deps,
  };
  const run = (options?: { resumeOnly: boolean }) => runAuto(all, 'A sad song', stop.signal, { id: 2, ...options });
  // `deps` is spread last, so an override replaces the mock. `generate` has mock methods only
  // where the test didn't pass a plain function of its own.
  return { run, stop, now, calls, reports, events, open, generate: vi.mocked(all.generate) };
}

it('leads a song through its stages, and says what it costs and where it stands', async () => {
  const call = (tool: string, ok: boolean) => ({ type: 'call' as const, tool, args: {}, reply: { ok } });
  const effects = [call('tessik_set_blueprint', true), call('tessik_stage', false)];
  const files = [{ path: '/songs/Rain/exports/Rain.wav' }];
  const master = { type: 'call' as const, tool: 'tessik_export_master', args: {}, reply: { files } };
  const { run, now, calls, reports, events, open } = world(
    [
      ask('blueprint'),
      { ...ask('composition'), effects: [...effects, { type: 'record', name: 'forced' }] },
      { ok: true, do: 'done', effects: [master] },
    ],
    {},
    { folder: '/songs/Rain' },
  );
  // May be set before the run, since `runAuto` reads `complete` only after closing it. It doesn't
  // cut the script short.
  now!.complete = true;
  const { run: last, text, forced } = await run();
  expect(open.mock.lastCall).toEqual([
    {
      mode: 'unattended',
      utterance: 'A sad song',
      storeBrief: true,
      lang: 'en',
      uiLang: 'en',
      historyCompress: true,
      stageSummary: true,
    },
  ]);
  expect(calls).toEqual(['open', 'next', 'feed', 'feed', 'close']);
  // Two requests of 120 tokens read give 240. The last stage asked for is composition, number 2;
  // the 8 comes from `complete`, which lifts the number to the count of stages.
  expect(last).toMatchObject({ state: 'done', complete: true, requests: 2, inTok: 240, outTok: 20, stageNo: 8 });
  // The first report comes before the status is known, then two for each request, before and after
  // the answer, and one after the run is closed.
  expect(reports.map(({ stageNo }) => stageNo)).toEqual([0, 1, 1, 2, 2, 8]);
  expect([forced, text]).toEqual([
    1,
    expect.stringMatching(/整首已经走完所有阶段，用了 2 次.*`exports\/Rain\.wav`。$/),
  ]);
  // Only `ok: false` makes a call an error. The export's reply has no `ok` at all and still counts
  // as a success.
  const ends = events.flatMap((event) => (event.type === 'tool_end' ? event.isError : []));
  expect(ends).toEqual([false, true, false]);
});

it('goes on where the song stands, and waits for the consent that only the user gives', async () => {
  const { run, now, open, reports } = world(
    [ask('composition')],
    { started: true, stage: 'composition' },
    { grantPollMs: 1 },
  );
  const running = run({ resumeOnly: true });
  // The run is now polling for consent, every millisecond here. `open` must wait for that, or the
  // engine would start without knowing that stalls may be passed.
  await vi.waitFor(() => expect(reports.at(-1)).toMatchObject({ stage: 'composition', stageNo: 2, resumed: true }));
  expect(open).not.toHaveBeenCalled();
  // Replaces the policy instead of changing it in place, so the next poll picks it up and the run
  // opens.
  now!.policy = { unattendedStall: true };
  expect((await running).run).toMatchObject({ state: 'done', resumed: true, requests: 1 });
  const config = open.mock.lastCall![0];
  expect(config).toMatchObject({ resume: true });
  expect(Object.keys(config)).not.toEqual(expect.arrayContaining(['utterance']));
  expect(config).not.toHaveProperty('grant');
});

it('opens nothing where it may not, or has nothing to go on with', async () => {
  const cases: [ReturnType<typeof world>, { resumeOnly: boolean } | undefined, string][] = [
    [world([], null), undefined, '不支持全自动'],
    [world([]), { resumeOnly: true }, '还没有开始编排'],
    [world([], {}, { forbidden: () => 'A rule forbids it' }), undefined, 'A rule forbids it'],
  ];
  for (const [{ run, calls, generate }, options, why] of cases) {
    const { run: last, text } = await run(options);
    expect([last.state, text]).toEqual(['blocked', expect.stringContaining(why)]);
    expect([calls, generate.mock.calls]).toEqual([[], []]);
  }
  // Here the engine itself refuses to open. `policy_required` makes that 'blocked' and not
  // 'error', and the code in brackets is cut from the text.
  const refused = world([]);
  refused.open.mockResolvedValueOnce({ ok: false, error: '[flow.policy_required] Ask the user' });
  expect(await refused.run()).toMatchObject({ run: { state: 'blocked' }, text: 'Ask the user' });
});

it('ends as it should, and always closes the run', async () => {
  const policy = { ok: false, error: '[flow.policy_required] It stalls', effects: [] };
  // The same refusal is 'blocked' with `policy_required` and 'error' without it. With
  // `maxRequests` 2, the third step finds two requests already made and halts before the model is
  // asked. The 429 text can name the stage because it is set before `generate` is called.
  const ends: [string, AutoStep[], Partial<AutoDeps>, RegExp][] = [
    ['blocked', [policy], {}, /^It stalls$/],
    ['error', [{ ...policy, error: 'Broken' }], {}, /Broken/],
    ['error', [ask('mixing')], { generate: () => Promise.reject(new Error('429 slow down')) }, /混音.*429/],
    ['halted', [ask('mixing'), ask('mixing'), ask('mixing')], { maxRequests: 2 }, /2 次/],
    ['done', [{ ok: true, do: 'done', stopReason: 'stop:round_limit', effects: [] }], {}, /round_limit/],
  ];
  for (const [state, steps, deps, why] of ends) {
    const { run, calls } = world(steps, {}, deps);
    const { run: last, text } = await run();
    expect([last.state, text, calls.at(-1)]).toEqual([state, expect.stringMatching(why), 'close']);
  }
});

it('carries nothing out after a stop, a takeover or a new rule, also while the engine is busy', async () => {
  for (const [reason, state] of [
    ['stop', 'stopped'],
    ['take', 'taken'],
  ]) {
    // The stop falls while the model answers. The answer still arrives, but there must be no
    // 'feed', since that is what carries out its calls.
    const { run, stop, calls, generate } = world([ask('lyric')]);
    generate.mockImplementationOnce(async () => {
      stop.abort(reason);
      return reply();
    });
    expect((await run()).run.state).toBe(state);
    expect(calls).toEqual(['open', 'next', 'close']);
  }
  // Allows the run as such, which is checked with an empty list, and refuses once the model wants
  // to call something.
  const ruled = world([ask('lyric')], {}, { forbidden: (calls) => (calls.length > 0 ? 'No!' : undefined) });
  ruled.generate.mockResolvedValueOnce({ ...reply(), toolCalls: [{ id: '1', name: 'tessik_edit', args: {} }] });
  expect((await ruled.run()).run).toMatchObject({ state: 'blocked', reason: 'No!' });
  expect(ruled.calls).toEqual(['open', 'next', 'close']);

  let rule: string | undefined;
  const busy = world([ask('mixing')], {}, { forbidden: () => rule, rulesMs: 1 });
  // This answer never comes, so only the timer that reads the rules each millisecond can end the
  // run.
  busy.generate.mockImplementationOnce(async () => {
    rule = 'Plan';
    return new Promise(() => {});
  });
  expect(await busy.run()).toMatchObject({ run: { state: 'blocked' }, text: 'Plan' });

  const slow = world([]);
  const opened = Promise.withResolvers<{ ok: boolean; runId: string }>();
  slow.open.mockReturnValueOnce(opened.promise);
  const running = slow.run();
  await vi.waitFor(() => expect(slow.calls).toEqual(['open']));
  slow.stop.abort('stop');
  // The engine opens the run only after the stop. It must still be closed with the late id, or it
  // would stay open with nobody driving it.
  opened.resolve({ ok: true, runId: 'late' });
  expect((await running).run.state).toBe('stopped');
  expect(slow.calls).toEqual(['open', 'close']);
});

it('speaks to the model in its own form, and hands its content back untouched', () => {
  const native = [{ type: 'thinking', thinking: 'hm', thinkingSignature: 's' }];
  const call = { id: 'a', name: 'tessik_edit', args: { x: 1 } };
  const results = [
    { id: 'a', name: 'tessik_edit', result: { ok: true } },
    { id: 'b', name: 'tessik_edit', result: { ok: false } },
  ];
  const audio = {
    label: { type: 'text' as const, text: 'Clips' },
    blocks: [{ type: 'image' as const, data: 'QQ==', mimeType: 'audio/wav' as const }],
  };
  const model = { api: 'openai-completions', provider: 'p', id: 'm' };
  const messages: AutoModelRequest['messages'] = [
    { role: 'user', text: 'Begin' },
    { role: 'model', text: 'Yes', tool_calls: [call] },
    { role: 'tool', results },
    { role: 'model', native },
    { role: 'user', text: 'Listen' },
  ];
  // Five messages become six, as the tool message splits into one for each result. The clips join
  // 'Listen', the last user message, and not 'Begin'.
  const context = neutralToPi({ system: 's', messages, tools: null }, model, audio, 5);
  expect(context).not.toHaveProperty('tools');
  expect(context.messages).toMatchObject([
    { role: 'user', content: 'Begin' },
    { role: 'assistant', stopReason: 'toolUse', content: [{ text: 'Yes' }, { type: 'toolCall', arguments: { x: 1 } }] },
    { role: 'toolResult', toolCallId: 'a', isError: false, content: [{ text: '{"ok":true}' }] },
    { role: 'toolResult', toolCallId: 'b', isError: true },
    { role: 'assistant', stopReason: 'stop' },
    { role: 'user', content: [{ text: 'Listen' }, { text: 'Clips' }, { mimeType: 'audio/wav' }] },
  ]);
  // `toBe` asks for the very same array: a copy or a rebuilt one could lose fields such as the
  // signature.
  expect((context.messages[4] as AssistantMessage).content).toBe(native);

  const content = [
    { type: 'text', text: '好' },
    { type: 'toolCall', id: '1', name: 'tessik_stage', arguments: { action: 'advance' } },
  ];
  const usage = { input: 100, cacheRead: 50, cacheWrite: 0, output: 20 };
  const answer = { role: 'assistant', content, usage, stopReason: 'toolUse' } as unknown as AssistantMessage;
  // Read tokens are 100 + 50 from the cache = 150, and with 20 written the total is 170.
  expect(piToReply(answer, { ...tokens, cost: 0.01, calls: 1 })).toMatchObject({
    text: '好',
    toolCalls: [{ name: 'tessik_stage', args: { action: 'advance' } }],
    usage: { input_tokens: 150, output_tokens: 20, total_tokens: 170 },
    tokens: { cost: 0.01 },
  });
  expect(piToReply(answer, null).native).toBe(content);
  expect(() => piToReply({ ...answer, stopReason: 'error', errorMessage: 'boom' }, null)).toThrow('boom');
});
