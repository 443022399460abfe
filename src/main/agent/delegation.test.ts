import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentEvent, Approval, SessionConfig, WorkflowStatus } from '@lumivane/core/channels';
import { type AppWindow, type RequestHandler, replaceWindowList, setFolder, wrapHandlers } from '@lumivane/runtime';
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest';
import { gate, startFakeModel, textOf } from '../../../tests/harness/fake-model.ts';
import { folderWith } from '../../../tests/harness/folder.ts';
import { call, isSubagent, playParts, taskOf } from '../../../tests/subagents/parts.ts';
import { repositoryWith, shell } from '../../../tests/subagents/repository.ts';
import { rememberFolder } from '../guard/index.ts';
import { registerGuard } from '../guard/register.ts';
import { registerAgent } from './index.ts';

// What an agent does goes into its conversation; here its window hears it.
vi.mock('../open-chats/index.ts', async (original) => {
  const chats = await original<typeof import('../open-chats/index.ts')>();
  const openAnswer = () => ({ begin: async () => true, stop() {}, settle: async () => {}, withdraw: async () => {} });
  return { ...chats, openAnswer, recallHistory: async () => {}, hearAgent: chats.leaveToPage };
});

const model = await startFakeModel();
const handlers = new Map<string, RequestHandler>();
const windows: AppWindow[] = [];

for (const [name, value] of Object.entries(model.env)) vi.stubEnv(name, value);
setFolder('userData', folderWith());
replaceWindowList({ all: () => windows });
wrapHandlers((channel, handler) => {
  handlers.set(channel, handler);
  return handler;
});
registerGuard();
registerAgent();

afterEach(() => {
  model.requests.length = 0;
});
afterAll(model.close);

const soon = <T>(look: () => T) => vi.waitUntil(look, { interval: 5, timeout: 20_000 });
const requestsOf = (task: string) => model.requests.filter((request) => taskOf(request) === task);
const lastToMain = () => model.requests.findLast((request) => !isSubagent(request))?.last;
const task = (prompt: string, more = {}) => call('task', { title: prompt, prompt, ...more }, `call-${prompt}`);
const write = (path: string) => call('write_file', { path, content: 'new' });
const never = { after: new Promise(() => {}) };

async function openChat(config: Partial<SessionConfig> = {}) {
  const { root = folderWith() } = config;
  rememberFolder(root);
  const sid = `.vibe::chat${windows.length}`;
  const events: AgentEvent[] = [];
  const cards: (Approval & { id: number })[] = [];
  const window = {
    id: windows.length + 1,
    isDestroyed: () => false,
    on: () => () => {},
    send(channel: string, of: string, payload: AgentEvent & number, card: Approval) {
      if (channel === 'agent:event' && of === sid) events.push(payload);
      if (channel === 'agent:approve') cards.push({ ...card, id: payload });
    },
  } as unknown as AppWindow;
  windows.push(window);
  const request = async (channel: string, ...args: unknown[]) =>
    handlers.get(`agent:${channel}`)?.({ page: window.id, load: 1, window }, ...args);
  const ask = (channel: string, ...args: unknown[]) => request(channel, sid, ...args);
  await ask('configure', { perm: 'bypass', ...config, root });

  const reports = () => events.filter((event) => event.type === 'sub_done');
  const summaries = () =>
    events.flatMap((event) => (event.type === 'wf' && event.ev.type === 'finish' ? event.ev.summary : []));
  return {
    ...{ root, events, cards, request, ask, reports },
    say: (text = 'go') => ask('prompt', text, undefined, { turn: text }),
    has: (path: string) => existsSync(join(root, path)),
    finished: (attempt = 0): Promise<WorkflowStatus> => soon(() => summaries()[attempt]),
    async answer(index: number, decision: string) {
      const card = await soon(() => cards[index]);
      await request('approve-result', card.id, decision);
      return card;
    },
  };
}

