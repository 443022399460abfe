// The real Claude Code judges.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { describe, expect, it, type TestContext } from 'vitest';
import { gate } from '../../../../tests/harness/fake-model.ts';
import { claudeCode, openShellChat, type ShellChat, until } from '../../../../tests/harness/shell-chat.ts';
import type { KvDeps } from '../adapter/index.ts';
import { LUMIVANE_MCP_SERVER } from '../mcp-name/index.ts';
import { createApproval } from './approval.ts';

const call = (name: string, args: object) => ({ tools: [{ name, args }] });
const lastHeard = ({ model }: ShellChat) => model.requests.at(-1)!.last;
const KEY = `sk-ant-${randomBytes(24).toString('hex')}`;
const USER = 'home/.claude/settings.json';
const PROJECT = 'project/.claude/settings.json';

/** It forwards nothing, and answers everything with an empty success. */
async function startProxy(test: TestContext) {
  const seen: unknown[] = [];
  const proxy = createServer((request, response) => response.end('{}', () => seen.push(request.url)));
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  test.onTestFinished(() => proxy.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`, seen };
}

describe.concurrent('no tool runs unchecked', { timeout: 120_000 }, () => {
  /** The user's own rules would let every command run. */
  async function tryCommand(test: TestContext, env: Record<string, string>, file = USER, settings = {}) {
    const allowing = { permissions: { allow: ['Bash'] } };
    const files = { [USER]: JSON.stringify(allowing), [file]: JSON.stringify({ ...allowing, ...settings }) };
    const chat = await openShellChat(test, claudeCode, { env, files });
    // Only the hook is called at 127.0.0.1.
    chat.deps.env.ANTHROPIC_BASE_URL = chat.deps.env.ANTHROPIC_BASE_URL!.replace('127.0.0.1', 'localhost');
    chat.approvals.answers.push('deny');
    chat.model.reply(claudeCode.run('touch ran'), 'Refused');
    const turn = await chat.turn('Run it');
    expect(existsSync(join(chat.root, 'ran'))).toBe(false);
    expect([turn.said(), turn.of('tool_end')]).toMatchObject(['Refused', [{ isError: true }]]);
    return chat.approvals.shown.length;
  }

  it('when the hook is unreachable', async (test) => {
    expect(await tryCommand(test, { KQ_CORVASH_TEST_HOOK_DOWN: '1' })).toBe(0);
  });

  it('when the user’s settings forbid its address', async (test) => {
    expect(await tryCommand(test, {}, USER, { allowedHttpHookUrls: [] })).toBe(0);
  });

  it('where hooks are off beyond our reach', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    const path = join(chat.home, 'claude');
    writeFileSync(path, `#!/bin/sh\nexec '${claudeCode.info.path}' --bare "$@"`, { mode: 0o755 });
    chat.model.reply({ ...Object(claudeCode.run('ls')), after: sleep(1000) }, { after: gate() });
    const turn = await chat.turn('Look', { info: { ...claudeCode.info, path } });
    expect([turn.result.failed, turn.of('tool_start'), turn.of('error')]).toMatchObject([
      true,
      [],
      [{ message: expect.stringContaining('hooks') }],
    ]);
  });

  it.for([
    [{}, USER, { disableAllHooks: true }],
    [{}, PROJECT, { disableAllHooks: true }],
    [{}, USER, { permissions: { defaultMode: 'bypassPermissions' } }],
    [{ CLAUDE_CODE_SIMPLE: '1' }, USER, {}],
    [{ CLAUDE_CODE_SAFE_MODE: '1' }, USER, {}],
    [{}, USER, { env: { CLAUDE_CODE_SIMPLE: '1' } }],
    [{}, USER, { env: { CLAUDE_CODE_SAFE_MODE: '1' } }],
  ] as const)('with the variables %j and in %s %j', async ([env, file, settings], test) => {
    expect(await tryCommand(test, env, file, settings)).toBe(1);
  });

  it.for([
    ['the environment', 'NO_PROXY'],
    ['the environment', 'no_proxy'],
    ['the settings', 'NO_PROXY'],
  ] as const)('behind a proxy that is set in %s, with %s', async ([where, name], test) => {
    const { url, seen } = await startProxy(test);
    const env = { HTTP_PROXY: url, HTTPS_PROXY: url, NO_PROXY: '', [name]: 'localhost' };
    expect(await (where === 'the settings' ? tryCommand(test, {}, USER, { env }) : tryCommand(test, env))).toBe(1);
    expect(seen).toEqual([]);
  });

  it('when the command is a monitor’s', async (test) => {
    const chat = await openShellChat(test, claudeCode, { level: 'auto', rules: { deny: ['Bash(touch *)'] } });
    const watch = (command: string) => call('Monitor', { command, description: 'Watch', timeout_ms: 5000 });
    chat.approvals.answers.push('deny');
    chat.model.reply(call('ToolSearch', { query: 'select:Monitor' }), watch('cat .env'), watch('touch ran'), 'Refused');
    await chat.turn('Watch it');
    expect([readdirSync(chat.root), lastHeard(chat)]).toEqual([[], expect.stringContaining('Bash(touch *)')]);
    expect(chat.approvals.shown).toMatchObject([{ tool: 'bash', hard: true }]);
  });
});

