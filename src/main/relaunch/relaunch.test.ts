/*
 * Exercises the keep-alive on a scratch folder with scripted launchctl statuses, then runs the
 * real watch script in real shells. `agent` builds a keep-alive over the shared `folder`, so two
 * agents made in one test find the same plist and marker, as two launches in a row would. The
 * shell tests let a small script play the application and judge the watcher by what that script
 * writes to `starts` and to the marker. Spawned watchers go into `children`, which the cleanup
 * kills before it removes the folder they work in.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createKeepAlive, type KeepAliveDeps, keepAliveEnv, keepAlivePlist, watchScript } from './index.ts';

let folder: string;
const here = (name: string) => join(folder, name);
const children: ChildProcess[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'relaunch-'));
});
afterEach(() => {
  for (const child of children.splice(0)) child.kill('SIGKILL');
  rmSync(folder, { recursive: true, force: true });
});

/** launchctl with scripted answers; every call beyond them succeeds. */
function agent(deps: Partial<KeepAliveDeps> = {}, ...statuses: number[]) {
  // Holds only the subcommand of each call, so the tests compare the order of steps and not the
  // targets.
  const calls: string[] = [];
  const keepAlive = createKeepAlive({
    dir: here('agents'),
    exe: here('application'),
    marker: here('keepalive.pid'),
    uid: 501,
    pid: 4242,
    fromJob: false,
    launchctl: async ([name = '']) => {
      calls.push(name);
      return statuses.shift() ?? 0;
    },
    // Drops the pause between `bootout` and the second `bootstrap`, which would cost 500 ms in
    // each such test.
    wait: async () => {},
    ...deps,
  });
  return { keepAlive, calls };
}

describe('the switch', () => {
  // The statuses are spent in call order. With three refusals both `bootstrap` calls and the
  // `bootout` fail and `load` gets the default 0, so enabling succeeds; a fourth refusal also
  // fails `load`, and plist and marker are removed again.
  it.each([
    { refused: 0, result: true, calls: ['bootstrap'] },
    { refused: 1, result: true, calls: ['bootstrap', 'bootout', 'bootstrap'] },
    { refused: 3, result: true, calls: ['bootstrap', 'bootout', 'bootstrap', 'load'] },
    { refused: 4, result: false, calls: ['bootstrap', 'bootout', 'bootstrap', 'load'] },
  ])('goes on after $refused refusals: $result', async ({ refused, result, calls: expected }) => {
    // The blanks around the id must go, since the marker is read line by line and a stray newline
    // would add a line to it.
    const { keepAlive, calls } = agent({ boot: () => ' B1\n' }, ...Array(refused).fill(5));
    expect(await keepAlive.enable()).toBe(result);
    expect(calls).toEqual(expected);
    expect([keepAlive.armed(), existsSync(here('keepalive.pid'))]).toEqual([result, result]);
    if (!result) return;
    expect(statSync(keepAlive.file).mode & 0o777).toBe(0o644);
    // The second line is empty because enabling outside launchd's job starts with no restarts on
    // record.
    expect(readFileSync(here('keepalive.pid'), 'utf8')).toBe('4242\n\nB1\n');
    await keepAlive.disable();
    expect([keepAlive.armed(), keepAlive.marker()]).toEqual([false, null]);
  });

  it('leaves nothing behind when the folder can’t be made', async () => {
    // A plain file where the folder should be makes `mkdirSync` throw before the first launchctl
    // call, hence the empty list of calls.
    writeFileSync(here('agents'), '');
    const { keepAlive, calls } = agent();
    await expect(keepAlive.enable()).rejects.toThrow();
    expect([calls, keepAlive.marker()]).toEqual([[], null]);
  });

  it('never ends launchd’s own process', async () => {
    const { keepAlive, calls } = agent({ fromJob: true });
    expect(await keepAlive.enable()).toBe(true);
    await keepAlive.disable();
    expect(calls).toEqual([]);
  });
});

