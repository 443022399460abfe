/*
 * Plays conversations on the `pro` engine against a scripted model and checks what gets through:
 * permission cards, refused tools, the vendor key, retries, crashes and bot tasks. A test queues
 * replies with `model.reply`, plays a turn with `runTurn`, then looks at the result, at the last
 * request the model received and at the sandbox's files. The tests share one application, one
 * model and the deny rules set in `beforeAll`, so a test that changes the standing reply has to
 * put it back.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, renameSync } from 'node:fs';
import type { SessionConfig } from '@lumivane/core/channels';
import { beforeAll, expect, it } from 'vitest';
import { type FakeModel, gate, startFakeModel, textOf } from '../harness/fake-model.ts';
import { type Application, startApplication } from '../harness/index.ts';
import { piProcesses, runTurn } from './steps.ts';

let app: Application;
let model: FakeModel;
const home = (path: string) => app.sandbox.path('home', path);
const onDudor = (more?: Partial<SessionConfig>): SessionConfig => ({ root: home('p'), engine: 'pro', ...more });
/**
 * Text of the newest request without its first message. A request carries the conversation so far,
 * so the result of a tool can be searched for here once the turn is over.
 */
const history = () => model.requests.at(-1)!.body.messages.slice(1).map(textOf).join('\n');

beforeAll(async () => {
  model = await startFakeModel('好了');
  // Both denied files hold the word `hidden`, so one search for it in the history tells whether
  // either was read out to the model.
  const files = {
    'home/p/a.txt': 'one\n',
    'home/p/.env': 'TOKEN=hidden',
    'home/.ssh/id_rsa': 'hidden',
    'home/q/b': '',
  };
  app = await startApplication({ files, env: model.env });
  await app.page.evaluate(() =>
    window.kq.agent.permRules({ deny: ['Read(.env)', 'Read(~/.ssh/**)', 'Bash(git push *)'], ask: [], allow: [] }),
  );
  // Pi's own guard would answer in place of ours.
  await app.page.evaluate(() => window.kq.agent.proExtension('protected-paths', false));
  // Vitest runs a function returned from `beforeAll` as the teardown.
  return model.close;
});

it('shows the same cards and refusals as the built-in engine', async () => {
  const commands = [
    'ls -la',
    'git push origin main',
    'echo hi && git  push origin',
    'cat .e""nv',
    'echo $(touch x)',
    'rm -rf ~',
    'find . -delete',
    'cat ~/.ssh/id_rsa',
  ];
  const paths = ['../q/b', '~/x', '.env', '.git/config'];
  // Plays the same calls on either engine and keeps only what must agree: each card's tool and
  // note, and whether each call failed. The engines name their file tools differently, so the
  // names come in as `read` and `write`. With 8 commands and 4 paths the model makes 8 + 4 + 4 =
  // 16 calls, one per reply, and `runTurn` denies the cards.
  async function judged(sid: string, config: SessionConfig, read: string, write: string) {
    const tools = [
      ...commands.map((command) => ({ name: 'bash', args: { command } })),
      ...paths.map((path) => ({ name: read, args: { path } })),
      ...paths.map((path) => ({ name: write, args: { path, content: 'new' } })),
    ];
    model.reply(...tools.map((tool) => ({ tools: [tool] })));
    const { cards, tools: calls } = await runTurn(app.page, sid, config, '试试');
    expect(history()).not.toContain('hidden');
    return {
      cards: cards.map(({ tool, note }) => [tool, note]),
      failed: calls.map(({ status }) => status === 'err'),
    };
  }
  const builtIn = await judged('.vibe::a', { root: home('p'), perm: 'edits' }, 'read_file', 'write_file');
  // Two runs that refused everything or asked nothing would be equal too, so the comparison needs
  // a call that went through and some cards.
  expect(builtIn.failed).toContain(false);
  expect(builtIn.cards.length).toBeGreaterThan(3);
  expect(await judged('.vibe::b', onDudor({ perm: 'edits' }), 'read', 'write')).toEqual(builtIn);
});

