/*
 * Tries out how the application starts, stays the only one on its data folder, and quits, along
 * with its private files, languages and program lines. The tests use real sockets, processes and
 * temporary folders; only `process.exit` and some environment variables are replaced. Listeners
 * added with `onApp` drive the tests of the lock and of quitting, and the order in which they are
 * added matters there.
 */
import { spawn } from 'node:child_process';
import { chmodSync, chownSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { becomeReady, onApp } from './events.ts';
import { setFolder } from './folders.ts';
import { systemLocales } from './identity.ts';
import { lockAddress, takeInstanceLock } from './lock.ts';
import { autostartEntry } from './login-item.ts';
import { savePrivately } from './private-file.ts';
import { quit } from './quit.ts';
import { startCommand, windowsLine } from './start-command.ts';

// Otherwise a mocked `process.exit` or a stubbed `HOME` would reach into the next test.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

it('gives a data folder to one application and tells it about further launches', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'));
  setFolder('userData', folder);
  // What a killed application leaves behind: a socket that nobody listens to.
  const dead = spawn(process.execPath, [
    '-e',
    `require('net').createServer().listen(${JSON.stringify(lockAddress(folder))}, () => process.kill(process.pid, 'SIGKILL'))`,
  ]);
  // SIGKILL leaves the child no chance to remove its socket, and only after its exit is the lock
  // surely without a holder.
  await new Promise((resolve) => dead.on('exit', resolve));
  expect(await takeInstanceLock()).toBe(true);

  becomeReady();
  const told = new Promise((resolve) => onApp('secondLaunch', resolve));
  // The same process plays the second launch too, which is why the arguments and the folder it
  // reports are its own.
  expect(await takeInstanceLock({ quiet: true })).toBe(false);
  expect(await told).toEqual({ args: process.argv.slice(1), folder: process.cwd(), data: { quiet: true } });

  // While this is true, the holder makes a new launch wait instead of taking note of it.
  let isEnding = true;
  const [heard, launched] = [vi.fn(), vi.fn()];
  onApp('launchWaits', (_, during) => {
    heard();
    during(() => isEnding);
  });
  onApp('secondLaunch', launched);
  const waiting = takeInstanceLock();
  await vi.waitFor(() => expect(heard).toHaveBeenCalled());
  // Time enough for a launch that doesn't wait to show itself.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(launched).not.toHaveBeenCalled();
  isEnding = false;
  expect(await waiting).toBe(false);
  // However long the launch waited, each event came once.
  expect([heard.mock.calls.length, launched.mock.calls.length]).toEqual([1, 1]);
  rmSync(folder, { recursive: true });
});

// Only root may give a folder to another user, as `chownSync` does below.
it.runIf(process.getuid?.() === 0)('takes no lock where another user could hold it', () => {
  const [temporary, home] = [mkdtempSync(join(tmpdir(), 'lock-')), mkdtempSync(join(tmpdir(), 'lock-'))];
  vi.stubEnv('TMPDIR', temporary).stubEnv('HOME', home);
  // The path has over 150 characters, more than the address of a Unix socket can hold, so the lock
  // can't lie in the data folder itself.
  const place = () => dirname(lockAddress(`/${'deep/'.repeat(30)}`));
  const common = place();
  expect(dirname(common)).toBe(temporary);
  // A folder that belongs to somebody else is passed over for one in the home folder. Once that
  // one is open to everybody as well, no place is left, and the error names the first.
  chownSync(common, 1234, 1234);
  expect(dirname(place())).toBe(home);
  chmodSync(join(home, '.lumivane'), 0o777);
  expect(place).toThrow(common);
  for (const folder of [temporary, home]) rmSync(folder, { recursive: true });
});