// In the second row `kickstart` and both `bootstrap` calls fail while `bootout` succeeds. `load
// -w` does not follow, because `watch` loads without force. In the third row the new path changes
// the plist, so the old job is booted out before the new one is loaded.
it.each([
  { moved: false, statuses: [], result: true, calls: ['kickstart'] },
  { moved: false, statuses: [5, 5, 0, 5], result: false, calls: ['kickstart', 'bootstrap', 'bootout', 'bootstrap'] },
  { moved: true, statuses: [], result: true, calls: ['bootout', 'bootstrap'] },
])('watches the next launch, moved: $moved, result: $result', async ({ moved, statuses, result, calls: expected }) => {
  await agent().keepAlive.enable();
  const exe = moved ? here('elsewhere') : here('application');
  const { keepAlive, calls } = agent({ exe }, ...statuses);
  expect(await keepAlive.watch()).toBe(result);
  expect(calls).toEqual(expected);
  expect(readFileSync(keepAlive.file, 'utf8')).toBe(keepAlivePlist(exe, here('keepalive.pid')));
});

it('gives up at the sixth relaunch within ten minutes', () => {
  let time = 1_000_000_000;
  // None of the three times may count: the first is over 600,000 ms old, the second lies in the
  // future at the first claim, and `x` is no number. So the six claims start from an empty record.
  writeFileSync(here('keepalive.pid'), `77\n${time - 600_001} ${time + 5000} x\nB1\n`);
  const claims = Array.from({ length: 6 }, (_, index) => {
    time += 1000;
    // Each claim comes from a fresh keep-alive with a new pid, so the count survives only through
    // the marker. The sixth finds five recent times, adds its own, exceeds the limit of five and
    // removes the marker.
    return agent({ fromJob: true, pid: 100 + index, now: () => time }).keepAlive.claim();
  });
  expect(claims).toEqual([true, true, true, true, true, false]);
  expect(existsSync(here('keepalive.pid'))).toBe(false);
});

it('leaves another process’s marker when it ends', () => {
  agent({ pid: 7 }).keepAlive.claim();
  agent().keepAlive.release();
  expect(agent().keepAlive.marker()?.pid).toBe(7);
});

// A user data folder of its own switches the keep-alive off, and naming both a folder and a
// launchctl brings it back there. On Linux even those two do not.
it.each([
  ['darwin', true, {}, '/home/a/Library/LaunchAgents'],
  ['darwin', true, { KQ_USER_DATA: '/d' }, undefined],
  ['darwin', false, { KQ_KEEPALIVE_DIR: '/k' }, undefined],
  ['darwin', true, { KQ_USER_DATA: '/d', KQ_KEEPALIVE_DIR: '/k', KQ_KEEPALIVE_LAUNCHCTL: 'l' }, '/k'],
  ['linux', true, { KQ_KEEPALIVE_DIR: '/k', KQ_KEEPALIVE_LAUNCHCTL: 'l' }, undefined],
])('on %s, installed: %s, with %o it lies in %s', (platform, packaged, env, dir) => {
  expect(keepAliveEnv(platform, packaged, env, '/home/a')?.dir).toBe(dir);
});

it('writes a property list that others read', () => {
  writeFileSync(here('agent.plist'), keepAlivePlist('/a & <b>', '/m'));
  // Python's parser is an independent reader, so the `&` and `<b>` in the path show that the
  // escaping holds outside this code.
  const code = 'import plistlib,json,sys; print(json.dumps(plistlib.load(open(sys.argv[1],"rb"))))';
  const read = JSON.parse(execFileSync('python3', ['-c', code, here('agent.plist')], { encoding: 'utf8' }));
  expect(read.ProgramArguments.slice(2)).toEqual([watchScript(), read.Label, '/a & <b>', '/m']);
  expect(read.KeepAlive).toEqual({ SuccessfulExit: false });
});

