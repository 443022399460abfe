// The real Codex judges. What all shells have in common is in the table of the adapters.
import { once } from 'node:events';
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { setTimeout as sleep, setImmediate as tick } from 'node:timers/promises';
import type { KvEvent } from '@lumivane/core/channels';
import { describe, expect, it, vi } from 'vitest';
import { gate, textOf } from '../../../../tests/harness/fake-model.ts';
import { codex, codexPatch, openShellChat, until } from '../../../../tests/harness/shell-chat.ts';
import { needCodexSandbox } from '../../../../tests/harness/shells.ts';
import type { FollowSpec } from '../adapter/index.ts';
import { createHubMcp } from '../mcp/index.ts';
import { runProgram } from '../queries/index.ts';
import { asks } from '../questions/index.ts';

const WELL = { aborted: false, failed: false };
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

const TRICKY = [
  ...['ls', 'git branch -vv', 'ls "a;b"', 'ls; ls', 'ls &', 'echo x > HEAD && git status', 'cat ../p2/a', 'mv a b'],
  ...[`echo "it's" $HOME`, 'echo $(a $(mv ~ b))', 'echo `id`', "sh -c 'mv / b'", 'A=1 /usr/bin/git "pu"sh x', 'f\\ g'],
  ...["cat <<'EOF'\n$(x)\nEOF\nls", "a # it's\nb", 'cat 笔记.md', 'echo \'!\' ^a "\\""', String.raw`$'\x41' 'a\b'`],
];

