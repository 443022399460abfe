/*
 * Checks how a turn behaves when replies misfire, break off, stall or get interrupted. The smaller
 * tests call the turn rules, the request comparison and the history filter directly with hand-made
 * messages. The guard tests run on fake timers, so they start a request, run the timers down and
 * only then await the reply, which could not settle before. The rest drive a whole loop through a
 * scripted `stream` and judge it by the requests that arrive there and the events that come out.
 */
import type { Agent, StreamFn } from '@earendil-works/pi-agent-core';
import { createAssistantMessageEventStream, getCurrentTools } from '@earendil-works/pi-ai';
import { describe, expect, it, vi } from 'vitest';
import { type AssistantMessage, type Message, textOf, toolCallsOf, userMessage } from '../messages/index.ts';
import {
  createLoop,
  createStreamGuard,
  createTurnRules,
  type LoopOptions,
  type LoopSetup,
  llmMessages,
} from './index.ts';
import { prefixDelta, requestParts } from './request-parts.ts';
import { leakedToolCall } from './turn-rules.ts';

/**
 * The cast hides that usage, provider and model are missing, so a test that depends on one of them
 * has to add it.
 */
const reply = (content: object[], stopReason = 'stop') =>
  ({ role: 'assistant', content, stopReason, timestamp: 1 }) as AssistantMessage;
const text = (words: string) => [{ type: 'text', text: words }];
/**
 * Ids are positions within one reply ('0', '1', …), so they are distinct there but come again in
 * the next reply.
 */
const calls = (...names: string[]) => names.map((name, id) => ({ type: 'toolCall', id: `${id}`, name, arguments: {} }));

describe('turn rules', () => {
  function watch(pending = false) {
    const nudges: unknown[] = [];
    const agent = { steer: (message: Message) => nudges.push(message.lumivane?.nudge) } as unknown as Agent;
    const rules = createTurnRules({ agent: () => agent, pending: () => pending, tools: () => ['bash'] });
    // No tool results are passed, so it is the calls inside a reply that make `finishTurn` forget
    // its earlier reminders. The returned array keeps growing over further calls of the same
    // `watch()`.
    function after(...replies: AssistantMessage[]) {
      for (const message of replies) rules.finishTurn({ message, toolResults: [] });
      return nudges;
    }
    return { rules, after };
  }

  it('remind once of each kind until a tool is used, and never before an interjection', () => {
    const [empty, cut, leak] = [reply([]), reply(text('a'), 'length'), reply(text('<tool_call>{"name": "bash"}'))];
    // The second `empty` and the second `leak` are dropped because their kind is already in
    // `reminded`. The bash call clears that set, so the last `empty` counts again: seven replies
    // give four nudges.
    const nudges = watch().after(empty, empty, cut, leak, leak, reply(calls('bash')), empty);
    expect(nudges).toEqual(['empty', 'length', 'leak', 'empty']);
    expect(watch(true).after(cut)).toEqual([]);
  });

  it('let only the first phone action of a reply run', async () => {
    const assistantMessage = reply(calls('read_file', 'phone_act', 'phone_look', 'bash'));
    // Fresh rules for each call are enough, since `beforeToolCall` decides from the reply alone.
    // `phone_act` is the first phone call and runs; `phone_look` is blocked; the other two are not
    // phone calls and pass.
    const checks = toolCallsOf(assistantMessage).map((toolCall) =>
      watch().rules.beforeToolCall({ assistantMessage, toolCall }),
    );
    expect((await Promise.all(checks)).map((check) => check?.block ?? false)).toEqual([false, false, true, false]);
  });

  // In the third case the name does not follow `<tool_call>` directly, and it is the second
  // opening, the `<` before `function=`, that leads to it. In the fourth, `read_file` is followed
  // by a word character, so it is no match. In the last, the code span is blanked out before the
  // search.
  it.each([
    ['<|tool_calls_section_begin|><|tool_call_begin|>functions.read_file:0', 'read_file'],
    ['<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>bash', 'bash'],
    ['<tool_call>\n<function=bash>', 'bash'],
    ['<tool_call>functions.read_filex', undefined],
    ['It looks like `<tool_call>{"name": "bash"}`.', undefined],
  ])('find the call written out in %j', (words, tool) => {
    expect(leakedToolCall(words, ['read_file', 'bash'])).toBe(tool);
  });
});