it('quits when nobody holds it, and a holder may quit again later', async () => {
  // The real one would end the test run.
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  const seen: boolean[] = [];
  let working = true;
  onApp('beforeQuit', (event) => {
    if (!working) return;
    event.hold();
    // Within the same turn this would be undone.
    quit();
    setTimeout(() => {
      working = false;
      quit();
    });
  });
  // Added after the holder, so it sees what that one decided. Two entries mean two rounds: the
  // `quit()` within the first round started none of its own.
  onApp('beforeQuit', (event) => seen.push(event.held));
  const saved = Promise.withResolvers<void>();
  // The exit has to wait for the promise given here, which is still open when the timer looks.
  onApp('willQuit', (waitFor) => {
    waitFor(saved.promise);
    setTimeout(() => {
      expect(exit).not.toHaveBeenCalled();
      saved.resolve();
    }, 20);
  });
  quit();
  expect(exit).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0));
  expect(seen).toEqual([true, false]);
});

it('leaves nothing of a private file that could not be put in its place', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'private-'));
  // A folder under the name of the file makes the last step fail, after which no temporary file
  // may remain beside it.
  mkdirSync(join(folder, 'keys.json'));
  await expect(savePrivately(join(folder, 'keys.json'), '{}')).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(['keys.json']);
  rmSync(folder, { recursive: true });
});

it('reads the user’s languages in their order', () => {
  const env = { LANGUAGE: 'zh_CN:en', LANG: 'en_US.UTF-8' };
  // `LANGUAGE` comes before `LANG`; the encoding is dropped, and `zh_CN` becomes `zh-CN`.
  expect(systemLocales('linux', env)).toEqual(['zh-CN', 'en', 'en-US']);
});

it('writes program lines that survive odd paths', () => {
  // In the file, two backslashes stand before the dollar sign, and the percent sign is doubled
  // because a single one begins a field code in an `Exec` line.
  expect(autostartEntry(['/a b/$x', '100%'])).toContain('Exec="/a b/\\\\$x" "100%%"\n');
});

// The expected paths are written with slashes, which `join` doesn't give on Windows.
it.skipIf(process.platform === 'win32')('starts by what each way of installing it has brought', () => {
  const base = mkdtempSync(join(tmpdir(), 'installed-'));
  const consoleless = ['C:\\Windows\\System32\\conhost.exe', '--headless'];
  // The folder is the one handed to `startCommand`. In the fourth case a `Lumivane.exe` lies
  // beside a clone and must not be taken for its program, unlike the one beside `win/app`.
  const cases: [NodeJS.Platform, files: string[], folder: string, command: string[]][] = [
    ['linux', ['clone/scripts/start.mjs'], 'clone', ['node', 'clone/scripts/start.mjs']],
    ['linux', ['lib/lumivane/start.mjs'], 'lib/lumivane', ['node', 'lib/lumivane/start.mjs']],
    ['win32', ['win/Lumivane.exe', 'win/app/start.mjs'], 'win/app', ['win/Lumivane.exe']],
    [
      'win32',
      ['Lumivane.exe', 'clone/scripts/start.mjs'],
      'clone',
      [...consoleless, 'node', 'clone/scripts/start.mjs'],
    ],
    ['darwin', ['L.app/MacOS/Lumivane', 'L.app/Resources/start.mjs'], 'L.app/Resources', ['L.app/MacOS/Lumivane']],
  ];
  for (const [platform, files, folder, command] of cases) {
    for (const file of files) {
      mkdirSync(dirname(join(base, file)), { recursive: true });
      // Empty files will do, as nothing is started.
      writeFileSync(join(base, file), '');
    }
    expect(startCommand(join(base, folder), platform, 'node').map((part) => part.replace(`${base}/`, ''))).toEqual(
      command,
    );
  }
  rmSync(base, { recursive: true });
  // Only the part with a blank in it gets quotation marks.
  expect(windowsLine(['C:\\a.exe', '--b', 'C:\\my node.exe'])).toBe('C:\\a.exe --b "C:\\my node.exe"');
});
