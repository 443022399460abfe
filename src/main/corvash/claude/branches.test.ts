import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { gate, textOf } from '../../../../tests/harness/fake-model.ts';
import { claudeCode, openShellChat, until } from '../../../../tests/harness/shell-chat.ts';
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