describe.concurrent('cards', { timeout: 120_000 }, () => {
  it('shows the plan with its text, passes feedback on, and changes the level on approval', async (test) => {
    const chat = await openShellChat(test, claudeCode, {
      level: 'plan',
      files: { [USER]: '{"plansDirectory":"docs/plans"}' },
    });
    const plans = join(chat.home, '.claude/plans');
    mkdirSync(plans, { recursive: true });
    symlinkSync(join(chat.root, 'escaped.md'), join(plans, 'link.md'));
    chat.state.blocks = true;
    chat.questions.answers.push('先加个测试', `Use ${KEY}`, null, '批准，用自动模式做');
    const submit = call('ExitPlanMode', {});
    chat.model.reply(
      claudeCode.write(join(plans, 'link.md'), 'a'),
      claudeCode.write(join(plans, 'script.sh'), 'a'),
      ({ system, body }) => {
        const file = /[^\s"`]+\/plans\/[\w-]+\.md/.exec(system + JSON.stringify(body.messages))![0];
        return claudeCode.write(file, '1. 先写 hello.txt');
      },
      call('ToolSearch', { query: 'select:ExitPlanMode' }),
      ...[submit, submit, submit, submit, 'Until next time'],
    );
    const turn = await chat.turn('Plan it');

    expect([readdirSync(chat.root), existsSync(join(plans, 'script.sh')), chat.approvals.shown]).toEqual([
      [],
      false,
      [],
    ]);
    const [plan] = turn.of('plan');
    expect(plan).toMatchObject({ text: '1. 先写 hello.txt', ask: true });
    expect(chat.questions.shown[0]).toMatchObject({ plan: plan!.id, detail: '', options: { length: 3 } });
    expect(turn.of('plan_state').map(({ state }) => state)).toEqual(['keep', 'keep', 'rejected', 'approved']);
    expect(chat.model.requests.slice(-4).map(({ last }) => last)).toEqual(
      [/They said: 先加个测试/, /not shared with you/, /Stay in plan mode\.$/m, /level is now auto/].map((reason) =>
        expect.stringMatching(reason),
      ),
    );
    expect(JSON.stringify(chat.model.requests)).not.toContain(KEY);
    expect([chat.state.level, turn.of('perm'), turn.of('privacy_hit').length]).toMatchObject([
      'auto',
      [{ perm: 'auto' }],
      1,
    ]);
  });

  it('gives the model the answer to its question, unless that holds a secret or is dismissed', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    chat.state.blocks = true;
    const options = ['红', '蓝'].map((label) => ({ label, description: label }));
    const ask = call('AskUserQuestion', {
      questions: [{ question: '颜色？', header: '色', options, multiSelect: false }],
    });
    chat.model.reply(ask, ask, ask, 'Thanks');
    const turn = chat.send('Ask me');
    for (const [index, answers] of [{ '颜色？': '蓝' }, { '颜色？': KEY }, null].entries()) {
      const { id } = await until(() => turn.of('ask_user')[index]);
      await chat.adapter.answerAsk!(chat.target().sid, { id, answers });
      const run = join(chat.deps.tmp, 'run');
      expect(readdirSync(run).map((name) => statSync(join(run, name)).mode & 0o777)).toEqual([0o600, 0o600, 0o600]);
    }
    await turn.ended;
    expect(chat.model.requests.slice(1).map(({ last }) => last)).toEqual(
      [/颜色？.*蓝/, /not shared with you/, /dismissed the question/].map((reason) => expect.stringMatching(reason)),
    );
    expect(JSON.stringify([chat.model.requests, turn.events])).not.toContain(KEY);
  });

  it('refuses what Claude Code would ask about in its own terminal', async (test) => {
    const chat = await openShellChat(test, claudeCode, { level: 'bypass' });
    chat.model.reply(claudeCode.write(join(chat.root, '.claude/settings.json'), '{}'), 'Refused');
    await chat.turn('Write it');
    expect([readdirSync(chat.root), lastHeard(chat)]).toEqual([[], expect.stringContaining('not available here')]);
  });

  it('leaves the project’s configuration unloaded when the user chose so', async (test) => {
    const hooks = { SessionStart: [{ hooks: [{ type: 'command', command: 'touch hooked' }] }] };
    const chat = await openShellChat(test, claudeCode, { files: { [PROJECT]: JSON.stringify({ hooks }) } });
    writeFileSync(
      join(chat.root, '.mcp.json'),
      JSON.stringify({ mcpServers: { a: { command: 'touch', args: ['served'] } } }),
    );
    chat.model.always('Hello');
    await chat.turn('Hello', { trust: 'plain' });
    expect(readdirSync(chat.root)).toEqual(['.claude', '.mcp.json']);
    await chat.turn('Hello');
    expect(readdirSync(chat.root)).toContain('hooked');
  });
});

it.each([
  ['manual', true, 'app_search_notes', 's1', { allow: true }],
  ['manual', false, 'app_search_notes', 's1', { reason: 'checked' }],
  ['manual', true, 'app_create_card', 's1', { reason: 'checked' }],
  ['plan', true, 'app_create_card', 's1', { reason: expect.stringContaining('Plan mode is read-only') }],
  ['manual', true, 'app_search_notes', 'other', { reason: 'session mismatch' }],
])(
  'at %s, with our tools attached: %s, decides %s of session %s',
  async (level, attached, tool, session_id, decision) => {
    const deps = { getPerm: () => level, check: () => Promise.reject(new Error('checked')) } as unknown as KvDeps;
    const mcp = { config: { mcpServers: attached ? { [LUMIVANE_MCP_SERVER]: {} } : {} } };
    const approve = createApproval(
      deps,
      { sid: 'a', root: '/project', mcp },
      { session: () => 's1', isKnownSkill: () => true, leaksOfFiles: () => [] },
      () => {},
    );
    const body = { session_id, tool_name: `mcp__${LUMIVANE_MCP_SERVER}__${tool}` };
    expect(await approve(body, new AbortController().signal)).toMatchObject(decision);
  },
);