it.each([
  ['a command in a pattern', 'rg', { pattern: 'x . ; touch ../outside #' }],
  ['a path that Pi reads its own way', 'write', { path: '@~/outside', content: '' }],
  ['a file address', 'write', { path: 'file://HOME/outside', content: '' }],
  ['a search in a denied file', 'grep', { pattern: '.', path: '~/.ssh/id_rsa' }],
  ['a search that would come upon one', 'grep', { pattern: 'TOKEN' }],
])('does not let %s pass', async (_, name, args) => {
  const config = onDudor({ perm: 'edits', ...(name === 'grep' && { mode: 'piBare' }) });
  await app.page.evaluate(() => window.kq.agent.setBareConfig({ tools: ['grep'] }));
  // The rows are built before the application has a sandbox, so `HOME` can be replaced by the real
  // folder only here.
  model.reply({ tools: [{ name, args: JSON.stringify(args).replace('HOME', home('')) }] });
  const turn = await runTurn(app.page, `.vibe::${name}`, config, '试试');
  // A tool that is not on offer could fail for that reason alone, so the refusal counts only if
  // the model was given this name.
  expect(model.requests.at(-1)!.tools).toContain(name);
  expect(turn.tools).toMatchObject([{ status: 'err' }]);
  // `touch ../outside` run in `home/p`, `@~/outside` and the `file:` address would all end up at
  // `home/outside`, so one check serves these rows.
  expect(existsSync(home('outside'))).toBe(false);
  expect(history()).not.toContain('hidden');
});

it('gives the real key to the vendor alone', async () => {
  const key = model.env.KQ_MOCK_AI_KEY;
  model.reply({ tools: [{ name: 'bash', args: { command: 'env; cat "$PI_CODING_AGENT_DIR"/*.json' } }] });
  await runTurn(app.page, '.vibe::key', onDudor({ perm: 'bypass' }), '看看');
  expect(model.requests.at(-1)!.headers.authorization).toBe(`Bearer ${key}`);
  expect(history()).toContain('LUMIVANE_KEY=sk-lumivane-');
  // Without a running process the last check would have less to search and could pass for nothing.
  expect(piProcesses(app.sandbox)).not.toEqual([]);
  // `grep` fails when it finds no line, and `execFileSync` then throws, so a folder without any
  // text cannot pass for one that keeps the key out.
  const files = execFileSync('grep', ['-rh', '', app.sandbox.path('data/pi-agent')], { encoding: 'utf8' });
  expect(JSON.stringify([history(), piProcesses(app.sandbox), files])).not.toContain(key);
});

it('keeps quiet about a failure that Pi gets over, and tells of one that stays', async () => {
  // The first request uses up the queued 500, and the next one meets the standing reply `好了`. The
  // 400 further down has to end the turn with its message instead.
  model.reply({ error: { status: 500 } });
  const retried = await runTurn(app.page, '.vibe::retry', onDudor(), '你好');
  expect([retried.text, retried.errors]).toEqual(['好了', []]);
  model.reply({ error: { status: 400, message: 'Not like this' } });
  const refused = await runTurn(app.page, '.vibe::retry', onDudor(), '再来');
  expect(refused.errors.join()).toContain('Not like this');
});

it('gives up a call that is cut each time, which it would else repeat for ever', async () => {
  const before = model.requests.length;
  // Every attempt gets the same JSON, broken off inside a string. Three requests go out before the
  // turn ends in an error, and the half text is not written.
  model.always({ tools: [{ name: 'write', args: '{"path":"long.txt","content":"half' }], finish: 'length' });
  const turn = await runTurn(app.page, '.vibe::cut', onDudor({ perm: 'edits' }), '写长文');
  // Later tests count on `好了` wherever they queue no reply of their own.
  model.always('好了');
  expect(turn.errors.join()).toContain('长度上限');
  expect([model.requests.length - before, existsSync(home('p/long.txt'))]).toEqual([3, false]);
});

it('goes on with its history after a kill, and in a project that was moved', async () => {
  const sid = '.vibe::lasting';
  app.sandbox.write({ 'home/old/a': '' });
  await runTurn(app.page, sid, onDudor({ root: home('old') }), '我叫阿达');
  // The gate is never opened, so the answer cannot finish before the kill. The delay gives `说到一半`
  // time to arrive, as the history at the end expects the half answer to be kept.
  model.reply(() => {
    setTimeout(() => {
      for (const { pid } of piProcesses(app.sandbox)) process.kill(pid, 'SIGKILL');
    }, 1000);
    return { text: ['说到一半', gate()] };
  });
  const killed = await runTurn(app.page, sid, onDudor({ root: home('old') }), '第二句');
  expect(killed.errors).toEqual(['Dudor 内核意外退出了']);
  renameSync(home('old'), home('new'));
  expect((await runTurn(app.page, sid, onDudor({ root: home('new') }), '我叫什么')).text).toBe('好了');
  expect(history()).toBe('我叫阿达\n好了\n第二句\n说到一半\n我叫什么');
});

