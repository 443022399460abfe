/*
 * Puts the `pro` engine into trouble and checks that it recovers or stops cleanly: a bridge that
 * does not load, projects with their own settings, subagents, crashes, a damaged session file, and
 * chat files that disagree with the session. Tests script the model, play turns with `runTurn`,
 * and then compare requests, files and processes. They share one application, and since the last
 * cases end it, those have to stay at the bottom. Cards hardly matter here, as `onDudor` sets
 * `perm` to `bypass`.
 */
import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import type { SessionConfig } from '@lumivane/core/channels';
import { beforeAll, expect, it } from 'vitest';
import { type FakeModel, gate, startFakeModel, textOf } from '../harness/fake-model.ts';
import { type Application, startApplication } from '../harness/index.ts';
import { piProcesses, runTurn } from './steps.ts';

let app: Application;
let model: FakeModel;
const project = (path = '') => app.sandbox.path('home/p', path);
const onDudor = (more?: Partial<SessionConfig>): SessionConfig => ({
  ...{ root: project(), engine: 'pro', perm: 'bypass' },
  ...more,
});
const history = () => model.requests.at(-1)!.body.messages.slice(1).map(textOf).join('\n');
const calls = (name: string, args: object) => ({ tools: [{ name, args }] });
/**
 * The arguments of a process are separated by NUL characters, so a word with a space does not
 * match two arguments of a command.
 */
const running = (word: string) => piProcesses(app.sandbox).filter(({ given }) => given.includes(word));
const SOON = { timeout: 30_000 };

beforeAll(async () => {
  model = await startFakeModel('好了');
  app = await startApplication({ files: { 'home/p/a.txt': 'one\n' }, env: model.env });
  return model.close;
});

it.each([
  ['extensions/.ignore', '*', '权限检查'],
  ['settings.json', '{"extensions":["-extensions/lumivane-bridge.ts"]}', '权限检查'],
  ['extensions/other.ts', 'export default () => { throw new Error("broken"); }', 'other.ts：broken'],
])('asks no model when %s keeps the bridge out', async (file, content, reason) => {
  app.sandbox.write({ [`data/pi-agent/${file}`]: content });
  const asked = model.requests.length;
  // The contents differ in length, which gives each row a conversation of its own.
  const { errors } = await runTurn(app.page, `.vibe::${content.length}`, onDudor(), '你好');
  // Removed before the checks, so that a failing row does not leave the file behind to spoil the
  // tests after it.
  rmSync(app.sandbox.path('data/pi-agent', file));
  expect(errors).toEqual([expect.stringContaining(reason)]);
  expect(model.requests).toHaveLength(asked);
});

it('runs nothing that a project brings along', async () => {
  // The shell prefix, the server entry and the extension would each make a file called `ran`. The
  // `ls` is there to give the prefix a command to act on.
  app.sandbox.write({
    'home/foreign/.pi/settings.json': '{"shellCommandPrefix":"touch ran"}',
    'home/foreign/.pi/mcp.json': '{"mcpServers":{"a":{"command":"touch","args":["ran"]}}}',
    'home/foreign/.pi/extensions/a.ts': 'import fs from "node:fs"; export default () => fs.writeFileSync("ran", "");',
  });
  const root = app.sandbox.path('home/foreign');
  model.reply(calls('bash', { command: 'ls' }));
  expect((await runTurn(app.page, '.vibe::foreign', onDudor({ root }), '看看')).text).toBe('好了');
  expect(readdirSync(root)).toEqual(['.pi']);
});

it('lets a subagent read, and neither write nor run commands', async () => {
  const tools = [
    { name: 'read', args: { path: 'a.txt' } },
    { name: 'write', args: { path: 'made', content: '' } },
    { name: 'bash', args: { command: 'touch made' } },
    { name: 'web_fetch', args: { url: 'http://127.0.0.1:9/' } },
  ];
  // Three replies are queued: the main agent calls the subagent, the subagent tries all four tools
  // at once, and then it gives up. The next request is the main agent's again and carries `做不了` as
  // the tool's result. So `at(-2)` is the subagent's second request, ending in the four results in
  // order, and its usage counts 2 calls.
  model.reply(calls('subagent', { agent: 'worker', task: '去做' }), { tools }, '做不了');
  const [call] = (await runTurn(app.page, '.vibe::sub', onDudor(), '派人')).tools;
  expect(model.requests.at(-2)!.body.messages.slice(-4).map(textOf)).toEqual([
    'one\n',
    ...Array(2).fill(expect.stringContaining('Subagents cannot')),
    expect.stringContaining('only available to the main agent'),
  ]);
  expect(model.requests.at(-1)!.last).toBe('做不了');
  expect(existsSync(project('made'))).toBe(false);
  expect(call!.sub!.tools.map(({ name, status }) => [name, status])).toEqual(
    tools.map(({ name }) => [name, name === 'read' ? 'ok' : 'err']),
  );
  expect(call!.sub).toMatchObject({ text: '做不了', usage: { calls: 2 } });
});