describe.each([
  ['dash', []],
  ['bash', ['--posix']],
])('the watcher in %s', (shell, options) => {
  /** An application that marks itself, notes its start, and ends as the file `end` says. */
  const application = () => {
    // `exec` keeps the pid that was just written, so killing that pid ends the `sleep` too. From
    // the sixth start on, the script removes the marker and exits with 0, as an application that
    // gives up would.
    const text = `#!/bin/sh
echo "$$ $LUMIVANE_KEEPALIVE" >>"${here('starts')}"
[ "$(grep -c . "${here('starts')}")" -gt 5 ] && rm "${here('keepalive.pid')}" && exit 0
printf '%s\\n\\n%s\\n' $$ "$(cat "${here('session')}")" >"${here('keepalive.pid')}"
exec sleep 60
`;
    writeFileSync(here('application'), text, { mode: 0o755 });
  };
  const starts = () => (existsSync(here('starts')) ? readFileSync(here('starts'), 'utf8').trim().split('\n') : []);
  const mark = (pid: unknown, session = 'B1') => writeFileSync(here('keepalive.pid'), `${pid}\n\n${session}\n`);

  function watcher(restart = false) {
    writeFileSync(here('session'), 'B1');
    // Reads the session from a file in place of the system call, so the test runs on other systems
    // and can choose the id.
    const script = watchScript(0.05).replace('/usr/sbin/sysctl -n kern.bootsessionuuid', `cat ${here('session')}`);
    // The script travels in a variable, so its own quotes need not survive the outer shell. After
    // `-c`, `label` becomes `$0` and the two paths `$1` and `$2`.
    const run = [shell, ...options, '-c', '"$SCRIPT"', 'label', here('application'), here('keepalive.pid')].join(' ');
    // The loop starts the watcher again until it exits with 0, which matches the plist's
    // `SuccessfulExit: false`. Without the loop, `exec` makes the child the watcher itself, so the
    // cleanup's kill reaches it.
    const child = spawn('sh', ['-c', restart ? `until ${run}; do sleep 0.05; done` : `exec ${run}`], {
      env: { PATH: process.env.PATH, LUMIVANE_KEEPALIVE: '1', SCRIPT: script },
      stdio: 'ignore',
    });
    children.push(child);
    return { child, ended: new Promise((resolve) => child.on('exit', resolve)) };
  }

  it('brings a killed application back until it gives up', async () => {
    application();
    const first = spawn('sleep', ['60']);
    mark(first.pid);
    const { ended } = watcher(true);
    // Gives the watcher time to look at the marker while its process still lives; nothing may be
    // started yet.
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(starts()).toEqual([]);
    first.kill('SIGKILL');
    for (let count = 1; count <= 5; count += 1) {
      // Waits for the marker and not just for `starts`, because the script writes `starts` first.
      // A kill between the two writes would leave the previous pid in the marker.
      await vi.waitFor(
        () => expect(readFileSync(here('keepalive.pid'), 'utf8')).toMatch(`${starts()[count - 1]?.split(' ')[0]}\n`),
        5000,
      );
      process.kill(Number(starts()[count - 1]!.split(' ')[0]), 'SIGKILL');
    }
    expect(await ended).toBe(0);
    expect(starts()).toHaveLength(6);
    expect(starts()[0]).toMatch(/ 1$/);
  });

  it('takes a pid from before the computer’s restart for gone', async () => {
    application();
    // The pid is alive, since it is the test's own, so only the session `B0` against `B1` can make
    // the watcher start the application.
    mark(process.pid, 'B0');
    watcher();
    await vi.waitFor(() => expect(starts()).toHaveLength(1), 5000);
  });

  it.each([
    ['no marker', undefined],
    ['a marker without a number', 'x'],
    ['a marker of the dead, but no application', 99_999_999],
  ])('ends quietly with %s', async (_, pid) => {
    if (pid !== undefined) mark(pid);
    expect(await watcher().ended).toBe(0);
  });

  it('ends when the application has quit normally', async () => {
    application();
    mark(process.pid);
    const { ended } = watcher();
    await new Promise((resolve) => setTimeout(resolve, 150));
    // The process in the marker is still alive here; the missing marker alone tells the watcher
    // that the end was a normal one.
    rmSync(here('keepalive.pid'));
    expect(await ended).toBe(0);
    expect(starts()).toEqual([]);
  });
});
