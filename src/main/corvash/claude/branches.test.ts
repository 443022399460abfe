import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { gate, textOf } from '../../../../tests/harness/fake-model.ts';
import { claudeCode, openShellChat, type ShellChat, until } from '../../../../tests/harness/shell-chat.ts';
import { claudeSessionFile } from '../transcript/index.ts';

it('counts only the user’s turns in a real session, and copies it for an older version', {
  timeout: 180_000,
}, async (test) => {
  const chat = await openShellChat(test, claudeCode, { level: 'bypass' });
  const { adapter, deps, model } = chat;
  const headOf = (turn: Pick<ReturnType<typeof chat.send>, 'of'>) => turn.of('harness_head').at(-1)!.head;

  const command = 'until [ -e go ]; do sleep 0.1; done';
  model.reply({ tools: [{ name: 'Bash', args: { command, run_in_background: true } }] }, 'Started', 'It has ended');
  const withTask = chat.send('ALPHA');
  await until(() => withTask.of('assistant_end').length);
  writeFileSync(join(chat.root, 'go'), '');
  await withTask.ended;
  model.reply({ after: gate() });
  const stopped = chat.send('BETA');
  await model.request(3);
  stopped.ctl.abort!();
  await stopped.ended;
  model.always('Noted');
  const heads = [headOf(withTask), headOf(await chat.turn('GAMMA'))];

  const target = chat.target();
  const [first, third] = heads.map((head) => `${target.session}@${head}`);
  const file = claudeSessionFile(join(chat.home, '.claude'), chat.root, target.session);
  const before = readFileSync(file, 'utf8');
  const outcome = (result: Promise<{ session: string }>) =>
    result.then(
      ({ session }) => session,
      (error) => error.message,
    );
  const fork = (request: object) => outcome(adapter.fork!(deps, { ...target, ...request }));
  const rollback = (request: object) => outcome(adapter.rollback!(deps, { ...target, turns: 1, ...request }));
  const nowhere = '找不到这一轮的位置';
  const cases = [
    [fork({}), third],
    [fork({ atTurn: 1 }), first],
    [fork({ atTurn: 2 }), first],
    [fork({ atTurn: 3 }), third],
    [fork({ atTurn: 4 }), nowhere],
    [fork({ session: first, head: heads[1] }), nowhere],
    [fork({ session: 'no-such-session' }), '找不到这段会话'],
    [fork({ session: '../../settings' }), 'bad session id'],
    [rollback({}), first],
    [rollback({ turns: 3 }), ''],
    [rollback({ drop: heads[0] }), ''],
    [rollback({ drop: 'unknown' }), nowhere],
    [rollback({ session: third, keep: heads[0] }), first],
  ];
  expect(await Promise.all(cases.map(([result]) => result))).toEqual(cases.map(([, expected]) => expected));

  const copy = await fork({ head: heads[0], info: { ...target.info, version: '2.1.300' } });
  const copied = join(dirname(file), `${copy}.jsonl`);
  expect(readdirSync(dirname(file)).filter((name) => name.includes(copy))).toEqual([`${copy}.jsonl`]);
  expect(statSync(copied).mode & 0o777).toBe(0o600);
  expect(readFileSync(copied, 'utf8')).not.toMatch(new RegExp(`"sessionId":"${target.session}|"type":"api-request`));
  for (const session of [copy, first]) {
    await chat.turn('DELTA', { session });
    const heard = model.requests.at(-1)!.body.messages.map(textOf).join();
    expect(heard.match(/ALPHA|BETA|GAMMA|DELTA|It has ended/g)).toEqual(['ALPHA', 'It has ended', 'DELTA']);
  }
  expect(readFileSync(file, 'utf8')).toBe(before);
});