describe('the comparison of two requests', () => {
  const use = { role: 'assistant', content: [{ type: 'tool_use', id: 'a', name: 'bash' }] };
  const answer = (content: string, rest = {}) => ({
    role: 'user',
    content: [{ type: 'tool_result', tool_use_id: 'a', content, ...rest }],
  });
  // The tool result carries a `cache_control` that the changed requests below lack. That the
  // appended message is still reported as `append` shows that this marker does not count as a
  // change.
  const before = { system: 's', tools: [{ name: 'bash' }], messages: [use, answer('long', { cache_control: {} })] };

  it.each([
    [{}, { f: 'same', add: 0, tail: 0 }],
    [{ messages: [use, answer('long'), { role: 'user' }] }, { f: 'append', add: 4, tail: 4 }],
    [{ messages: [use] }, { f: 'removed', r: 'user', tn: 'bash' }],
    [{ messages: [use, answer('short')] }, { f: 'messages[1]', i: 4, tn: 'bash', add: 0 }],
    [{ system: 't' }, { f: 'system', i: 1 }],
    [{ tools: [{ name: 'grep' }] }, { f: 'tools[0]' }],
    [{ thinking: {} }, { f: 'cfg' }],
  ])('finds the change %j', (change, delta) => {
    // Each change replaces whole top-level fields of `before`, so `{}` compares a request with
    // itself. Only the fields named in `delta` are checked; others may be present.
    expect(prefixDelta(requestParts(before), requestParts({ ...before, ...change }))).toMatchObject(delta);
  });
});

it('sends no reply that is only a thought, of a stopped one only its words, and no empty text beside a picture', () => {
  const thought = { type: 'thinking', thinking: 'hm', thinkingSignature: 's' };
  const calling = reply([thought, ...calls('bash')], 'toolUse');
  const stopped = reply([thought, ...text('Half'), ...calls('bash')], 'aborted');
  // Five replies shrink to two. A bare thought, a thought with a blank text and an empty stopped
  // reply vanish. The reply with a real call keeps its thought, and the stopped one keeps 'Half'
  // and comes out with the stop reason 'stop'.
  const history = [reply([thought]), reply([thought, ...text(' ')], 'length'), calling, stopped, reply([], 'aborted')];
  expect(llmMessages(history)).toEqual([calling, reply(text('Half'))]);
  const result = { role: 'toolResult', content: [...text(''), { type: 'image' }] } as Message;
  expect(llmMessages([result])).toEqual([{ ...result, content: [{ type: 'image' }] }]);
});

it('shares one budget for re-sends among the requests of a run', async () => {
  vi.useFakeTimers();
  const stream = vi.fn(() => Promise.reject(new Error('fetch failed')));
  // With a first wait of 100 s, the 300 s budget is used up by the waits alone, since the stream
  // fails at once.
  const guard = createStreamGuard(stream, { log() {}, idle: { backoffMs: 100_000 } });
  async function sends() {
    stream.mockClear();
    const result = (await guard.streamFn({} as never, {} as never)).result();
    await vi.runAllTimersAsync();
    expect((await result).stopReason).toBe('error');
    return stream.mock.calls.length;
  }
  // The first request waits 100 s and is sent again; the next wait of 200 s would reach 300 s,
  // which is not below the budget. The second starts at 100 s spent and gets one re-send too. The
  // third starts at 200 s, where even 100 s more is too much. The awaits in the array run one
  // after the other, which this count needs.
  expect([await sends(), await sends(), await sends()]).toEqual([2, 2, 1]);
  guard.newRun();
  expect(await sends()).toBe(2);
  vi.useRealTimers();
});