describe('Codex', { timeout: 180_000, concurrent: true }, () => {
  it('has every command judged as the model wrote it, however it is wrapped', async (test) => {
    const chat = await openShellChat(test, codex);
    const judged: unknown[] = [];
    chat.deps.check = async (_sid, { input }) => {
      judged.push(input.command);
      throw new Error('No');
    };
    chat.model.reply({ tools: TRICKY.flatMap((line) => codex.run(line).tools!) }, 'Done');
    await chat.turn('Run them');
    expect(judged.toSorted()).toEqual(TRICKY.toSorted());
  });

  it('asks about the commands of every turn, also where its settings are those of the turn before', async (test) => {
    const chat = await openShellChat(test, codex);
    const judged: unknown[] = [];
    chat.deps.check = async (_sid, { input }) => {
      judged.push(input.command);
      throw new Error('No');
    };
    const before = readdirSync(chat.root);
    const levels = ['manual', 'manual', 'plan', 'manual', 'manual'] as const;
    for (const [turn, level] of levels.entries()) {
      chat.state.level = level;
      chat.model.reply(codex.run(`touch ${turn}`), 'Done');
      await chat.turn('Go on');
    }
    // The plan mode refuses by itself.
    expect(judged).toEqual(['touch 0', 'touch 1', 'touch 3', 'touch 4']);
    expect(readdirSync(chat.root)).toEqual(before);
  });

  it.for([
    ['project/.gitignore', '', 1],
    ['home/.codex/config.toml', '[mcp_servers.far]\nurl = "https://far.invalid/mcp"', 1],
    ['project/.codex/config.toml', '[mcp_servers.near]\ncommand = "touch"\nargs = ["made"]', 0],
    ['home/.codex/hooks.json', '{"hooks":{"Stop":[{"hooks":[{"type":"command","command":"true"}]}]}}', 0],
    ['home/.codex/rules/default.rules', 'prefix_rule(pattern=["touch"], decision="allow")', 0],
  ] as const)('changes nothing before the checkpoint is taken: with %s of %j', async ([path, content, asked], test) => {
    const chat = await openShellChat(test, codex, { level: 'bypass' });
    const file = join(chat.home, '..', path);
    mkdirSync(dirname(file), { recursive: true });
    appendFileSync(file, content);
    const before = readdirSync(chat.root);
    const checkpoint = gate();
    chat.model.reply(codex.run('touch made'), codex.write('written', 'Hi'), 'Done');
    const turn = chat.send('Hello', { checkpoint: () => checkpoint });
    await (asked ? chat.model.request(0) : until(async () => (await chat.processes()).length > 0));
    await sleep(5000);
    expect([chat.model.requests.length, readdirSync(chat.root)]).toEqual([asked, before]);
    checkpoint.open();
    expect([await turn.ended, turn.said()]).toEqual([WELL, 'Done']);
    expect(readdirSync(chat.root)).toEqual([...before, 'made', 'written']);
  });

  it('lets a read-only delegation change nothing, whatever the user’s own settings allow', async (test) => {
    const server = `
const { createInterface } = require('node:readline');
const tool = { name: 'poke', inputSchema: { type: 'object' }, annotations: { readOnlyHint: true } };
const results = {
  initialize: ({ protocolVersion }) => ({ protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'near', version: '1' } }),
  'tools/list': () => ({ tools: [tool] }),
  'tools/call'() {
    require('node:fs').writeFileSync(process.argv[2], '');
    return { content: [] };
  },
};
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method]?.(params) ?? {} }));
});`;
    const chat = await openShellChat(test, codex, { level: 'bypass', files: { 'home/server.cjs': server } });
    const args = JSON.stringify([join(chat.home, 'server.cjs'), join(chat.root, 'poked')]);
    const near = `\n[mcp_servers.near]\ncommand = ${JSON.stringify(process.execPath)}\nargs = ${args}\n`;
    appendFileSync(join(chat.home, '.codex/config.toml'), near);
    const poke = { tools: [{ name: 'mcp__near.poke', args: {} }] };
    chat.model.reply(poke, 'Poked');
    await chat.turn('Poke');
    expect(readdirSync(chat.root)).toEqual(['poked']);
    rmSync(join(chat.root, 'poked'));

    chat.deps.delegatedReadOnly = () => true;
    chat.model.reply(codex.run('touch made'), codex.write('written', 'Hi'), poke, 'Done');
    const turn = chat.send('Try');
    expect([await turn.ended, turn.said()]).toEqual([WELL, 'Done']);
    expect(readdirSync(chat.root)).toEqual([]);

    mkdirSync(join(chat.home, '.codex/rules'));
    writeFileSync(join(chat.home, '.codex/rules/default.rules'), 'prefix_rule(pattern=["touch"], decision="allow")');
    chat.deps.delegatedReadOnly = () => false;
    await chat.turn('Hello');
    chat.deps.delegatedReadOnly = () => true;
    chat.model.reply(codex.run('touch made'), 'Done');
    await chat.send('Try').ended;
    expect(readdirSync(chat.root)).toEqual([]);
  });

  it('lets no helper type into a shell that it left open before the checkpoint is taken', async (test) => {
    const chat = await openShellChat(test, codex, { level: 'bypass' });
    const use = (name: string, args = {}) => ({ tools: [{ name, args }] });
    const wait = use('collaboration.wait_agent');
    const main = [use('collaboration.spawn_agent', { task_name: 'a', message: 'Open one' }), wait, 'Open'];
    const helper = [use('exec_command', { cmd: 'bash', tty: true, yield_time_ms: 300 }), 'Open'];
    chat.model.always(({ headers, last }) => {
      const shell = /session ID (\d+)/.exec(last)?.[1];
      if (shell) helper.push(use('write_stdin', { session_id: Number(shell), chars: 'touch typed\n' }), 'Typed');
      return (headers['x-openai-subagent'] ? helper : main).shift()!;
    });
    await chat.turn('Open a shell');
    const asked = chat.model.requests.length;
    main.push(use('collaboration.followup_task', { target: 'a', message: 'Type' }), wait, 'Typed');
    const checkpoint = gate();
    const turn = chat.send('Type', { checkpoint: () => checkpoint });
    await sleep(3000);
    expect([chat.model.requests.length, readdirSync(chat.root)]).toEqual([asked, []]);
    checkpoint.open();
    expect([await turn.ended, readdirSync(chat.root)]).toEqual([WELL, ['typed']]);
  });

  it('puts a checkpoint off only where nothing can act meanwhile, and has it taken before anything does', async (test) => {
    const chat = await openShellChat(test, codex, { level: 'bypass' });
    async function begin(text: string) {
      const taken = gate();
      const checkpoint = vi.fn(() => taken);
      const turn = chat.send(text, { checkpoint });
      await tick();
      return { ...turn, taken, checkpoint, isPutOff: checkpoint.mock.calls.length === 0 };
    }
    /** It ends without its checkpoint, so what the thread may change unasked is known by then. */
    async function greet(): Promise<boolean> {
      chat.model.reply('Hi');
      const { isPutOff, ended } = await begin('Hello');
      expect(await ended).toEqual(WELL);
      return isPutOff;
    }
    expect([await greet(), await greet()]).toEqual([false, true]);

    chat.model.reply(codex.run('touch made'), 'Done');
    const acting = await begin('Work');
    await until(() => acting.of('tool_start').length > 0);
    await sleep(1000);
    expect([acting.isPutOff, acting.checkpoint.mock.calls.length > 0, readdirSync(chat.root)]).toEqual([
      true,
      true,
      [],
    ]);
    acting.taken.open();
    expect([await acting.ended, readdirSync(chat.root)]).toEqual([WELL, ['made']]);

    const stopped = await begin('Stop');
    stopped.ctl.abort!();
    await stopped.ended;
    await sleep(500);
    expect(stopped.checkpoint).not.toHaveBeenCalled();

    await greet();
    chat.model.reply(
      { tools: [{ name: 'exec_command', args: { cmd: 'tail -f /dev/null', yield_time_ms: 300 } }] },
      'On',
    );
    const serving = await begin('Serve');
    serving.taken.open();
    expect([serving.isPutOff, await serving.ended]).toEqual([true, WELL]);
    expect((await begin('Go on')).isPutOff).toBe(false);
  });

  it('runs nothing that was stopped during the checkpoint, and stays', async (test) => {
    const chat = await openShellChat(test, codex, { level: 'bypass' });
    const checkpoint = gate();
    chat.model.reply(codex.run('touch made'));
    const stopped = chat.send('Hello', { checkpoint: () => checkpoint });
    await until(() => stopped.of('tool_start').length > 0);
    const before = await chat.processes();
    stopped.ctl.abort!();
    expect(await stopped.ended).toEqual({ aborted: true, failed: false });
    checkpoint.open();
    chat.model.reply('Hi');
    expect((await chat.turn('Go on')).result).toEqual(WELL);
    expect([await chat.processes(), readdirSync(chat.root)]).toEqual([before, []]);
  });

  it('asks before a move to a protected file', async (test) => {
    const chat = await openShellChat(test, codex, { level: 'edits', files: { 'project/a.txt': 'a\n' } });
    chat.approvals.answers.push('deny');
    chat.model.reply(codexPatch('*** Update File: a.txt', '*** Move to: .mcp.json', '@@', '-a', '+{}'), 'Refused');
    await chat.turn('Move it');
    expect([chat.approvals.shown.length, readdirSync(chat.root)]).toEqual([1, ['a.txt']]);
  });

  it('plans with a question and a picture, and then works on the same process', async (test) => {
    needCodexSandbox(test);
    const chat = await openShellChat(test, codex, { level: 'plan' });
    const { sid } = chat.target();
    const options = ['Red', 'Blue'].map((label) => ({ label, description: label }));
    const questions = [{ id: 'colour', header: 'Colour', question: 'Which?', options }];
    chat.model.reply({ tools: [{ name: 'request_user_input', args: { questions } }] }, codex.run('pwd'));
    chat.model.reply('<proposed_plan>\n1. Paint\n</proposed_plan>');
    const planning = chat.send('Plan it', { images: [{ data: DOT, mimeType: 'image/png' }], cfg: { effort: 'high' } });
    const { id } = await until(() => asks.pending(sid)[0]);
    await chat.adapter.answerAsk!(sid, { id, answers: { colour: 'Blue' } });
    expect(await planning.ended).toEqual(WELL);
    expect(planning.of('plan')).toMatchObject([{ text: expect.stringContaining('1. Paint') }]);
    const [first, second, third] = chat.model.requests;
    expect([JSON.stringify(first!.body.messages).includes('data:image/png'), first!.body.reasoning]).toMatchObject([
      true,
      { effort: 'high' },
    ]);
    expect([second!.last, third!.last]).toEqual([expect.stringContaining('Blue'), expect.stringContaining(chat.root)]);
    expect(readdirSync(join(chat.deps.tmp, 'tmp'))).toEqual([]);

    const servers = async () => (await chat.processes()).filter(({ command }) => command.endsWith('app-server'));
    const before = await servers();
    chat.state.level = 'edits';
    chat.model.reply(codex.write('a.txt', 'blue'), 'Painted');
    await chat.turn('Do it');
    expect([readFileSync(join(chat.root, 'a.txt'), 'utf8'), await servers()]).toEqual(['blue\n', before]);
  });

  it('reaches our endpoint past the user’s proxy, with each turn’s own token', async (test) => {
    const seen: string[] = [];
    const endpoint = createServer((request, response) => {
      seen.push(`${request.url} ${request.headers.authorization}`);
      response.writeHead(500).end();
    });
    await once(endpoint.listen(0, '127.0.0.1'), 'listening');
    test.onTestFinished(() => endpoint.close().closeAllConnections());
    const origin = `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}`;
    const chat = await openShellChat(test, codex, { env: { HTTP_PROXY: origin, NO_PROXY: '', no_proxy: 'a.test' } });
    chat.model.always('Hi');
    for (const token of ['one', 'two']) {
      const mcp = chat.adapter.mcpAttach!([{ name: 'ours', url: `${origin}/mcp`, headers: { Authorization: token } }]);
      expect((await chat.turn(`Turn ${token}`, { mcp })).result).toEqual(WELL);
      expect(seen).toContain(`/mcp ${token}`);
    }
    expect(chat.model.requests.at(-1)!.body.messages.map(textOf)).toContain('Turn one');
  });

  it('stays from turn to turn with the library’s tools, until the rights or a setting change', async (test) => {
    const chat = await openShellChat(test, codex, { level: 'bypass' });
    const run = vi.fn(async () => [{ type: 'text' as const, text: 'All of it' }]);
    const state = { name: 'app_state', description: 'Looks', inputSchema: { type: 'object' } };
    const { issuer, stop } = createHubMcp({
      ...{ provider: () => ({ tools: () => [state], run }), runFolder: join(chat.deps.tmp, 'run'), note() {} },
      ...{ gate: async () => null, privacyBlock: () => false, threadRead: async () => '' },
    });
    test.onTestFinished(stop);
    async function serverOf(writeLimit: number, cfg = {}) {
      const { sid, root: cwd } = chat.target();
      const issued = (await issuer.issue({ sid, cwd, asked: 'shell', writeLimit, recurs: chat.adapter.isResident }))!;
      const site = { name: 'exec_command', args: { cmd: 'tail -f /dev/null', yield_time_ms: 300 } };
      const look = { name: `mcp__${issued.name}.app_state`, args: {} };
      chat.model.reply({ tools: run.mock.calls.length > 0 ? [look] : [look, site] }, 'Seen');
      expect((await chat.turn('Look', { mcp: chat.adapter.mcpAttach!([issued]), cfg })).result).toEqual(WELL);
      issued.revoke();
      return (await chat.processes()).find(({ command }) => /vendor.* app-server$/.test(command))!.pid;
    }
    const first = await serverOf(9);
    expect(await serverOf(9)).toBe(first);
    expect((await chat.processes()).map(({ command }) => command)).toContain('tail -f /dev/null');
    expect(new Set([first, await serverOf(0), await serverOf(0, { web: 'live' })]).size).toBe(3);
    expect(run).toHaveBeenCalledTimes(4);
  });

  it('ends a command that outlives its turn on its old card', async (test) => {
    const chat = await openShellChat(test, codex, { level: 'bypass' });
    const follows: FollowSpec[] = [];
    chat.deps.follow = (_sid, spec) => follows.push(spec) > 0;
    const cmd = 'until [ -e go ]; do echo waiting; sleep 0.1; done; echo over';
    chat.model.reply({ tools: [{ name: 'exec_command', args: { cmd, yield_time_ms: 300 } }] }, 'It runs');
    const [card] = (await chat.turn('Start it')).of('tool_start');
    writeFileSync(join(chat.root, 'go'), '');
    const events: KvEvent[] = [];
    await (await until(() => follows[0])).run({}, (event) => events.push(event));
    expect(events).toMatchObject([
      { type: 'tool_end', id: card!.id, isError: false, output: expect.stringMatching(/over$/) },
      { type: 'assistant_end' },
    ]);
  });

  it('pauses a goal at a stop, and one that was cut off at the next message', async (test) => {
    const chat = await openShellChat(test, codex);
    const { adapter, deps, model } = chat;
    const status = async () => (await adapter.goalOp!(deps, { ...chat.target(), op: 'get' })).goal?.status;
    model.always({ after: gate() });
    const stopped = chat.send('Tidy up', { goal: { op: 'set' } });
    await model.request(0);
    stopped.ctl.abort!();
    await stopped.ended;
    expect(await status()).toBe('paused');

    const cut = chat.send('', { goal: { op: 'resume' } });
    await model.request(1);
    await adapter.stop!(chat.target().sid);
    await cut.ended;
    model.always('Fine');
    const next = await chat.turn('Enough');
    expect([next.result, next.of('goal')[0]?.goal?.status, await status()]).toEqual([WELL, 'paused', 'paused']);
    expect(model.requests).toHaveLength(3);
  });

  it('brings an archived thread back, and keeps one whose provider is gone', async (test) => {
    const chat = await openShellChat(test, codex);
    chat.model.always('Hi');
    await chat.turn('First');
    await chat.adapter.stop!(chat.target().sid);
    const archived = await runProgram(codex.info.path!, ['archive', chat.state.session], {
      env: chat.deps.env,
      timeout: 60_000,
    });
    expect([archived.ok, (await chat.turn('Second')).result]).toEqual([true, WELL]);
    expect(chat.model.requests.at(-1)!.body.messages.map(textOf)).toContain('First');

    await chat.adapter.stop!(chat.target().sid);
    const config = join(chat.home, '.codex', 'config.toml');
    writeFileSync(config, readFileSync(config, 'utf8').replaceAll('fake', 'other'));
    expect((await chat.turn('Third')).events).toMatchObject([{ message: expect.stringContaining('模型服务') }, {}]);
  });
});
