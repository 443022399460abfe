import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentEvent, SessionConfig } from '@lumivane/core/channels';
import { type AppWindow, type RequestHandler, replaceWindowList, setFolder, wrapHandlers } from '@lumivane/runtime';
import sharp from 'sharp';
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest';
import { gate, type Reply, startFakeModel, textOf } from '../../../tests/harness/fake-model.ts';
import { approvalInfo, levelOf, noteRestricted, rememberFolder } from '../guard/index.ts';
import { registerAgent } from './index.ts';

const setUp = vi.hoisted(() => ({
  waitsFor: undefined as Promise<void> | undefined,
  server: '',
  reports: [] as object[],
}));
vi.mock('./tools/index.ts', async (original) => {
  const tools = await original<typeof import('./tools/index.ts')>();
  const makeTools: typeof tools.makeTools = async (...args) => {
    await setUp.waitsFor;
    return tools.makeTools(...args);
  };
  return { ...tools, makeTools };
});
// It remembers servers for good, and a second try has to meet a new one.
vi.mock('../pi/reply-end.ts', async (original) => {
  const { withReason } = await original<typeof import('../pi/reply-end.ts')>();
  return { withReason: (host: string) => withReason(`${host}${setUp.server}`) };
});

// What an agent does goes into its conversation; here its window hears it.
vi.mock('../open-chats/index.ts', async (original) => {
  const chats = await original<typeof import('../open-chats/index.ts')>();
  const openAnswer = () => ({ begin: async () => true, stop() {}, settle: async () => {}, withdraw: async () => {} });
  const waitingReports = () => setUp.reports;
  return { ...chats, openAnswer, waitingReports, hearAgent: chats.leaveToPage, recallHistory: async () => {} };
});

const model = await startFakeModel();
const data = mkdtempSync(join(homedir(), 'data-'));
const handlers = new Map<string, RequestHandler>();
const windows: AppWindow[] = [];

for (const [name, value] of Object.entries(model.env)) vi.stubEnv(name, value);
setFolder('userData', data);
replaceWindowList({ all: () => windows });
wrapHandlers((channel, handler) => {
  handlers.set(channel, handler);
  return handler;
});
registerAgent();

/** A limit that is short only where a request stalls, so that no other one runs into it on a busy machine. */
const limitSilence = ({ after, end }: Reply, ms: number) =>
  vi.stubEnv('KQ_STREAM_IDLE_MS', String(after || end === 'stall' ? ms : 4000));

afterEach(() => {
  Object.assign(setUp, { waitsFor: undefined, server: '', reports: [] });
  model.always(undefined);
  model.requests.length = 0;
  vi.stubEnv('KQ_STREAM_IDLE_MS', '');
  vi.stubEnv('KQ_STREAM_GUARD', '');
});
afterAll(model.close);

let chats = 0;

/** A new conversation in a window of its own, over an empty project. */
async function openChat(config: Partial<SessionConfig> = {}, sid = `.vibe::对话${++chats}`) {
  const root = mkdtempSync(join(homedir(), 'project-'));
  rememberFolder(root);
  const events: AgentEvent[] = [];
  let closed = false;
  const window = {
    id: windows.length + 1,
    role: 'library',
    isDestroyed: () => closed,
    on: () => () => {},
    send(channel: string, of: string, event: AgentEvent) {
      if (channel === 'agent:event' && of === sid) events.push(event);
    },
  } as unknown as AppWindow;
  windows.push(window);
  const ask = async (channel: string, ...args: unknown[]) =>
    handlers.get(`agent:${channel}`)?.({ page: window.id, load: 1, window }, sid, ...args);
  const configure = (change: Partial<SessionConfig>) => ask('configure', { root, perm: 'bypass', ...change });
  await configure(config);

  const all = <T extends AgentEvent['type']>(type: T) =>
    events.filter((event): event is Extract<AgentEvent, { type: T }> => event.type === type);
  return {
    sid,
    root,
    events,
    ask,
    all,
    configure,
    close: () => {
      closed = true;
    },
    say: (text: string, turn?: string) => ask('prompt', text, undefined, { turn }),
    steer: (id: string, text: string, mode = 'steer') => ask('steer', id, text, undefined, mode),
    heard: (type: AgentEvent['type']) => vi.waitUntil(() => all(type).length > 0, { interval: 2, timeout: 10_000 }),
    kinds: () => events.map((event) => event.type).filter((type, i, types) => type !== types[i - 1]),
    /** The text as a page would show it. */
    shown: () =>
      events.reduce((text, event) => {
        if (event.type === 'retract') return text.slice(0, text.length - event.text);
        return event.type === 'delta' ? text + event.text : text;
      }, ''),
  };
}