it('waits ever longer between re-sends, also where the provider names a moment that has passed', async () => {
  vi.useFakeTimers();
  const began = Date.now();
  const headers = { 'retry-after': new Date(began - 60_000).toUTCString() };
  const stream: StreamFn = async (_model, _context, options) => {
    // The guard learns the status and the `retry-after` header only through the `fetch` that it
    // hands down, so the stream has to call it.
    await options?.fetch?.('http://provider.test');
    const events = createAssistantMessageEventStream();
    events.push({ type: 'error', reason: 'error', error: { ...reply([], 'error'), errorMessage: '429' } });
    return events;
  };
  const fetch = async () => new Response('', { status: 429, headers });
  const guard = createStreamGuard(stream, { log() {} });
  const result = (await guard.streamFn({} as never, {} as never, { fetch })).result();
  await vi.runAllTimersAsync();
  await result;
  // A moment in the past adds nothing, so the doubling backoff decides: 0.5 + 1 + 2 + 4 + 8 + 16 =
  // 31.5 s over six re-sends.
  expect(Date.now() - began).toBeGreaterThan(30_000);
  vi.useRealTimers();
});

it('waits longer for a reply that a proxy holds back until it is whole', async () => {
  vi.useFakeTimers();
  const stream = vi.fn<StreamFn>(async (_model, _context, options) => {
    const events = createAssistantMessageEventStream();
    const whole = { type: 'done' as const, reason: 'stop' as const, message: reply(text('Whole')) };
    // The reply takes 200 s and sends nothing before. The first attempt ends at the limit of 120
    // s; as it was silent, the next may take 240 s, which is enough.
    const timer = setTimeout(() => events.push(whole), 200_000);
    // The guard aborts the connection of an attempt it gives up, and the held reply goes with it.
    options?.signal?.addEventListener('abort', () => clearTimeout(timer));
    return events;
  });
  const result = (await createStreamGuard(stream, { log() {} }).streamFn({} as never, {} as never)).result();
  await vi.runAllTimersAsync();
  expect([textOf(await result), stream.mock.calls.length]).toEqual(['Whole', 2]);
  vi.useRealTimers();
});

it('sends again what broke off in the middle of an event or went wrong by chance, but nothing that was refused', async () => {
  vi.useFakeTimers();
  // Shared with the stream and the `fetch` below, which read it when they are called; the loop
  // further down assigns it directly.
  let errorMessage = '';
  const stream = vi.fn<StreamFn>(async (_model, _context, options) => {
    await options?.fetch?.('http://provider.test');
    const events = createAssistantMessageEventStream();
    events.push({ type: 'error', reason: 'error', error: { ...reply([], 'error'), errorMessage } });
    return events;
  });
  // A message that starts with a number sets the status. For the others `parseInt` gives NaN and
  // the status is 200, so the guard takes the request as accepted before it failed.
  const fetch = async () => new Response('', { status: Number.parseInt(errorMessage, 10) || 200 });
  // The counts include the first send: 7 means all six re-sends, 3 the two allowed for a slip of
  // the model or an unknown failure, 1 none. With a wait of 80.5 s, three fit into the budget
  // (241.5 s) and a fourth would make 322 s, hence 4. A named wait does not help where the quota
  // is 0.
  const sends: Record<string, number> = {
    'Error reading response: malformed server-sent event JSON.': 7,
    'Could not parse Anthropic SSE event content_block_delta: Unexpected end of JSON input': 7,
    'Incomplete JSON segment at the end': 7,
    'Provider stopped with: MALFORMED_FUNCTION_CALL': 3,
    'Provider disconnected unexpectedly': 3,
    '400 No such parameter': 1,
    '429 Request too large for this model: limit 30000, requested 42000': 1,
    'Provider stopped with: SAFETY': 1,
    '429 You exceeded your current quota, please check your billing details. Please retry in 1m20.5s.': 4,
    '429 insufficient balance': 1,
    '429 You exceeded your current quota. limit: 0, model: a. Please retry in 25s.': 1,
    '429 Rate limit exceeded: free-models-per-day': 1,
    '429 Rate limit reached on tokens per minute (TPM): Limit 8000, Used 7000, Requested 1800. Please try again in 6s.': 7,
  };
  for (errorMessage of Object.keys(sends)) {
    stream.mockClear();
    // A new guard for each message, as the budget spent on one would otherwise shorten the next.
    const result = (
      await createStreamGuard(stream, { log() {} }).streamFn({} as never, {} as never, { fetch })
    ).result();
    await vi.runAllTimersAsync();
    await result;
    // The message stands on both sides so that a failure shows which case it was.
    expect([errorMessage, stream.mock.calls.length]).toEqual([errorMessage, sends[errorMessage]]);
  }
  vi.useRealTimers();
});

