/*
 * Runs real shell commands through `wsRun` and `bgJobs` and checks what the model is told and what
 * is left running. Many commands write a child's process id into a file named `pid` in their own
 * temporary folder, so that the test can ask the system whether that child still lives. The later
 * tests cover the environment, the sandbox's rules, the search for programs on Windows and the
 * scripts for PowerShell. The commands need a POSIX shell, and some of them Perl.
 */
import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setLang } from '@lumivane/core/i18n';
import { setFolder } from '@lumivane/runtime';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../tests/harness/folder.ts';
import { faultsIn } from '../../../tests/harness/powershell.ts';
import { isRunning } from '../../../tests/harness/processes.ts';
import { bgJobs, onBgNotify, programFile, sandboxSettings, setSandboxSettings, wsRun } from './index.ts';
import { forPowerShell } from './powershell.ts';
import { sandboxHint, sandboxProfile } from './sandbox.ts';

// The texts expected below are the English ones.
setLang('en');
setFolder('userData', folderWith());

/** Leaves a child behind that ignores the request to end, and notes its process id. */
const stubborn = `sh -c 'trap "" TERM; echo $$ > pid; exec sleep 60' &`;
/**
 * An empty file reads as 0, which is falsy, so the wait goes on until the id has been written.
 */
const childOf = (root: string) =>
  vi.waitUntil(() => existsSync(join(root, 'pid')) && Number(readFileSync(join(root, 'pid'), 'utf8')), 10_000);