/** What a request said, without the system prompt. */
const said = (index: number) =>
  model.requests
    .at(index)
    ?.body.messages.filter(({ role }) => role !== 'system' && role !== 'developer')
    .map(textOf);

const write = (path: string, content: string): Reply => ({ tools: [{ name: 'write_file', args: { path, content } }] });
const ENGINES = ['flash', 'pro'] as const;
const ONE_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

describe('a widget', () => {
  const slider = { type: 'slider', bind: 'r', min: 0, max: 1 };
  const valid = { title: 'Rate', fallback: 'f', spec: { v: 1, state: { r: 0 }, layout: slider } };
  const show = (args: object): Reply => ({ tools: [{ name: 'show_widget', args }] });

  it('is corrected from its error paths, and streams before its call starts, also in plan mode', async () => {
    const chat = await openChat({ perm: 'plan' });
    const invalid = show({ title: 'Rate', loading: 'x', spec: { v: 1, layout: slider } });
    const read: Reply = { tools: [{ name: 'read_widget_guide', args: { modules: 'core' } }] };
    model.reply(invalid, read, invalid, read, { ...show(valid), pace: 20 }, 'Done.');
    await chat.say('show me');

    const [, refusal, guide, secondRefusal, secondGuide, shown] = model.requests.map(({ last }) => last);
    const errors = [
      '组件不合规，改好后重新调用 show_widget：',
      '- fallback: 缺少纯文字版',
      '- loading: 应为 1–3 句、每句 ≤ 24 字',
      '- spec.layout.bind: bind 的变量要先在 state 里声明（r）',
    ].join('\n');
    expect(refusal).toBe(`${errors}\n没读过规范的话，先用 read_widget_guide 读 core（和要用的模块）再写。`);
    expect(guide).toMatch(/^# 组件规范 · core/);
    expect([secondRefusal, secondGuide]).toEqual([errors, '（core 已读过，见前文）']);
    expect(shown).toMatch(/^已显示组件「Rate」（slider）/);
    const { id } = chat.all('tool_start').at(-1)!;
    const events = chat.events.filter((event) => 'id' in event && event.id === id);
    expect(events[0]).toMatchObject({ type: 'widget_delta', args: { title: 'Rate' } });
    expect(events.slice(-3)).toMatchObject([{ args: valid, done: true }, { args: valid }, { isError: false }]);
  });

  it('is taken back with a reply that broke off', async () => {
    const chat = await openChat();
    model.reply({ ...show(valid), end: 'drop' }, 'Done.');
    await chat.say('show me');
    expect(chat.kinds().join(' ')).toMatch(/^widget_delta (widget_delta |reconnecting )*retract delta/);
  });
});

describe('a turn', () => {
  it('streams, runs tools, and ends once with its metrics', async () => {
    const chat = await openChat();
    model.reply({ thinking: 'hm', text: ['One ', 'moment.'], ...write('a.txt', 'new') }, 'Done.');
    await chat.say('make a file', 't1');

    expect(chat.kinds().join(' ')).toBe(
      'thinking thinking_delta delta assistant_end tool_start tool_end delta assistant_end run_metrics done',
    );
    expect(readFileSync(join(chat.root, 'a.txt'), 'utf8')).toBe('new');
    expect(chat.all('tool_end')).toMatchObject([{ isError: false, diff: expect.stringContaining('+new') }]);
    expect(chat.all('assistant_end')[1]).toMatchObject({ usage: { calls: 1 }, t: { ttft: expect.any(Number) } });
    expect(chat.all('run_metrics')).toMatchObject([{ m: { outcome: 'done', modelCalls: 2, cacheBreaks: 0 } }]);
    expect(await chat.ask('turnFiles', 't1')).toEqual([{ path: join(chat.root, 'a.txt'), existed: false }]);
    expect(await chat.ask('running')).toBe(false);
  });

  it('tells calls apart that a server gives no id, or that of an earlier one', async () => {
    const chat = await openChat();
    const calls = (...ids: string[]): Reply => ({
      tools: ids.map((id) => ({ name: 'read_file', args: { path: 'a.txt' }, id })),
    });
    model.reply(calls('', ''), calls('c0'), calls('c0'), 'Done.');
    await chat.say('read');
    const ids = model.requests[3].body.messages.flatMap((message) => message.tool_call_id ?? []);
    expect([ids.length, new Set(ids).size, ids.includes('')]).toEqual([4, 4, false]);
    expect(chat.all('tool_end').map(({ id }) => id)).toEqual(expect.arrayContaining(ids));
  });

  const report = { type: 'bg_done', id: 'r', title: 'Build ended', text: 'Exit code 0' };
  it('has in its first request what was reported since the last one', async () => {
    const chat = await openChat();
    setUp.reports = [report];
    model.reply('Well.');
    await chat.say('How did it go?');
    expect(said(0)).toEqual(['How did it go?', 'Exit code 0']);
    expect(chat.all('injected')).toMatchObject([{ id: 'r' }]);
  });

  it('asks more once a report comes in where a device that may not approve has written', async () => {
    const chat = await openChat();
    noteRestricted(chat.sid);
    const levels: string[] = [];
    for (const reports of [[], [report]]) {
      setUp.reports = reports;
      model.reply('Well.');
      await chat.say('Go on');
      levels.push(levelOf(chat.sid));
    }
    expect(levels).toEqual(['bypass', 'manual']);
  });

  it.each([
    [false, [report]],
    [true, []],
  ])('has a page begin the next one with a report that came too late (stopped: %s)', async (isStopped, begun) => {
    const chat = await openChat();
    const late = gate();
    model.reply({ after: late, text: 'Done.' });
    const ended = chat.say('Build');
    await vi.waitUntil(() => model.requests.length === 1);
    setUp.reports = [report];
    if (isStopped) await chat.ask('abort');
    late.open();
    await ended;
    expect(chat.all('bg_done')).toEqual(begun);
  });

  it.each([
    [{ root: '' }, {}, '先选一个项目文件夹'],
    [{}, { resume: true }, '全自动没有打开'],
    [{}, { requireSession: 's' }, '找不到这段会话'],
    [{ engine: 'harness' }, {}, '缺少外壳设置'],
  ] as const)('is refused without an event: %j %j', async (config, options, message) => {
    const chat = await openChat(config);
    await expect(chat.ask('prompt', 'hi', undefined, options)).rejects.toThrow(message);
    expect(chat.events).toEqual([]);
    expect(await chat.ask('running')).toBe(false);
  });

  it('follows new settings and still knows the conversation', async () => {
    const chat = await openChat({ model: { provider: 'gone', model: 'gone' } });
    const other = join(chat.root, 'other');
    mkdirSync(other);
    model.reply('one', 'two');
    await chat.say('first');
    await chat.configure({ root: other, perm: 'plan' });
    await chat.say('second');

    expect(model.requests[1].system).toContain(other);
    expect(model.requests.map(({ tools }) => tools.includes('exit_plan_mode'))).toEqual([false, true]);
    expect(said(1)).toEqual(['first', 'one', 'second']);
    const context = (await chat.ask('context')) as { tools: { name: string }[] };
    expect(context.tools.map((tool) => tool.name).sort()).toEqual(model.requests[1].tools.toSorted());
  });

  it('sends a prompt that Reruvovid got only after its first turn', async () => {
    const chat = await openChat({ mode: 'bare' });
    const profile = (change: object) => handlers.get('agent:setBareConfig')?.({} as never, change);
    model.reply('one', 'two');
    await profile({ system: '', tools: [] });
    await chat.say('first');
    await profile({ system: 'Be brief.' });
    await chat.say('second');
    expect(model.requests.map(({ system }) => system)).toEqual(['', 'Be brief.']);
  });

  it('notes an unusable picture, and saves none with the chat', async () => {
    const chat = await openChat();
    model.reply('seen');
    await chat.ask('prompt', 'look', [
      { data: ONE_PIXEL, mimeType: 'image/png' },
      { data: 'AAAA', mimeType: 'image/png' },
    ]);
    expect(model.requests[0].last).toBe('look\n\n[一张空图片，已省略]');
    expect(JSON.stringify(model.requests[0].body)).toContain(ONE_PIXEL);
    expect(JSON.stringify(await chat.ask('transcript'))).not.toContain(ONE_PIXEL);
  });

  it('tells another window of its end when its own is closed', async () => {
    const chat = await openChat();
    const second = await openChat({}, chat.sid);
    windows.splice(0, windows.length - 2);
    const rest = gate();
    model.reply({ text: ['a', rest, 'b'] });
    const turn = chat.say('hi');
    await chat.heard('delta');
    chat.close();
    rest.open();
    await turn;
    expect(second.kinds().at(-1)).toBe('done');
  });
});

describe('a request that goes wrong', () => {
  it.each<[string, Reply]>([
    ['stalls before its first word', { after: gate() }],
    ['stalls halfway', { text: 'Half an', end: 'stall' }],
    ['breaks', { thinking: 'hm', text: 'Half an', end: 'drop' }],
    ['ends in the middle of a tool call', { text: 'Half an', ...write('a.txt', 'x'), end: 'cut' }],
    ['is refused for the moment', { error: { status: 503 } }],
  ])('is sent again when it %s, and leaves no trace', async (_, failure) => {
    limitSilence(failure, 700);
    const chat = await openChat();
    model.reply(failure, 'A whole answer', 'next');
    await chat.say('hi');

    expect(chat.shown()).toBe('A whole answer');
    expect([chat.all('error'), chat.all('tool_start'), chat.all('reconnecting').length]).toEqual([[], [], 1]);
    expect(chat.all('run_metrics')).toMatchObject([{ m: { outcome: 'done', retries: 1, modelCalls: 1 } }]);
    await chat.say('more');
    expect(said(-1)).toEqual(['hi', 'A whole answer', 'more']);
  });

  it.each<[string, Reply, number, string]>([
    ['keeps stalling', { text: 'Half', end: 'stall' }, 7, '没有响应'],
    ['keeps breaking', { text: 'Half', end: 'drop' }, 7, '连接断了'],
    ['has a wrong key', { error: { status: 401 } }, 1, 'API key'],
    ['is to wait an hour', { error: { status: 429, headers: { 'retry-after': '3600' } } }, 1, '限流'],
    ['finds the account empty', { error: { status: 429, message: '余额不足' } }, 1, '额度用完了'],
  ])('ends in one error when it %s', async (_, failure, requests, message) => {
    limitSilence(failure, 400);
    const chat = await openChat();
    model.reply(...Array(requests).fill(failure));
    await chat.say('hi');

    expect(chat.kinds().slice(-3)).toEqual(['error', 'run_metrics', 'done']);
    expect(chat.all('error')).toMatchObject([{ message: expect.stringContaining(message) }]);
    expect(model.requests).toHaveLength(requests);
    if (failure.end === 'stall') await vi.waitUntil(() => model.requests.every((request) => request.aborted));
    model.always('Back again');
    const shown = failure.text ? ['Half'] : [];
    await chat.say('again');
    expect(chat.shown()).toBe([...shown, 'Back again'].join(''));
    expect(said(-1)).toEqual(['hi', ...shown, 'again']);
  });

  it('is not sent again with the guard off', async () => {
    vi.stubEnv('KQ_STREAM_GUARD', 'off');
    const chat = await openChat();
    model.reply({ error: { status: 503 } });
    await chat.say('hi');
    expect([model.requests.length, chat.kinds()]).toEqual([1, ['error', 'run_metrics', 'done']]);
  });

  it('is sent again by Dudor for want of a reason only to a server that gives reasons', async () => {
    const chat = await openChat({ engine: 'pro' });
    setUp.server = chat.sid;
    const unexplained: Reply = { text: ['A whole', ' answer'], end: 'unexplained' };
    const requestsFor = async (...replies: (Reply | string)[]) => {
      const before = model.requests.length;
      model.reply(...replies);
      await chat.say('hi');
      return model.requests.length - before;
    };
    expect(await requestsFor(unexplained)).toBe(1);
    expect(await requestsFor('With a reason')).toBe(1);
    expect(await requestsFor(unexplained, 'Again')).toBe(2);
    expect(chat.all('error')).toEqual([]);
  });

  it.each([
    ['cut off', 'write_file', '{"path": "a.txt", "content": "hal'],
    ['no JSON', 'write_file', 'path=a.txt'],
    ['incomplete', 'write_file', '{"path": "a.txt"}'],
    ['for no tool', 'constructor', '{}'],
  ])('runs nothing and tells the model when tool arguments are %s', async (_, name, args) => {
    const chat = await openChat();
    model.reply({ tools: [{ name, args }] }, 'Sorry.');
    await chat.say('write');
    expect(existsSync(join(chat.root, 'a.txt'))).toBe(false);
    expect(chat.all('tool_end')).toMatchObject([{ isError: true }]);
    expect(model.requests[1].last).toContain(name);
    expect(chat.all('run_metrics')).toMatchObject([{ m: { outcome: 'done', toolErrors: 1 } }]);
  });

  it('reminds the model once of an empty reply', async () => {
    const chat = await openChat();
    model.reply('', '');
    await chat.say('hi');
    expect(model.requests.map(({ last }) => last)).toEqual(['hi', expect.stringContaining('系统提醒')]);
    expect(chat.all('run_metrics')).toMatchObject([{ m: { outcome: 'empty' } }]);
  });
});

describe('a full context', () => {
  it.each<Reply>([
    { overflow: true },
    { error: { status: 400, message: 'Too much media: 0 document pages + 101 images > 100' } },
  ])('is summed up after %j, and what was said meanwhile is not lost', async (refusal) => {
    const chat = await openChat();
    const summary = gate();
    model.reply('old answer', refusal, { after: summary, text: 'THE GIST' }, 'new answer');
    await chat.say('old question');
    chat.events.length = 0;
    const turn = chat.say('new question');
    await chat.heard('tool_start');
    expect(await chat.steer('s1', 'in English')).toBe(true);
    summary.open();
    await turn;

    expect(model.requests[2].last).toContain('[User]: old question');
    expect(said(3)).toEqual([expect.stringMatching(/THE GIST[\s\S]*new question$/), 'in English']);
    expect(model.requests[3].tools).toEqual(model.requests[0].tools);
    expect(chat.all('tool_end')).toMatchObject([{ name: 'compact_context', detail: expect.stringContaining('→') }]);
    expect([chat.shown(), chat.all('error'), chat.all('done').length]).toEqual(['new answer', [], 1]);
  });

  it('is an error when it overflows again', async () => {
    const chat = await openChat();
    model.reply('old answer', { overflow: true }, 'THE GIST', { overflow: true });
    await chat.say('old question');
    chat.events.length = 0;
    await chat.say('new question');
    expect(chat.kinds()).toEqual(['tool_start', 'usage', 'tool_end', 'error', 'run_metrics', 'done']);
    expect(chat.all('error')).toMatchObject([{ kind: 'overflow' }]);
  });

  it('loses nothing when the summary fails or is stopped', async () => {
    const chat = await openChat({ ctxCap: 50_000 });
    model.reply({ text: 'old answer', usage: { input: 45_000 } }, { after: gate() }, { error: { status: 400 } }, 'ok');
    await chat.say('old question');
    const stopped = chat.say('second');
    await model.request(1);
    await chat.ask('abort');
    await stopped;
    await chat.say('third');
    expect(chat.all('tool_end')).toMatchObject([{ isError: true }, { isError: true }]);
    expect(said(-1)).toEqual(['old question', 'old answer', 'second', 'third']);
  });
});

describe('one turn at a time', () => {
  it('asks about what a phone has begun that may not approve, also at "bypass"', async () => {
    const chat = await openChat();
    model.reply({ tools: [{ name: 'bash', args: { command: 'touch made' } }] });
    Object.assign(windows.at(-1)!, { role: 'phone' });
    const turn = chat.say('first');
    // A second try has the second card.
    await vi.waitUntil(() => [1, 2].some((card) => approvalInfo(card)?.sid === chat.sid), { timeout: 10_000 });
    await chat.ask('abort');
    await turn;
    expect(existsSync(join(chat.root, 'made'))).toBe(false);
  });

  it('refuses a second prompt that comes during the set-up, before it can change anything', async () => {
    const chat = await openChat();
    const second = await openChat({ root: chat.root }, chat.sid);
    const tools = gate();
    setUp.waitsFor = tools;
    model.reply(write('a.txt', 'x'), 'ok');
    const turn = chat.say('first', 't1');
    expect([await chat.steer('early', 'too early'), await chat.ask('unqueue', 'early')]).toEqual([false, true]);
    await expect(second.say('second', 't2')).rejects.toThrow('上一条还在进行中');
    await expect(second.ask('switchEngine', 'flash')).rejects.toThrow('上一条还在进行中');
    tools.open();
    await turn;
    expect([second.events, chat.all('done').length]).toEqual([[], 1]);
    expect(await chat.ask('turnFiles', 't1')).toHaveLength(1);
  });

  it.each(ENGINES)('stops during the set-up on %s, at once and for good', async (engine) => {
    const chat = await openChat({ engine });
    const tools = gate();
    setUp.waitsFor = tools;
    const turn = chat.say('first');
    await sleep(20);
    await chat.ask('abort');
    await turn;
    tools.open();
    await sleep(100);
    expect([chat.kinds(), model.requests]).toEqual([['done'], []]);
    model.reply('ok', 'ok');
    await chat.say('second');
    expect(said(0)).toEqual(['first', 'second']);
    const third = chat.say('third');
    await chat.ask('abort');
    await third;
    await chat.say('fourth');
    expect(said(1)).toEqual(['first', 'second', 'ok', 'third', 'fourth']);
  });

  it.each(ENGINES)('stops a stream on %s, hangs up, and drops what was queued', async (engine) => {
    const chat = await openChat({ engine });
    model.reply({ text: 'Half', end: 'stall' }, 'ok');
    const turn = chat.say('first');
    await chat.heard('delta');
    await chat.steer('s1', 'never sent');
    await chat.ask('abort');
    await turn;
    expect(chat.kinds().filter((kind) => kind !== 'run_metrics' && !kind.startsWith('ext_'))).toEqual([
      'delta',
      'assistant_end',
      'done',
    ]);
    await vi.waitUntil(() => model.requests[0].aborted);
    await chat.say('second');
    expect(said(1)).toEqual(['first', 'Half', 'second']);
  });

  it('lets nothing of a turn that was reset into the next', async () => {
    const chat = await openChat();
    model.reply({ text: 'old', end: 'stall' }, { text: ['n', 'e', 'w'], pace: 20 });
    const old = chat.say('first');
    await chat.heard('delta');
    await Promise.all([old, chat.ask('reset'), chat.say('second')]);
    expect(chat.kinds()).toEqual(['delta', 'assistant_end', 'run_metrics', 'done']);
    expect(said(1)).toEqual(['second']);
  });
});

describe('an interjection', () => {
  it('enters after the tools, a follow-up after the answer, and a withdrawn one never', async () => {
    const chat = await openChat();
    expect(await chat.steer('idle', 'too early')).toBe(false);
    const reply = gate();
    model.reply({ after: reply, ...write('a.txt', 'x') }, write('b.txt', 'y'), 'both', 'followed');
    const turn = chat.say('first', 't1');
    await model.request(0);
    await chat.steer('later', 'afterwards', 'followUp');
    await chat.steer('now', 'also b', 'followUp');
    await chat.steer('gone', 'withdrawn');
    expect(await chat.ask('unqueue', 'gone')).toBe(true);
    const steering = chat.steer('gone at once', 'withdrawn');
    expect([await chat.ask('unqueue', 'gone at once'), await steering]).toEqual([true, true]);
    await chat.steer('gone too', 'withdrawn', 'followUp');
    expect(await chat.ask('unqueue', 'gone too')).toBe(true);
    await chat.steer('now', 'also b');
    reply.open();
    await turn;

    expect(model.requests.map(({ last }) => last)).toEqual(['first', 'also b', expect.any(String), 'afterwards']);
    expect(said(-1)).not.toContain('withdrawn');
    expect(chat.all('injected').map(({ id }) => id)).toEqual(['now', 'later']);
    expect(await chat.ask('turnFiles', 'now')).toMatchObject([{ path: join(chat.root, 'b.txt') }]);
    expect([await chat.ask('unqueue', 'now'), chat.all('done').length]).toEqual([false, 1]);
  });

  it('enters Dudor once, together with others, and never when it was withdrawn or its command stopped', async () => {
    const chat = await openChat({ engine: 'pro' });
    const wide = await sharp({ create: { width: 3000, height: 9, channels: 3, background: 'red' } })
      .png()
      .toBuffer();
    const picture = { data: wide.toString('base64'), mimeType: 'image/png' };
    const run = (command: string): Reply => ({ tools: [{ name: 'bash', args: { command } }] });
    const rest = gate();
    model.reply({ text: ['Looking', rest], ...run('true') }, 'Seen.', run('sleep 30'), 'Well.');
    const turn = chat.say('first');
    await chat.heard('delta');
    const withdrawn = chat.steer('gone', 'withdrawn');
    expect([await chat.ask('unqueue', 'gone'), await withdrawn]).toEqual([true, true]);
    await chat.ask('steer', 'wide', 'this', [picture], 'steer');
    await chat.steer('also', 'and that');
    rest.open();
    await turn;
    expect(said(-1)).toEqual(['first', 'Looking', expect.any(String), expect.stringMatching(/^this/), 'and that']);

    const stopped = chat.say('second');
    await vi.waitUntil(() => chat.all('tool_start').length === 2, { timeout: 10_000 });
    await chat.steer('late', 'too late');
    await chat.ask('abort');
    await stopped;
    await chat.say('third');
    expect(chat.all('injected').map(({ id }) => id)).toEqual(['wide', 'also']);
    expect(said(-1)!.slice(-4)).toEqual(['second', '', expect.stringContaining('abort'), 'third']);
  });

  it('speaks for the user where calls are reviewed', async () => {
    const chat = await openChat({ perm: 'auto' });
    const reply = gate();
    const run: Reply = { tools: [{ name: 'bash', args: { command: 'test -d .' } }] };
    model.reply({ after: reply, ...write('a.txt', 'x') }, run, '{"verdict":"allow","reason":""}', 'ok');
    const turn = chat.say('first');
    await model.request(0);
    await chat.steer('gone', 'withdrawn');
    await chat.ask('unqueue', 'gone');
    await chat.steer('now', 'then look around');
    reply.open();
    await turn;
    expect(JSON.parse(model.requests[2].last).userSaid).toEqual(['first', 'then look around']);
    expect(chat.all('usage')).toMatchObject([{ usage: { calls: 1, output: expect.any(Number) } }]);
  });

  it('is taken up in place of a re-send', async () => {
    const chat = await openChat();
    model.reply({ error: { status: 429, headers: { 'retry-after': '120' } } }, 'ok');
    const turn = chat.say('first');
    await chat.heard('reconnecting');
    await chat.steer('s1', 'second');
    await turn;
    expect(said(1)).toEqual(['first', 'second']);
    expect(chat.all('run_metrics')).toMatchObject([{ m: { outcome: 'done', redirects: 1, modelCalls: 1 } }]);
  });
});

describe('a saved history', () => {
  it('goes on under the current system prompt, also when it was saved in mid-turn or is damaged', async () => {
    const before = await openChat();
    model.reply(write('a.txt', 'x'), 'written', 'I remember');
    await before.say('first');
    const saved = JSON.parse(JSON.stringify(await before.ask('transcript')));

    const chat = await openChat();
    expect(await chat.ask('transcript')).toBeNull();
    await chat.ask('load', [...saved, null, { role: 'user' }, saved[1], saved[2]]);
    await chat.say('second');
    const [first, call, result, answer] = [...(said(1) ?? []), 'written'];
    expect(said(2)).toEqual([first, call, result, answer, first, call, expect.any(String), 'second']);
    expect(model.requests[2].system).toContain(chat.root);
    expect(model.requests[2].system).not.toContain(before.root);
  });

  it('replaces a live one only to rewind it, and never while it is being answered', async () => {
    const chat = await openChat();
    const reply = gate();
    model.reply('one', { after: reply, text: 'two' }, 'three', 'four', 'five');
    await chat.say('first');
    const early = await chat.ask('transcript');
    const turn = chat.say('second');
    await model.request(1);
    await expect(chat.ask('load', early, true)).rejects.toThrow();
    reply.open();
    await turn;
    await chat.ask('load', early);
    await chat.say('third');
    expect(said(2)).toEqual(['first', 'one', 'second', 'two', 'third']);
    await chat.ask('load', early, true);
    await chat.say('fourth');
    expect(said(3)).toEqual(['first', 'one', 'fourth']);
    // A page that crashed before it could save the rewind goes on showing what was taken back.
    const saved = await chat.ask('transcript');
    await chat.ask('load', early, true);
    await chat.ask('load', saved);
    await chat.say('fifth');
    expect(said(4)).toEqual(['first', 'one', 'fourth', 'four', 'fifth']);
    expect(model.requests[3].tools).toEqual(model.requests[0].tools);
  });
});

it('logs every turn, but no word of it and no key', async () => {
  const chat = await openChat();
  writeFileSync(join(chat.root, 'private.txt'), 'private content');
  const refusal = `Incorrect API key: ${model.env.KQ_MOCK_AI_KEY}, or sk-abcdefgh12345678`;
  model.reply(
    {
      thinking: 'private thought',
      text: 'private reply',
      tools: [{ name: 'read_file', args: { path: 'private.txt' } }],
    },
    { error: { status: 401, message: refusal } },
  );
  await chat.say('private question');

  const log = readFileSync(join(data, 'logs', 'agent.log'), 'utf8');
  const words = log.split('\n').flatMap((line) => (line.split(' ')[1] === chat.sid ? line.split(' ')[2] : []));
  expect(words.join(' ')).toMatch(/^turn-start reply-end .*reply-end turn-end run-metrics$/);
  expect(log).not.toMatch(/private|made-up-key|abcdefgh/);
});