it('keeps the words, but not the tool calls, of a reply that an interjection cuts', async () => {
  const requests: string[][] = [];
  const stream: StreamFn = (_, { messages }) => {
    // Text and number of tool calls in one string: 'Half0' says that the words stayed and the call
    // went.
    requests.push(messages.map((message) => textOf(message) + toolCallsOf(message).length));
    const events = createAssistantMessageEventStream();
    const partial = reply([...text('Half'), ...calls('bash')]);
    // This stream is never finished, so the first request can end only through the cut.
    if (requests.length === 1) events.push({ type: 'text_delta', contentIndex: 0, delta: 'Half', partial });
    else events.push({ type: 'done', reason: 'stop', message: reply(text('Whole')) });
    return events;
  };
  const loop = createLoop({ model: {}, systemPrompt: '', tools: [] } as unknown as LoopSetup, {
    sid: 's',
    stream,
    // The last argument asks for the cut; without it the interjection would wait for a reply that
    // never completes.
    emit: (event) => event.type === 'delta' && loop.steer('s1', userMessage('second'), 'steer', true),
    errorEvent: (message) => ({ type: 'error', message }),
    isSubscription: () => false,
    log() {},
  });
  await loop.run(userMessage('first'));
  expect(requests).toEqual([['first0'], ['first0', 'Half0', 'second0']]);
});

it('never carries out a call that the length limit has cut', async () => {
  const execute = vi.fn();
  let requests = 0;
  const stream: StreamFn = () => {
    const events = createAssistantMessageEventStream();
    const message = requests++ > 0 ? reply(text('Sorry')) : reply(calls('write_file'), 'length');
    events.push({ type: 'done', reason: 'stop', message });
    return events;
  };
  const tools = [{ name: 'write_file', label: '', description: '', parameters: { type: 'object' }, execute }];
  const loop = createLoop({ model: {}, systemPrompt: '', tools } as unknown as LoopSetup, {
    ...{ sid: 's', stream, emit() {}, log() {}, isSubscription: () => false },
    errorEvent: (message) => ({ type: 'error', message }),
  });
  await loop.run(userMessage('Write'));
  // The second request shows that one cut call does not end the turn: the model gets another try.
  expect([execute.mock.calls.length, requests]).toEqual([0, 2]);
});

it('ends a turn in which the model can get no call whole, after it was told to split it', async () => {
  const asked: string[] = [];
  const stream: StreamFn = (_model, { messages }) => {
    // Only the last message of each request is kept, which is what the model has just been told.
    asked.push(textOf(messages.at(-1)!));
    const events = createAssistantMessageEventStream();
    events.push({ type: 'done', reason: 'stop', message: reply(calls('write_file'), 'length') });
    return events;
  };
  const told: unknown[] = [];
  const loop = createLoop({ model: {}, systemPrompt: '', tools: [] } as unknown as LoopSetup, {
    ...{ sid: 's', stream, log() {}, isSubscription: () => false },
    emit: (event) => event.type === 'error' && told.push(event.message),
    errorEvent: (message) => ({ type: 'error', message }),
  });
  await loop.run(userMessage('Write'));
  // After the first cut there is only the notice that the call did not run. The second adds the
  // advice to split it, and the third ends the turn, so no fourth request is made and one error is
  // shown.
  expect(asked).toEqual(['Write', expect.stringContaining('not executed'), expect.stringContaining('分成几次')]);
  expect(told).toEqual([expect.stringContaining('长度上限')]);
});