describe.concurrent('a branch', { timeout: 180_000 }, () => {
  const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const say = async (chat: ShellChat, ...message: Parameters<ShellChat['turn']>) =>
    (await chat.turn(...message)).of('harness_head').at(-1)!.head;
  const fork = async ({ adapter, deps, target }: ShellChat, head?: string) =>
    (await adapter.fork!(deps, { ...target(), head })).session;
  const without = async ({ adapter, deps, target }: ShellChat, drop: string) =>
    (await adapter.rollback!(deps, { ...target(), turns: 1, drop })).session;
  async function remembered(chat: ShellChat, session: string) {
    await chat.turn('Go on', { session });
    const heard = chat.model.requests.at(-1)!.body.messages.map(textOf).join();
    return heard.match(/ALPHA|BETA|SUMMARY|KEPT/g);
  }

  it('is cut at a slash command and at a picture without words', async (test) => {
    const chat = await openShellChat(test, claudeCode, { files: { 'home/.claude/commands/hi.md': 'Say hello' } });
    chat.model.always('Noted');
    const first = await say(chat, '/hi');
    const second = await say(chat, '', { images: [{ data: PICTURE, mimeType: 'image/png' }] });
    const third = await say(chat, '/hi to you');
    const { items } = await chat.adapter.readHistory!(chat.deps, chat.target());
    const said = [{ text: '/hi' }, { text: '', images: [expect.any(String)] }, { text: '/hi to you' }];
    expect(items.filter(({ kind }) => kind === 'user')).toMatchObject(said);
    expect([await fork(chat, first), await without(chat, second), await without(chat, third)]).toEqual(
      [first, first, second].map((head) => `${chat.state.session}@${head}`),
    );
  });

  it('drops a turn together with its interjection', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    const rest = gate();
    chat.model.reply('Noted', { text: ['Half', rest] });
    chat.model.always('Noted');
    const first = await say(chat, 'ALPHA');
    const turn = chat.send('BETA');
    await until(turn.said);
    await turn.ctl.steer!('And this');
    rest.open();
    await turn.ended;
    expect(await without(chat, turn.of('harness_head').at(-1)!.head)).toBe(`${chat.state.session}@${first}`);
  });

  it('keeps the summary of a compaction', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    chat.model.reply('Noted', 'KEPT', 'SUMMARY');
    chat.model.always('Noted');
    const swallowed = await say(chat, 'ALPHA');
    await chat.turn('And more');
    await chat.turn('/compact');
    const forked = await fork(chat);
    expect(await without(chat, await say(chat, 'BETA'))).toBe(forked);
    await expect(fork(chat, swallowed)).rejects.toThrow('找不到这一轮的位置');
    const older = { ...chat.target(), info: { ...claudeCode.info, version: '2.1.300' } };
    const { session: copy } = await chat.adapter.fork!(chat.deps, older);
    expect(await remembered(chat, forked)).toEqual(['SUMMARY', 'KEPT']);
    expect(await remembered(chat, copy)).toEqual(['SUMMARY', 'KEPT', 'BETA']);
  });

  it('is taken from a session that has entered a working copy', async (test) => {
    const chat = await openShellChat(test, claudeCode, { level: 'bypass' });
    const git = (...args: string[]) => execFileSync('git', args, { cwd: chat.root, env: chat.deps.env });
    git('init', '-q');
    git('-c', 'user.name=A', '-c', 'user.email=a@example.com', 'commit', '-qm', 'First', '--allow-empty');
    chat.model.reply(
      { tools: [{ name: 'ToolSearch', args: { query: 'select:EnterWorktree' } }] },
      { tools: [{ name: 'EnterWorktree', args: { name: 'apart' } }] },
    );
    chat.model.always('Noted');
    expect((await chat.turn('ALPHA')).of('ext_notify')).toMatchObject([
      { text: expect.stringContaining('没有检查点') },
    ]);
    expect((await chat.adapter.readHistory!(chat.deps, chat.target())).meta.turns).toBe(1);
    expect(await remembered(chat, await without(chat, await say(chat, 'BETA')))).toEqual(['ALPHA']);
  });

  it('stays when the shell dies before it has written the new session', async (test) => {
    const chat = await openShellChat(test, claudeCode);
    const path = join(chat.home, 'claude');
    const init = { type: 'system', subtype: 'init', session_id: 'never-written' };
    writeFileSync(path, `#!/bin/sh\necho '${JSON.stringify(init)}'; kill -9 $$`, { mode: 0o755 });
    await chat.turn('Hello', { session: 'the-original@its-head', info: { ...claudeCode.info, path } });
    expect(chat.state.session).toBe('the-original@its-head');
  });
});