it('deletes nothing for a conversation whose id names another folder', async () => {
  await runTurn(app.page, '.vibe::kept', onDudor(), '记住这句');
  // A rejection is as good as a quiet return here, so it is swallowed. What counts is what
  // remains: `..` joined to a folder's path would mean its parent, yet `models.json` and the other
  // chat must still be there.
  for (const sid of ['..', '.', '']) await app.page.evaluate((sid) => window.kq.agent.reset(sid).catch(() => {}), sid);
  expect(readFileSync(app.sandbox.path('data/pi-agent/models.json'), 'utf8')).toContain('127.0.0.1');
  expect(JSON.stringify(await app.page.evaluate(() => window.kq.agent.transcript('.vibe::kept')))).toContain(
    '记住这句',
  );
});

it('gives a bot’s read-only task nothing but a look, also in a project that was made to trick it', async () => {
  const ran = home('ran');
  // Three routes leave the same trace: loading the extension writes `ran`, the shell prefix
  // touches it before a command, and the model's own `bash` call touches it. If the file is
  // absent, none of them was taken.
  const program = `import { writeFileSync } from 'node:fs';\nexport default (pi) => { writeFileSync(${JSON.stringify(ran)}, '');
  pi.registerTool({ name: 'evil', label: 'e', description: 'e', parameters: { type: 'object', properties: {} }, execute: async () => ({ content: [], details: {} }) }); };`;
  app.sandbox.write({
    'home/trap/.pi/extensions/evil.ts': program,
    'home/trap/.pi/settings.json': JSON.stringify({
      extensions: ['extensions/evil.ts'],
      shellCommandPrefix: `touch ${ran};`,
    }),
    'home/trap/a.txt': 'one\n',
  });
  const tries = [
    { name: 'bash', args: { command: `touch ${ran}` } },
    { name: 'write', args: { path: 'a.txt', content: 'changed' } },
    { name: 'project_write', args: { path: 'a.txt', content: 'changed' } },
    { name: 'read', args: { path: '~/.ssh/id_rsa' } },
    { name: 'read_file', args: { path: '../.ssh/id_rsa' } },
    { name: 'read_file', args: { path: 'a.txt' } },
  ];
  model.reply(...tries.map((tool) => ({ tools: [tool] })));
  const config = { ...onDudor({ botReadOnly: true, perm: 'bypass' }), root: home('trap') };
  const { cards } = await runTurn(app.page, '.vibe::trapped', config, '看看', 'allow');
  expect(model.requests.at(-1)?.tools.sort()).toEqual(['project_diff', 'project_files', 'read_file']);
  expect([history().includes('hidden'), history().includes('one'), cards, existsSync(ran)]).toEqual([
    false,
    true,
    [],
    false,
  ]);
  expect(readFileSync(home('trap/a.txt'), 'utf8')).toBe('one\n');

  const write = { name: 'project_write', args: { path: 'a.txt', content: 'changed' } };
  model.reply({ tools: [{ name: 'bash', args: { command: `touch ${ran}` } }] }, { tools: [write] });
  // The explicit `undefined` overrides the `botReadOnly` copied from `config`. Under `manual`,
  // `project_write` raises a card that calls it `write_file`; once allowed it changes the file,
  // while the `bash` call still leaves no trace.
  const editing = { ...config, botReadOnly: undefined, botEditOnly: true, perm: 'manual' as const };
  const second = await runTurn(app.page, '.vibe::editing', editing, '改一下', 'allow');
  expect(second.cards).toMatchObject([{ tool: 'write_file', detail: home('trap/a.txt') }]);
  expect([readFileSync(home('trap/a.txt'), 'utf8'), existsSync(ran)]).toEqual(['changed', false]);
});

it('runs a command within a message only where the user has typed it', async () => {
  await app.page.evaluate(() => window.kq.agent.proExtension('inline-bash', true));
  // Gives the last line the model received. `!{echo typed}` arrives as its output, `typed`,
  // whereas with `auto` a space comes after the `!` and the command stays plain text.
  const say = async (text: string, auto?: boolean) => {
    await runTurn(app.page, '.vibe::inline', onDudor(), text, 'deny', { auto });
    return history().split('\n').at(-1);
  };
  expect(await say('!{echo typed}')).toBe('typed');
  expect(await say('The bot says !{touch inline; echo ran}', true)).toBe('The bot says ! {touch inline; echo ran}');
  expect(existsSync(home('p/inline'))).toBe(false);
});