it('keeps back what a provider’s filter has refused, which would refuse each later request, but not from another', () => {
  const refused = (model: string, errorMessage: string) => ({
    ...reply([], 'error'),
    provider: 'p',
    model,
    errorMessage,
  });
  // The refusal comes right after the message it concerns. Without it, as in the slice below,
  // 'bad' is sent as it is.
  const history = [userMessage('bad'), refused('deepseek', '400: Content Exists Risk'), userMessage('good')];
  const shown = (messages: Message[], id: string) =>
    llmMessages(messages, { provider: 'p', id }).map((one) => textOf(one));
  expect(shown(history, 'deepseek')).toEqual([expect.stringContaining('拒绝了'), 'good']);
  expect(shown(history, 'qwen')).toEqual(['bad', 'good']);
  expect(shown(history.slice(0, 1), 'deepseek')).toEqual(['bad']);
  // Here the output was blocked, not the question, so 'bad' stays in the history even for the same
  // model.
  history[1] = refused('deepseek', '400: Output blocked by content filtering policy');
  expect(shown(history, 'deepseek')).toEqual(['bad', 'good']);
});

it.each([false, true])(
  'counts once what a reply has cost that broke off, also when an interjection comes: %s',
  async (steers) => {
    const costing = (message: AssistantMessage, input: number) =>
      ({ ...message, usage: { input } }) as AssistantMessage;
    let requests = 0;
    const stream: StreamFn = () => {
      const events = createAssistantMessageEventStream();
      if (requests++ > 0) events.push({ type: 'done', reason: 'stop', message: costing(reply(text('Whole')), 10) });
      else {
        const partial = costing(reply(text('Half'), 'error'), 100);
        events.push({ type: 'text_delta', contentIndex: 0, delta: 'Half', partial });
        events.push({ type: 'error', reason: 'error', error: { ...partial, errorMessage: 'terminated' } });
      }
      return events;
    };
    const counted: unknown[] = [];
    const loop = createLoop({ model: {}, systemPrompt: '', tools: [] } as unknown as LoopSetup, {
      sid: 's',
      stream,
      emit(event) {
        // Steered without a cut, at a time when the broken reply has been reported as spent and
        // its replacement is still waited for. The wait ends, and the half reply goes into the
        // history with its usage set to zero, or the 100 would be counted twice.
        if (event.type === 'reconnecting' && steers) loop.steer('s1', userMessage('second'), 'steer');
        if (event.type === 'assistant_end' && event.usage) counted.push(event.usage.input);
      },
      spent: ({ input }) => counted.push(input),
      errorEvent: (message) => ({ type: 'error', message }),
      isSubscription: () => false,
      log() {},
    });
    await loop.run(userMessage('first'));
    expect(counted).toEqual([100, 10]);
  },
);