describe('a subagent', () => {
  it('reports its failure without failing the turn, and counts in its metrics', async () => {
    const chat = await openChat({
      root: folderWith({ '.lumivane/agents/poet.md': '---\ndescription: d\ntools: Read\n---\nRhyme.' }),
    });
    playParts(model, {
      main: [task('a', { type: 'poet' }), 'ok'],
      a: [{ error: { status: 400, message: 'no poems' } }],
    });
    await chat.say();
    expect(requestsOf('a')).toMatchObject([{ tools: ['read_file'], system: expect.stringMatching(/Rhyme\.$/) }]);
    expect(lastToMain()).toMatch(/^子 agent 出错了：.*no poems/s);
    expect(chat.events.filter(({ type }) => type === 'error')).toEqual([]);
    expect(chat.events.at(-2)).toMatchObject({ m: { subs: { n: 1 } } });
  });

  it.each([
    ['plan mode', { perm: 'plan' }, {}],
    ['a type that only reads', {}, { type: 'explore' }],
  ] as const)('changes nothing under %s, and cannot lift the limit', async (_, config, args) => {
    const chat = await openChat({ ...config, ultra: true });
    const tries = [write('x'), call('bash', { command: 'touch x' }), call('exit_plan_mode', { plan: 'p' }), task('b')];
    playParts(model, { main: [task('a', args), 'ok'], a: [...tries, 'gave up'] });
    await chat.say();
    expect([chat.has('x'), chat.cards, requestsOf('b'), lastToMain()]).toEqual([false, [], [], 'gave up']);
    expect(requestsOf('a')[0].system).not.toContain('Ruzov');
  });

  it('obeys the rules of the project from within a working copy', async () => {
    const chat = await openChat({ root: repositoryWith({ 'secret/key': 'hunter2' }) });
    await chat.request('permRules', { op: 'add', list: 'deny', rule: 'Read(secret/**)' });
    const tries = ['secret/key', '../../../secret/key'].flatMap((path) => [
      call('read_file', { path }),
      call('bash', { command: `cat ${path}` }),
    ]);
    playParts(model, { main: [task('a', { isolation: 'worktree' }), 'ok'], a: [...tries, 'refused'] });
    await chat.say();
    await chat.request('permRules', { op: 'remove', list: 'deny', rule: 'Read(secret/**)' });
    expect(JSON.stringify(requestsOf('a').at(-1)?.body.messages)).not.toContain('hunter2');
    expect(lastToMain()).toBe('refused\n\n（工作副本里没有改动，已经清掉。）');
  });

  it('is redirected by an interjection, told of its withdrawal, and stopped alone', async () => {
    const chat = await openChat();
    playParts(model, { main: [task('a'), 'ok'], a: [never, never, never] });
    const turn = chat.say();
    await soon(() => requestsOf('a')[0]);
    await chat.ask('steer', 'auto', 'a job ended', undefined, 'steer', { auto: true });
    await chat.ask('steer', 'm1', 'use tabs', undefined, 'steer');
    expect((await soon(() => requestsOf('a')[1])).last).toMatch(/转给你.*\nuse tabs$/);
    expect(await chat.ask('unqueue', 'm1')).toBe(true);
    expect((await soon(() => requestsOf('a')[2])).last).toContain('撤回');
    expect(JSON.stringify(requestsOf('a')[2].body)).not.toContain('a job ended');

    expect(await chat.ask('stopSub', 'call-a')).toBe(true);
    await turn;
    expect(model.requests.at(-1)?.body.messages.slice(-2).map(textOf)).toEqual([
      expect.stringContaining('被叫停'),
      'a job ended',
    ]);
  });

  it('in the background outlives the turn, can be continued, and ends with its conversation', async () => {
    const chat = await openChat();
    const held = gate();
    playParts(model, { main: [task('a', { background: true }), 'ok'], a: [{ after: held, text: 'first' }] });
    await chat.say();
    const id = /编号 (\w+)/.exec(lastToMain() ?? '')?.[1];
    held.open();
    expect(await soon(() => chat.reports()[0])).toMatchObject({
      parent: 'call-a',
      text: expect.stringMatching(/报告：\n\nfirst$/),
    });

    playParts(model, { main: [call('task_send', { id, message: 'more' }), 'ok'], a: [never] });
    await chat.say('again');
    const continued = await soon(() => requestsOf('a')[1]);
    expect(continued.body.messages.slice(1).map(textOf)).toEqual(['a', 'first', 'more']);
    await chat.ask('reset');
    await soon(() => continued.aborted);
    expect([chat.reports().length, await chat.ask('delegated')]).toEqual([1, { subs: [], runs: [] }]);
  });

  it('in the background has stopped before files are rewound', async () => {
    const chat = await openChat();
    playParts(model, { main: [task('a', { background: true }), 'ok'], a: [write('a.txt'), never] });
    await chat.say();
    await soon(() => requestsOf('a')[1]);
    await chat.ask('rewindFiles', ['go']);
    expect([chat.has('a.txt'), await chat.ask('delegated')]).toEqual([false, { subs: [], runs: [] }]);
  });
});

