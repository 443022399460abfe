/*
 * Checks whom a stop reaches, how rows of the process table are linked, and how folder paths are
 * judged. The first case runs a real shell with a child in the background; the others use mocks
 * and literal text, and name the platform where its rules matter.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, it, vi } from 'vitest';
import { isRunning } from '../../../../tests/harness/processes.ts';
import { descendantsOf, parsePs } from './descendants.ts';
import { isProjectRoot, isUnder, killPid, killProcessTree, stopChild } from './index.ts';

it('ends a child with what it has started', async () => {
  // The shell prints the id of its `sleep` and waits. `detached` gives both a group of their own,
  // which a signal to the negative id reaches.
  const child = spawn('sh', ['-c', 'sleep 60 & echo $!; wait'], { detached: true });
  const sleeper = Number(await once(child.stdout, 'data'));
  stopChild(child);
  await vi.waitUntil(() => !isRunning(sleeper) && child.signalCode, 10_000);
  stopChild(child);
});

it('signals nothing that could be everything, nor an id that may be another’s', () => {
  const io = { kill: vi.fn(), taskkill: vi.fn(), env: { SystemRoot: 'D:\\Win' } };
  const issued = [0, 1, -1, Number.NaN, undefined, '12', 1.5, 2 ** 60].map((pid) =>
    killProcessTree(pid, 'SIGKILL', io),
  );
  expect([...issued, killPid(7, 'SIGTERM', { ...io, platform: 'win32', gone: true })]).not.toContain(true);
  killPid(7, 'SIGTERM', { ...io, platform: 'win32' });
  expect(io.kill).not.toHaveBeenCalled();
  expect(io.taskkill.mock.calls).toMatchObject([['D:\\Win\\System32\\taskkill.exe', ['/PID', '7', '/T', '/F'], {}]]);
});

it('finds descendants, also in a table with a circle', () => {
  // 5 and 6 name each other as parent, and the walk still ends because a set holds an id once. 8
  // hangs from 1. 9 is a zombie, so `parsePs` drops it although its parent 7 is found.
  const rows = parsePs(' 5  6 5 Ss Mon 1\n6 5 5 S  Mon 2 \nbad line\n7 6 7 R+ Mon 3\n8 1 8 S Mon 4\n9 7 7 Z Mon 5');
  expect(descendantsOf(rows, [5]).map(({ pid }) => pid)).toEqual([5, 6, 7]);
});

it.each([
  ['linux', ['/a', '/a/b/..'], ['/', '//', '/a/..', 'p/q', 'C:\\x', '/a\0', '', 5]],
  [
    'win32',
    ['c:/a', '\\\\srv\\share\\p', '\\\\srv\\share\\p\\q\\..', '\\\\?\\C:\\a', '\\\\?\\unc\\srv\\share\\p'],
    ['C:\\', 'C:', 'C:a', 'C:\\.', '\\a', '/a', '\\\\srv\\share\\', '\\\\srv\\share\\p\\..', '\\\\.\\pipe\\a\\b'],
  ],
])('knows a project folder on %s', (platform, good, bad) =>
  expect([...good, ...bad].filter((root) => isProjectRoot(root, platform))).toEqual(good),
);

it.each([
  ['\\\\?\\C:/H/a', 'c:\\h\\', 'win32', true],
  ['C:\\h2\\a', 'C:\\h', 'win32', false],
  ['/h2/a', '/h', 'linux', false],
  ['/a', '/', 'linux', true],
])('%s under %s on %s: %s', (child, parent, platform, is) => expect(isUnder(child, parent, platform)).toBe(is));