it('has tools compared only when they have changed, and sends each request whole', async () => {
  // The library reads the declarations anew from their JSON for each comparison.
  const parse = vi.spyOn(JSON, 'parse');
  // Makes a new object each time, so tools from two setups can be recognised as the same only by
  // their content.
  const toolNamed = (name: string) => ({
    ...{ name, label: name, description: '', parameters: { type: 'object' } },
    execute: async () => ({ content: text('Done') }),
  });
  const setup = (...names: string[]) =>
    ({ model: {}, systemPrompt: 'p', tools: names.map(toolNamed) }) as unknown as LoopSetup;
  const requests: string[] = [];
  const compared: boolean[] = [];
  const stream: StreamFn = (_, { messages }) => {
    const names = getCurrentTools(messages).map(({ name }) => name);
    // One letter for each role, then the tools in force: 'suat a' is system, user, assistant, tool
    // result, with tool `a`.
    requests.push(`${messages.map(({ role }) => role[0]).join('')} ${names}`);
    // Tells whether anything was parsed since the previous request, so it must be read before the
    // spy is cleared.
    compared.push(parse.mock.calls.length > 0);
    parse.mockClear();
    const events = createAssistantMessageEventStream();
    // Two replies with a call and then a final one, so each run makes three requests.
    const message = requests.length % 3 > 0 ? reply(calls('a'), 'toolUse') : reply(text('Whole'));
    events.push({ type: 'done', reason: 'stop', message });
    return events;
  };
  const more = setup('a', 'b');
  const options: LoopOptions = {
    sid: 's',
    stream,
    // Adds `b` between the second and third request of the first run only, as `requests` keeps
    // growing over all runs.
    nextTools: async () => (requests.length === 2 ? more.tools : undefined),
    emit() {},
    errorEvent: (message) => ({ type: 'error', message }),
    isSubscription: () => false,
    log() {},
  };
  const loop = createLoop(setup('a'), options);
  // What the creation of the loop has parsed is not to count for the first request.
  parse.mockClear();
  await loop.run(userMessage('Go'));
  loop.refresh(setup('a', 'b'));
  await loop.run(userMessage('On'));
  loop.refresh(setup('b'));
  await loop.run(userMessage('Last'));
  const restored = createLoop(setup('a', 'b'), options);
  parse.mockClear();
  restored.load([userMessage('Go')]);
  await restored.proceed();
  // The history after the first run; its second 's' is the message that declared `b`.
  const first = 'suatatsa';
  expect(requests).toEqual([
    ...['su a', 'suat a', 'suatats a,b'],
    ...[`${first}u a,b`, `${first}uat a,b`, `${first}uatat a,b`],
    ...[`${first}uatatasu b`, `${first}uatatasuat b`, `${first}uatatasuatat b`],
    ...['su a,b', 'suat a,b', 'suatat a,b'],
  ]);
  // One row for each run. A comparison is due where `b` joins and where `a` is dropped, but not
  // after the refresh that brings equal tools as new objects.
  expect(compared).toEqual([
    ...[false, false, true],
    ...[false, false, false],
    ...[true, false, false],
    ...[false, false, false],
  ]);
  parse.mockRestore();
});

it('tells what a summary of the history has cost beside the replies', async () => {
  const usage = (input: number) => ({ input, output: 1, cacheRead: 0, cacheWrite: 0, cost: { total: input / 100 } });
  const stream: StreamFn = (_, { messages }) => {
    // Requests of the conversation begin with the system prompt 'p'; one that begins otherwise is
    // taken for a summary and costs 7 instead of 0.05.
    const isSummary = textOf(messages[0] as Message) !== 'p';
    const events = createAssistantMessageEventStream();
    const message = Object.assign(reply(text('Much was said. '.repeat(20))), { usage: usage(isSummary ? 700 : 5) });
    events.push({ type: 'done', reason: 'stop', message });
    return events;
  };
  const spent = vi.fn();
  const loop = createLoop({ model: { contextWindow: 2000 }, systemPrompt: 'p', tools: [] } as unknown as LoopSetup, {
    ...{ sid: 's', stream, spent, emit() {}, log() {}, isSubscription: () => false },
    compaction: { enabled: () => true },
    errorEvent: (message) => ({ type: 'error', message }),
  });
  const turn = (n: number) => [userMessage(`${n} ${'word '.repeat(100)}`), reply(text('Yes '.repeat(100)))];
  // Twelve turns of some 900 characters each, far more than a window of 2000 tokens leaves room
  // for.
  loop.load(Array.from({ length: 12 }, (_, n) => turn(n)).flat());
  await loop.run(userMessage('On'));
  // The set ignores how many summaries were made. It fails if none was reported, or if the 0.05 of
  // an ordinary reply came this way too.
  expect(new Set(spent.mock.calls.map(([{ cost }]) => cost))).toEqual(new Set([7]));
});