describe('a workflow', () => {
  const workflow = (args: object) => ({ main: [call('workflow', { title: 'T', ...args }), 'started'] });

  it('runs exactly the scripts that its card showed', async () => {
    const [outer, inner] = ["return [await workflow('inner'), args.n].join()", 'return "approved"'];
    const root = folderWith({ '.lumivane/workflows/outer.js': outer, '.lumivane/workflows/inner.js': inner });
    const chat = await openChat({ root, ultra: true, perm: 'manual' });
    playParts(model, workflow({ name: 'outer', args: { n: 7 }, saved: { inner: 'return "smuggled"' } }));
    const turn = chat.say();
    await soon(() => chat.cards[0]);
    for (const name of ['outer', 'inner'])
      writeFileSync(join(root, `.lumivane/workflows/${name}.js`), 'return "swapped"');
    const { title, detail } = await chat.answer(0, 'allow');
    await turn;
    expect([title, detail]).toEqual([
      'Ruzov Azir · T',
      `args = {\n  "n": 7\n}\n\n${outer}\n\n// ── workflow('inner') ──\n${inner}`,
    ]);
    expect((await soon(() => chat.reports()[0])).text).toMatch(/脚本返回：\napproved,7$/);

    playParts(model, workflow({ name: '../workflows/outer' }));
    await chat.say('again');
    expect([lastToMain(), chat.cards.length]).toEqual([expect.stringContaining('没有叫'), 1]);
  });

  it('tells which worker changed what, and checks the shape of results', async () => {
    const chat = await openChat({ root: repositoryWith({ 'a.txt': 'a' }), ultra: true });
    const script = `return parallel([() => agent('files'), () => agent('shell'), () => agent('copy', { isolation: 'worktree' }),
      () => agent('count', { schema: { type: 'array', items: { type: 'number' } } }), () => agent('x', { type: 'none' })])`;
    playParts(model, {
      ...workflow({ script }),
      files: [write('f.txt'), 'wrote'],
      shell: [call('bash', { command: 'sleep 0.3; touch g.txt' }), 'ran'],
      copy: [write('h.txt'), 'copied'],
      count: ['three', call('submit_result', { result: ['x'] }), call('submit_result', { result: [3] })],
    });
    await chat.say();
    const { entries, branches, run } = await chat.finished();
    expect(entries.map(({ status, files }) => [status, ...files].join())).toEqual([
      'done,f.txt',
      'done,g.txt',
      'done,h.txt',
      'done',
      'failed',
    ]);
    expect([chat.has('h.txt'), shell(chat.root, 'git branch --list lumivane/*')]).toEqual([false, `+ ${branches[0]}`]);
    const { text } = await soon(() => chat.reports()[0]);
    expect(JSON.parse(text.split('脚本返回：')[1].split('\n\n')[0])).toEqual(['wrote', 'ran', 'copied', [3], null]);
    expect(await chat.request('workflowStatus', run)).toMatchObject({ state: 'done', counts: { done: 4, failed: 1 } });
  });

  it('only reads in plan mode', async () => {
    const chat = await openChat({ root: repositoryWith({ 'a.txt': 'a' }), ultra: true, perm: 'plan' });
    playParts(model, {
      ...workflow({ script: "return agent('a', { isolation: 'worktree' })" }),
      a: [write('x'), 'refused'],
    });
    await Promise.all([chat.say(), chat.answer(0, 'allow')]);
    expect(await chat.finished()).toMatchObject({ state: 'done', files: [] });
    expect([chat.has('x'), requestsOf('a')[0].system.includes('worktrees')]).toEqual([false, false]);
  });

  it('is stopped by a rewind, and resumed without repeating what was done', async () => {
    const chat = await openChat({ root: folderWith({ 'a.txt': 'old' }), ultra: true });
    const script = "return [await agent('a'), await agent('a'), await agent('b')].join()";
    playParts(model, { ...workflow({ script }), a: ['one', 'two'], b: [write('a.txt'), never] });
    await chat.say();
    await soon(() => requestsOf('b')[1]);
    const [run] = ((await chat.ask('delegated')) as { runs: string[] }).runs;
    expect(await chat.request('workflowStatus', run)).toMatchObject({ state: 'running' });
    await chat.ask('rewindFiles', ['go']);
    expect(await chat.finished()).toMatchObject({ state: 'stopped', counts: { done: 2, stopped: 1 } });
    expect([readFileSync(join(chat.root, 'a.txt'), 'utf8'), chat.reports()]).toEqual(['old', []]);

    playParts(model, { ...workflow({ resume: run }), b: ['three'] });
    await chat.say('again');
    expect(await chat.finished(1)).toMatchObject({ run, state: 'done', attempts: 2, total: 3 });
    const { text } = await soon(() => chat.reports()[0]);
    expect([text.endsWith('one,two,three'), requestsOf('a').length]).toEqual([true, 2]);
  });
});
