/*
 * Runs real programs through `launch` and `run` while the process between them and the application
 * is stopped, continued or killed. That process is found as the parent of a started program, which
 * needs `/proc`. The tests share the launcher that `launch` keeps for its whole module, so one may
 * begin with what another has left running.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished, vi } from 'vitest';
import { isRunning } from '../../../tests/harness/processes.ts';
import { launch, run } from './index.ts';

const env = { ...process.env, GREETING: '你好' };

/**
 * The second field is the name in parentheses, then come the state and the parent: "(sleep) S 45"
 * gives 45.
 */
const parentOf = (pid: number) => Number(/\) \w (\d+)/.exec(readFileSync(`/proc/${pid}/stat`, 'latin1'))![1]);

it('runs programs with their whole input, output, errors, folder and environment', async () => {
  // More than one piece of 65,536 bytes: each input goes out as 30 full writes and one of 33,920
  // bytes, mixed with those of the other two programs.
  const input = Buffer.alloc(2_000_000, 'line\n');
  const script = 'cat; printf "$GREETING" >&2; pwd >&2; exit 3';
  const outcomes = await Promise.all([1, 2, 3].map(() => run('sh', ['-c', script], { env, cwd: '/usr', input })));
  for (const { out, err, ...end } of outcomes) {
    expect(out.equals(input)).toBe(true);
    expect([err, end]).toEqual(['你好/usr\n', { code: 3, truncated: false }]);
  }
});

it('tells why a program can’t be started, and ends one that takes too long or is no longer wanted', async () => {
  await expect(run('/no/program', [], { env })).rejects.toMatchObject({ code: 'ENOENT' });
  // Here `spawn` throws at once and emits no error, so this takes the other way to a `failed`
  // message.
  await expect(run('true', ['a\0b'], { env })).rejects.toThrow('null bytes');
  // What it has left behind keeps the pipes open.
  const script = 'sleep 5 & echo begun; wait';
  const late = run('sh', ['-c', script], { env, timeout: 1000 });
  expect(await late).toMatchObject({ killed: true, code: 1, out: Buffer.from('begun\n') });
  // A signal that was aborted before emits no event any more, so `run` has to look at it itself.
  expect(await run('sleep', ['60'], { env, signal: AbortSignal.abort() })).toMatchObject({ killed: true });
});

it('goes on after the launcher was killed, and leaves nothing of what that had started', async () => {
  const program = await launch('sh', ['-c', 'sleep 60 & echo $!; wait'], { env });
  // `closed` waits until both outputs were read to their end, so an unread one would hold it up.
  program.stderr.resume();
  const [line] = await once(program.stdout, 'data');
  process.kill(parentOf(program.pid), 'SIGKILL');
  expect(await program.closed).toMatchObject({ code: null, signal: 'SIGKILL' });
  expect((await run('echo', ['again'], { env })).out.toString()).toBe('again\n');
  await vi.waitUntil(() => !isRunning(program.pid) && !isRunning(Number(line)), 10_000);
});

it('replaces a launcher that hangs, but none that is only slow', async () => {
  const program = await launch('sleep', ['60'], { env });
  program.stdout.resume();
  program.stderr.resume();
  const launcher = parentOf(program.pid);
  const signal = (name: NodeJS.Signals) => process.kill(launcher, name);
  signal('SIGSTOP');
  // Must come before the next order, which sets the interval that looks for signs of life. Pipes
  // and processes keep to real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const next = run('echo', ['again'], { env });
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  // Four looks, one every 5 seconds, count up to 4. It takes a fifth without change to give the
  // launcher up.
  await pass(20_000);
  expect(isRunning(program.pid)).toBe(true);
  signal('SIGCONT');
  expect((await next).out.toString()).toBe('again\n');

  signal('SIGSTOP');
  program.kill();
  const last = run('echo', ['once more'], { env });
  // On a busy computer it stops a moment after the signal, which still counts as a sign of life.
  await pass(60_000);
  // The order was SIGTERM, so SIGKILL shows that this end was told by `lose`, not by the program.
  expect(await program.closed).toMatchObject({ signal: 'SIGKILL' });
  expect((await last).out.toString()).toBe('once more\n');
});

it('leaves nothing when the application is killed, and lets it end by itself', async () => {
  const module = JSON.stringify(new URL('./index.ts', import.meta.url).href);
  const start = (then: string) =>
    spawn(process.execPath, ['--input-type=module', '-e', `import { launch, run } from ${module}; ${then}`], { env });
  const killed = start(`const { pid } = await launch('sleep', ['60'], { env: process.env }); console.log(pid)`);
  const sleeper = Number(await once(killed.stdout, 'data'));
  const launcher = parentOf(sleeper);
  expect(isRunning(sleeper)).toBe(true);
  killed.kill('SIGKILL');
  await vi.waitUntil(() => !isRunning(sleeper) && !isRunning(launcher), 10_000);

  // The text is complete when the output closes, so this would hang if an idle launcher kept the
  // application running.
  const ending = start(`console.log(String((await run('echo', ['done'], { env: process.env })).out))`);
  expect((await text(ending.stdout)).trim()).toBe('done');
});