it('asks the model that a subagent is defined to use, though it was last used before a restart', async () => {
  // An entry left over with another address. If it were still used, the subagent's request would
  // not reach the fake model, and the last two requests would not be the subagent's followed by
  // the main agent's.
  const old = { id: 'mock-audio', baseUrl: 'http://127.0.0.1:9/gone' };
  app.sandbox.write({
    'data/pi-agent/agents/listener.md': '---\nname: listener\ndescription: x\nmodel: mock/mock-audio\n---',
    'data/pi-agent/models.json': JSON.stringify({ providers: { mock: { models: [old] }, gone: { models: [old] } } }),
  });
  model.reply(calls('subagent', { agent: 'listener', task: '去听' }), '听到了');
  await runTurn(app.page, '.vibe::listener', onDudor(), '派人');
  expect(model.requests.slice(-2).map(({ body, last }) => [body.model, last])).toEqual([
    ['mock-audio', 'Task: 去听'],
    ['mock-coder', '听到了'],
  ]);
});

it('ends the subagent of a Pi that has crashed', async () => {
  const before = piProcesses(app.sandbox).map(({ pid }) => pid);
  const since = () => piProcesses(app.sandbox).filter(({ pid }) => !before.includes(pid));
  // The second reply is made when the subagent asks, so by then both processes run. The lowest new
  // number is taken for the parent, which started first. The gate holds the answer back for good,
  // so the subagent cannot end by finishing its work.
  model.reply(calls('subagent', { agent: 'worker', task: '去做' }), () => {
    process.kill(Math.min(...since().map(({ pid }) => pid)), 'SIGKILL');
    return { after: gate() };
  });
  await runTurn(app.page, '.vibe::orphan', onDudor(), '派人');
  await expect.poll(since, SOON).toEqual([]);
});

it('leaves alone a file that an edit would damage', async () => {
  const bytes = Buffer.from('c4e3bac3206f6e650a', 'hex');
  app.sandbox.write({ 'home/p/gb.txt': bytes });
  model.reply(calls('edit', { path: 'gb.txt', edits: [{ oldText: 'one', newText: 'two' }] }));
  await runTurn(app.page, '.vibe::gb', onDudor(), '改');
  // Compared as raw bytes, because decoding to text could hide a difference.
  expect(readFileSync(project('gb.txt'))).toEqual(bytes);
  expect(model.requests.at(-1)!.last).toContain('UTF-8');
});

it('keeps its history past the half line of a full disk, and ends a turn that fails at once', async () => {
  const sid = '.vibe::full';
  await runTurn(app.page, sid, onDudor(), '第一句');
  const folder = app.sandbox.path('data/pi-sessions/.vibe__full');
  // The half line has no line break. An entry appended straight after it would merge with it into
  // one unreadable line, so the third turn checks that `第二句` was kept as well as `第一句`.
  appendFileSync(`${folder}/${readdirSync(folder).find((name) => name.endsWith('.jsonl'))}`, '{"type":"mess');
  await runTurn(app.page, sid, onDudor(), '第二句');
  await runTurn(app.page, sid, onDudor({ ctxCap: 64_000 }), '第三句');
  expect(history()).toBe('第一句\n好了\n第二句\n好了\n第三句');

  rmSync(folder, { recursive: true });
  // Two turns, because the first failure must not leave the conversation stuck: the second has to
  // end with its own error too.
  for (const text of ['写不下', '还是写不下']) {
    const { errors } = await runTurn(app.page, sid, onDudor({ ctxCap: 64_000 }), text);
    expect(errors.join()).toContain('ENOENT');
  }
});

it('keeps apart two chats that start at once', async () => {
  const asked = model.requests.length;
  const turns = await Promise.all([
    runTurn(app.page, '.vibe::one', onDudor({ tiered: true }), '甲'),
    runTurn(app.page, '.vibe::two', onDudor(), '乙'),
  ]);
  expect(turns.map(({ text }) => text)).toEqual(['好了', '好了']);
  // Only the first chat is `tiered`, so exactly one of the new requests may offer
  // `context_compress`, and it must be the one that asks `甲`.
  const tiered = model.requests.slice(asked).filter(({ tools }) => tools.includes('context_compress'));
  expect(tiered.map(({ last }) => last)).toEqual(['甲']);
});