describe.concurrent('a command', () => {
  // Of 30,000 digits the first quarter of the 20,000 shown is 5,000 and the end gets 15,000, which
  // leaves out 10,000. A shell that was killed has no code and shows `?`; a NUL byte prevents the
  // start, so the error's own code takes that place.
  it.each([
    ['true', 'Exit code 0\n(no output)'],
    ['cat; echo 出; echo 错 >&2; exit 3', 'Exit code 3\n出\n\n[stderr]\n错'],
    ['kill -9 $$', 'Exit code ?\n(no output)'],
    [
      'printf %030000d 0',
      `Exit code 0\n${'0'.repeat(5000)}\n…(10000 characters in the middle left out)…\n${'0'.repeat(15_000)}`,
    ],
    [
      'seq -f "ok %g" 2000000; echo FAILED: sums; seq 30000 >&2; touch finished; exit 1',
      expect.stringMatching(
        /^Exit code 1\nok 1\nok 2\n[\s\S]*left out[\s\S]*\nFAILED: sums\n\n\[stderr\]\n1\n2\n[\s\S]*\n30000$/,
      ),
    ],
    [
      String.raw`i=0; while [ $i -lt 9000 ]; do i=$((i+1)); printf "\r\033[32mprogress $i\033[0m"; done; echo; echo done`,
      'Exit code 0\nprogress 9000\ndone',
    ],
    ['a\0b', expect.stringMatching(/^Exit code ERR_INVALID_ARG_VALUE\n.*\nThe command could not be started/)],
  ])('%j is answered with its code and output', async (line, text) => {
    const result = await wsRun(line, { root: folderWith() });
    expect(result.text).toEqual(text);
    // Both streams share the 20,000 characters; the rest is room for the header and the notes on
    // what was left out.
    expect(result.text.length).toBeLessThan(20_200);
  });

  // The first child keeps the shell's output open and goes on printing, the second has redirected
  // its own. Both must be handed over, but only the first has later output to wait for.
  it.each([
    ['perl -e "\\$| = 1; print qq(up\\n) while sleep 1" & echo $! > pid; echo started', true],
    ['sleep 60 > /dev/null 2>&1 & echo $! > pid; echo started', false],
  ])('hands over what goes on when its shell has ended: %s', async (line, prints) => {
    const root = folderWith();
    // The folder doubles as the conversation's id, so each case has its own `bg1`.
    const { text } = await wsRun(line, { root, adopt: (...left) => bgJobs.adopt(root, line, ...left, undefined) });
    expect(text).toMatch(/^Exit code 0\nstarted\n(?:up\n)*.*still running, now as background command bg1/);
    const child = Number(readFileSync(join(root, 'pid'), 'utf8'));
    if (prints) await vi.waitUntil(() => bgJobs.tail(root, 'bg1').startsWith('started\nup'), 10_000);
    expect([isRunning(child), bgJobs.jobs(root)[0]!.running]).toEqual([true, true]);
    bgJobs.kill(root, 'bg1');
    await vi.waitUntil(() => !isRunning(child) && !bgJobs.jobs(root)[0]!.running, 10_000);
  });

  it('may be longer than the system lets an argument be', async () => {
    const root = folderWith();
    // 50,000 characters of three bytes and a line end make 150,001. The other commands show that
    // however the long line reaches the shell, input is empty, no arguments are added and
    // descriptor 3 is not left open.
    const long = `cat; cat <<'E' | wc -c; echo "$#"; cat <&3; exit 4\n${'出'.repeat(50_000)}\nE`;
    // If the NUL were dropped, the second line would read `touch a` and create the file.
    const [whole, hidden] = await Promise.all([long, `tou\0ch a #${long}`].map((line) => wsRun(line, { root })));
    expect(whole!.text).toMatch(/^Exit code 4\n\s*150001\n0\n\n\[stderr\]\n.*3: bad file descriptor/i);
    expect([hidden!.exitCode, existsSync(join(root, 'a'))]).toEqual([null, false]);
  });

  it('does not start after a stop', async () => {
    const root = folderWith();
    expect((await wsRun('touch a', { root, signal: AbortSignal.abort() })).text).toContain('did not run');
    expect(existsSync(join(root, 'a'))).toBe(false);
  });

  it('leaves nothing running after its time-out, though its shell has ended well', async () => {
    const root = folderWith();
    // `wsRun` raises 0 to one second. The shell ends at once with code 0, but its child holds the
    // output, so the call waits until the time-out; that 0 must then show as `?`, not as success.
    const result = await wsRun(`echo started; ${stubborn}`, { root, timeoutMs: 0 });
    expect(result).toEqual({ text: 'Exit code ? (killed on timeout)\nstarted', exitCode: null });
    const child = await childOf(root);
    await vi.waitUntil(() => !isRunning(child));
  });

  it('leaves nothing running after a stop, not even what prints elsewhere', async () => {
    const root = folderWith();
    const stop = new AbortController();
    // `wait` keeps the shell alive, so that the stop meets a command still running.
    const run = wsRun(`exec > /dev/null 2>&1; ${stubborn} wait`, { root, signal: stop.signal });
    // Stopping before the child has noted its id would leave nothing to check.
    const child = await childOf(root);
    stop.abort();
    expect(await run).toEqual({
      text: expect.stringMatching(/^Exit code \S+\n\(The command was stopped before it finished\)\n/),
      exitCode: null,
    });
    await vi.waitUntil(() => !isRunning(child), 10_000);
  });

  it.each([
    ['holds the output', ''],
    ['prints elsewhere and ignores the request to end', '$SIG{TERM} = "IGNORE"; close STDOUT; close STDERR;'],
  ])('also ends what has left its group and %s', async (_, does) => {
    const root = folderWith();
    // `setpgrp` moves the child into a group of its own, where a signal to the shell's group does
    // not reach it. The last `sleep` keeps the shell busy until the time-out.
    const line = `perl -e 'setpgrp; ${does} open F, ">pid"; print F $$; close F; sleep 60' & sleep 60`;
    const run = wsRun(line, { root, timeoutMs: 0 });
    const child = await childOf(root);
    expect((await run).text).toContain('killed on timeout');
    await vi.waitUntil(() => !isRunning(child), 10_000);
  });

  it('in the background ends only when all its processes have', async () => {
    const root = folderWith();
    bgJobs.start('a', stubborn, root, undefined);
    const child = await childOf(root);
    bgJobs.kill('a', 'bg1');
    // The child ignores the first request to end, so it still runs right after `kill`.
    expect(isRunning(child)).toBe(true);
    await vi.waitUntil(() => !bgJobs.jobs('a')[0]?.running, 10_000);
    await vi.waitUntil(() => !isRunning(child));
  });

  it('in the background tells why it could not start', async () => {
    // There is one receiver at a time, and it has to be set before the start so as not to miss the
    // notice.
    const notice = new Promise((resolve) => onBgNotify((_sid, _title, text) => resolve(text)));
    bgJobs.start('b', 'true', '/no/such/folder', undefined);
    // `spawnShell` turns an error into code -1 and prints its message in brackets.
    expect(await notice).toMatch(/exit code -1[\s\S]*\[The working folder is gone/);
  });
});

it('is not frozen by a watch whose pattern backtracks without end', async () => {
  const notice = new Promise((resolve) => onBgNotify((_sid, _title, text) => resolve(text)));
  bgJobs.start('c', 'printf %060d 0', folderWith(), undefined);
  // Sixty zeros without a 1 can be split among the nested repeats in an exponential number of
  // ways. `timeLimited` gives up after one second, and its message arrives as the notice.
  bgJobs.watch('c', 'bg1', '(0+)+1');
  expect(await notice).toContain('too slow');
});

it('gives commands the user’s own Node, and nothing that steers the application’s', async () => {
  const own = folderWith({ 'node_modules/.bin/node': '#!/bin/sh\necho own\n' });
  chmodSync(join(own, 'node_modules/.bin/node'), 0o755);
  const users = folderWith({
    node: '#!/bin/sh\necho "users $NODE_ENV$NODE_OPTIONS$npm_config_prefix$NoDefaultCurrentDirectoryInExePath"\n',
  });
  chmodSync(join(users, 'node'), 0o755);
  // The project's `node_modules/.bin` comes first on the path and must still be passed over.
  vi.stubEnv('PATH', `${join(own, 'node_modules/.bin')}:${users}:${process.env.PATH}`);
  const steering = ['NODE_ENV', 'NODE_OPTIONS', 'npm_config_prefix', 'NoDefaultCurrentDirectoryInExePath'];
  for (const name of steering) vi.stubEnv(name, 'x');
  onTestFinished(() => void vi.unstubAllEnvs());
  // Any of the four variables that got through would add an `x` after `users`.
  expect((await wsRun('node', { root: users })).text).toBe('Exit code 0\nusers');
});

describe('the sandbox', () => {
  it('forbids after it allows, and hides keys but not their neighbours', () => {
    // The first and last names are keys, also with a suffix such as `.old-1`; `push.json` lies
    // beside one and must stay readable.
    const names = ['bots/rules-key.bin.old-1', 'bots/push.json', 'cloud-x-token.bin'];
    const data = join(folderWith(Object.fromEntries(names.map((name) => [`d (1)/${name}`, '']))), 'd (1)');
    setFolder('userData', data);
    // Quotes and a backslash in the folder's name check the escaping, as the brackets in `d (1)`
    // do for the pattern. `/bots` has to be denied after the folder is allowed, since the later
    // rule decides.
    const rules = sandboxProfile('/a "b"\\', false, ['/bots']).split('\n');
    expect(rules).toEqual([
      '(version 1)',
      '(allow default)',
      '(deny file-write*)',
      expect.stringContaining('(allow file-write* (subpath "/a \\"b\\"\\\\") '),
      '(deny file-write* (subpath "/bots"))',
      expect.stringContaining('d \\(1\\)/bots/rules-key\\.bin"))'),
      '(deny network-outbound)',
      ...Array(2).fill(expect.stringContaining('(allow network-outbound')),
    ]);
    expect(names.map((name) => rules[5]?.includes(`(subpath "${data}/${name}")`))).toEqual([true, false, true]);
    expect(sandboxProfile('/a', true)).not.toContain('network');
  });

  it('is blamed only where it is on', () => {
    expect(sandboxHint('Could not resolve host', { on: true, net: false })).toContain('cannot use the network');
    expect(sandboxHint('Could not resolve host')).toBe('');
    setSandboxSettings({ on: true });
    // The second call names only `net`, so `on` must survive from the first. Where the system has
    // no support, `on` reads as false all the same.
    setSandboxSettings({ net: false });
    const supported = process.platform === 'darwin';
    expect(sandboxSettings()).toEqual({ supported, on: supported, net: false });
  });
});

it('starts no program of the working folder on Windows', () => {
  const bin = folderWith({ 'npx.CMD': '', 'node.exe': '' });
  // The dot stands for the working folder and must be skipped although it comes first.
  const env = { Path: `.;${bin}`, PATHEXT: '.EXE;.CMD' };
  // `planted` is found nowhere and still gets a full path, because Windows might look up a bare
  // name in the working folder. The platform is passed in, so this runs on other systems too.
  const found = ['npx', 'node.exe', 'planted', 'C:\\own\\tool.exe'].map((name) => programFile(name, env, 'win32'));
  expect(found).toEqual([
    join(bin, 'npx.CMD'),
    join(bin, 'node.exe'),
    'C:\\Windows\\System32\\planted',
    'C:\\own\\tool.exe',
  ]);
});

it('hands PowerShell what it understands, also where the line is too long for an argument', async () => {
  // PowerShell accepts `using` and `param` only at the start of a script, so such lines travel as
  // input, like the one of over 40,000 characters. Only the short `ls` fits into the script itself
  // and leaves the input empty.
  const first = ['using namespace System.IO; [File]::Exists(1)', 'param($a = 1) $a'];
  const lines = ['ls "a b"', `echo ${'x'.repeat(40_000)}`, ...first];
  const given = lines.map(forPowerShell);
  expect(given.map(({ input }) => input)).toEqual(['', ...lines.slice(1)]);
  for (const { script } of given) {
    expect(script.length).toBeLessThan(16_000);
    expect(await faultsIn(script)).toEqual([]);
  }
});
