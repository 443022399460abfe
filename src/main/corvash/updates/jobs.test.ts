/*
 * Drives the updater with real processes, so exit codes, signals and open pipes behave as they
 * will in use. setUp makes an updater whose dependencies are stubbed, start turns a shell script
 * into a plan, and result polls until that job neither waits nor runs. Jobs are told apart by
 * their id, 'a' unless a test passes another, so jobs that must exist side by side need different
 * ids.
 */
import { existsSync, readFileSync } from 'node:fs';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createUpdater, isActive, type UpdaterDeps } from './jobs.ts';
import type { Plan } from './plan.ts';

const soon = { timeout: 20_000 };

function setUp(deps: Partial<UpdaterDeps> = {}) {
  const ended = vi.fn();
  const updater = createUpdater({ busy: () => 0, after: async () => '2.0.0', ended, pollMs: 10, ...deps });
  // Ends the long sleeps even when an assertion fails first.
  onTestFinished(updater.stopAll);
  function start(script: string, { id = 'a', ...plan }: Partial<Plan> = {}) {
    const usual = { id, tool: 'npm', bin: '/bin/sh', args: ['-c', script], display: 'update it' } as Plan;
    return updater.start({ ...usual, ...plan }, process.env, { from: '1.0.0' });
  }
  async function result(id = 'a') {
    await expect.poll(() => isActive(updater.get(id)), soon).toBe(false);
    return updater.get(id)!;
  }
  return { updater, start, result, ended };
}

it('keeps the plain text of a success, and can’t be cancelled while it detects the shell again', async () => {
  const detection = Promise.withResolvers<string>();
  const after = vi.fn(() => detection.promise);
  const { updater, start, result, ended } = setUp({ after });
  // The pause splits the three bytes of 你 (344 275 240) over two writes, so decoding each chunk
  // alone would garble it. The lone \r and the colour codes must vanish from the output.
  start(String.raw`printf '\033[32mok\033[0m\r \344\275'; sleep 0.1; printf '\240\n'`);
  await expect.poll(() => after.mock.calls.length, soon).toBe(1);
  // The child has already closed, so there is nothing left to stop, yet the job counts as running
  // until the detection answers.
  expect([updater.cancel('a'), updater.updating('a')]).toEqual([false, true]);
  detection.resolve('2.0.0');
  expect(await result()).toMatchObject({ state: 'done', from: '1.0.0', to: '2.0.0', out: '$ update it\nok 你\n' });
  expect(ended).not.toHaveBeenCalled();
  updater.clear('a');
  expect(updater.get('a')).toBeNull();
});

// The kept output is 32 * 1024 = 32768 characters: 32762 and the six of "99999\n". A NUL in an
// argument makes spawn throw at once instead of emitting an error.
it.each<[string, Partial<Plan>, object]>([
  ['echo npm error code EACCES; exit 243', {}, { reason: 'perm', code: 243 }],
  ['echo "permission denied (publickey), already locked"; exit 3', {}, { reason: 'exit', code: 3 }],
  ['echo Already locked >&2; exit 1', { tool: 'brew' }, { reason: 'lock' }],
  ['seq 99999; exit 1', {}, { out: expect.stringMatching(/^[\d\n]{32762}99999\n$/) }],
  ['', { bin: '/no/such/program' }, { reason: 'spawn', out: expect.stringContaining('ENOENT') }],
  ['', { bin: '/etc/passwd' }, { reason: 'perm' }],
  ['\0', {}, { reason: 'spawn' }],
])('tells why job %# failed', async (script, plan, expected) => {
  const { start, result, ended } = setUp();
  start(script, plan);
  expect(await result()).toMatchObject({ state: 'failed', ...expected });
  // Only the scripts with an exit get a process; the other rows fail before one starts, so the
  // shell can't be half installed.
  expect(ended).toHaveBeenCalledTimes(script.includes('exit') ? 1 : 0);
});

it('is done when the installer is, though it has left something running', async () => {
  const { start, result } = setUp();
  start('sleep 600 & echo $!');
  const { state, out } = await result();
  // This throws if the process is gone, so it also proves that the updater left it alive.
  process.kill(Number(out.split('\n')[1]));
  expect(state).toBe('done');
});

it('kills what outlasts its time and ignores the request to end', async () => {
  const { start, result } = setUp({ timeoutMs: 300, killGraceMs: 300 });
  start('trap "" TERM; sleep 600');
  expect(await result()).toMatchObject({ state: 'failed', reason: 'timeout' });
});

it('cancels a whole process group, whose end leaves the next job alone', async () => {
  const { updater, start, ended } = setUp();
  start('sleep 600 & echo $!; wait');
  const pid = await vi.waitUntil(() => /^\d+$/m.exec(updater.get('a')!.out)?.[0], soon);
  expect(start('echo second').out).toContain(pid);
  expect([updater.cancel('a'), updater.cancel('a')]).toEqual([true, false]);
  // Takes the place of the cancelled job while the old group may still be dying; the late close of
  // that child must not finish this one.
  start('sleep 600');
  // A killed process may stay in /proc as a zombie, state Z, until it is reaped.
  const lives = () => existsSync(`/proc/${pid}`) && !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z');
  await vi.waitFor(() => expect(lives()).toBe(false), soon);
  expect([updater.get('a')!.state, ended.mock.calls]).toEqual(['running', [['a', 'canceled']]]);
});

it('waits for chats unless hurried, and for another brew in any case', async () => {
  let busy = 2;
  const { updater, start, result, ended } = setUp({ busy: () => busy });
  expect(start('sleep 600', { tool: 'brew' })).toMatchObject({ state: 'waiting', wait: 'chat', busy: 2, out: '' });
  expect(updater.updating('a')).toBe(false);
  expect(updater.now('a')).not.toHaveProperty('wait');
  // The brew check comes before the chat count, so the wait is 'brew' although busy is still 2.
  start('true', { id: 'b', tool: 'brew' });
  expect(updater.now('b')).toMatchObject({ state: 'waiting', wait: 'brew' });
  for (const id of ['c', 'd']) start('true', { id });
  updater.cancel('d');
  busy = 0;
  expect(await result('c')).toMatchObject({ state: 'done' });
  // 'd' was cancelled before it had a process, so it has no output and reports no end.
  expect([updater.get('b')!.state, updater.get('d')!.out, ended.mock.calls]).toEqual(['waiting', '', []]);
  updater.cancel('a');
  expect(await result('b')).toMatchObject({ state: 'done' });
});