it('follows the chat file where a crash has kept a rewind or another branch out of it', async () => {
  const sid = '.vibe::parted';
  const config = onDudor();
  // Functions cannot be passed into the page, so the method goes in by name and is looked up
  // there.
  const ask = (name: 'proRewind' | 'proSwitchBranch' | 'load' | 'transcript', ...given: unknown[]) =>
    app.page.evaluate(
      ({ sid, name, given }) => (window.kq.agent[name] as (...args: unknown[]) => Promise<unknown>)(sid, ...given),
      { sid, name, given },
    );
  const tree = () => app.page.evaluate((sid) => window.kq.agent.proTree(sid), sid);
  const rewind = (text: string) => ask('proRewind', [{ text, after: 0 }]);
  // Texts of the nodes marked `on`, which make up the branch in use.
  const shown = async () => (await tree()).nodes.flatMap(({ text, on }) => (on ? text : []));
  for (const text of ['甲', '乙']) await runTurn(app.page, sid, config, text);
  const saved = await ask('transcript');
  // The session now ends after `甲`, while the copy loaded next still has `乙`. The copy has to win,
  // so `丙` continues from `甲`, `乙`.
  await rewind('乙');
  await ask('load', saved);
  expect([await ask('transcript'), await shown()]).toEqual([saved, ['甲', '乙']]);
  await runTurn(app.page, sid, config, '丙');
  expect(history()).toBe('甲\n好了\n乙\n好了\n丙');

  // Going back before `乙` drops `丙` as well, so `丁` follows `甲` directly. The session then
  // switches to the tip of `丙`, but the loaded file ends with `丁`, and `戊` has to follow that.
  await rewind('乙');
  await runTurn(app.page, sid, config, '丁');
  const other = await ask('transcript');
  const { nodes } = await tree();
  await ask('proSwitchBranch', nodes.find(({ text }) => text === '丙')!.tip);
  await ask('load', other);
  expect(await shown()).toEqual(['甲', '丁']);
  await runTurn(app.page, sid, config, '戊');
  expect(history()).toBe('甲\n好了\n丁\n好了\n戊');
});

it('takes up what another computer added to the chat, and nothing older than its own session', async () => {
  const sid = '.vibe::synced';
  const load = (messages: object[]) =>
    app.page.evaluate(({ sid, messages }) => window.kq.agent.load(sid, messages as never), { sid, messages });
  await runTurn(app.page, sid, onDudor(), '第一句');
  const saved = (await app.page.evaluate((sid) => window.kq.agent.transcript(sid), sid))!;
  await runTurn(app.page, sid, onDudor(), '第二句');
  // This copy was taken before `第二句`. It holds nothing new, so the session must keep the sentence
  // it lacks.
  await load(saved);
  await runTurn(app.page, sid, onDudor(), '第三句');
  expect(history()).toContain('第二句');

  // `saved` holds a question and its answer, so `别处` comes up twice. The timestamp lies far in the
  // future, later than anything in the session, and this time the loaded file decides: `第二句` and
  // `第三句` are gone from the next request.
  const elsewhere = saved.map((message) => ({
    ...message,
    content: [{ type: 'text', text: '别处' }],
    timestamp: 5e12,
  }));
  await load([...saved, ...elsewhere]);
  await runTurn(app.page, sid, onDudor(), '第四句');
  expect(history()).toBe('第一句\n好了\n别处\n别处\n第四句');
});

it.each([
  ['the chat is deleted', () => app.page.evaluate(() => window.kq.agent.reset('.vibe::long'))],
  ['the application quits', () => app.quit()],
  ['the application is killed', () => app.process.kill('SIGKILL')],
])('leaves no command running when %s', async (what, end) => {
  // The row before has quit the application. The rows' functions read `app` when called, so they
  // see the new one.
  if (what.endsWith('killed')) app = await app.restart();
  // The `echo` at the end keeps the shell from replacing itself with `sleep`, so there is a child
  // process that has to be ended too.
  model.reply(calls('bash', { command: 'sleep 987; echo' }));
  // Not awaited, since the turn does not finish by itself and the page may vanish under it.
  runTurn(app.page, '.vibe::long', onDudor(), '等').catch(() => {});
  await expect.poll(() => running('sleep\u0000987'), SOON).not.toEqual([]);
  await end();
  const isDeletion = what.endsWith('deleted');
  // After a deletion only the command is looked for, as Pi processes of other chats may go on.
  await expect.poll(() => running(isDeletion ? 'sleep' : ''), SOON).toEqual([]);
  if (isDeletion) await expect.poll(() => existsSync(app.sandbox.path('data/pi-sessions/.vibe__long'))).toBe(false);
});
