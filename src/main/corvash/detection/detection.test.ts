/*
 * Tests detection with small scripts in temporary folders that stand for the shells, so the
 * results do not depend on what is installed. Most cases go through `detect`, which passes its own
 * folders and environment to `detectShell`. The login shell is tested with a real bash and a
 * temporary home, the Windows search with a map in place of the disk, and the cache with a real
 * file whose stamps are changed on purpose.
 */
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join, win32 } from 'node:path';
import { describe, expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { BUILTIN_META, metaOf } from '../catalog/index.ts';
import { createDetectCache, type DetectOpts, detectShell } from './index.ts';
import { askLoginShell } from './login-path.ts';
import { findWinExe, resolveWinPath } from './windows.ts';

/**
 * Text without its own `#!` line becomes a `sh` script. The files get their execute bit
 * afterwards, since the search passes over a file without it.
 */
function programs(scripts: Record<string, string>): string {
  const texts = Object.entries(scripts).map(([name, text]) => [
    name,
    text.startsWith('#!') ? text : `#!/bin/sh\n${text}`,
  ]);
  const folder = folderWith(Object.fromEntries(texts));
  for (const name of Object.keys(scripts)) chmodSync(join(folder, name), 0o755);
  return folder;
}

/** Never without `dirs`, or it would find the shells of this machine. */
const detect = (id: string, options: DetectOpts & { dirs: string[] }) =>
  detectShell({ meta: metaOf(id)! }, { env: { PATH: '/usr/bin:/bin' }, timeout: 20_000, ...options });

it('keeps the tests from the shells of this machine: each has its override, and a dead one ends the search', async () => {
  const folder = programs(Object.fromEntries(BUILTIN_META.map(({ bin }) => [bin, 'echo 9.9.9'])));
  // The environment of the test run holds the overrides. Unpackaged, they are followed to a path
  // that is not usable, so the result is `missing` although `folder` has every program. Packaged,
  // they are ignored and the folder is searched.
  const states = (isPackaged: boolean) =>
    Promise.all(
      BUILTIN_META.map(async ({ id }) => (await detect(id, { env: process.env, dirs: [folder], isPackaged })).state),
    );
  expect(await states(false)).toEqual(BUILTIN_META.map(() => 'missing'));
  expect(await states(true)).toEqual(BUILTIN_META.map(() => 'ok'));
});

// The background `sleep` holds the output open for 20 seconds, longer than the timeout of 10, and
// still the version already printed must count. A version is not enough after a failing exit code,
// nor on the error output. A script that cannot start is `broken`, not `missing`, because its file
// was found.
it.each([
  ['echo "2.1.325 (Claude Code)"', { state: 'ok', version: '2.1.325', tested: true, recommended: '2.1.330' }],
  ['echo "2.0.0 (Claude Code)"', { state: 'old', version: '2.0.0' }],
  ['sleep 20 & echo 2.9.0', { state: 'ok', tested: false }],
  ['echo 2.1.330; exit 3', { state: 'broken' }],
  ['echo 2.1.330 >&2', { state: 'broken' }],
  ['#!/no/such/interpreter', { state: 'broken' }],
])('judges a shell that does: %s', async (script, expected) => {
  const folder = programs({ claude: script });
  // A folder passes the test for execute permission too. It comes first in `dirs`, so the search
  // must see that it is no file and go on.
  const withFolderOfThatName = folderWith({ 'claude/x': '' });
  const info = await detect('claude', { dirs: [withFolderOfThatName, folder], timeout: 10_000 });
  expect(info).toMatchObject({ ...expected, path: join(folder, 'claude') });
});

it('gives a script from npm the folders where node is, also when its path was saved', async () => {
  const bin = join(programs({ codex: '#!/usr/bin/env node\nconsole.log("codex-cli 0.171.4")' }), 'codex');
  // With an empty `env`, the script's `#!/usr/bin/env node` can find `node` only through `dirs`,
  // which `detectShell` must put on the child's PATH even though `bin` rules out the search.
  const withNode = folderWith();
  symlinkSync(process.execPath, join(withNode, 'node'));
  expect(await detect('codex', { bin, env: {}, dirs: [withNode] })).toMatchObject({ state: 'ok', path: bin });
});

it('runs a program called "agent" only when it is Cursor’s own', async () => {
  // Leaves a file beside itself when run, so the test can tell a program that was rejected unseen
  // from one that was started first.
  const stranger = 'touch "$0.ran"; echo 1.0.0';
  const home = programs({ 'bin/agent': stranger, '.local/bin/agent': stranger });
  expect((await detect('cursor', { home, dirs: [join(home, 'bin')] })).state).toBe('missing');
  expect(['bin', '.local/bin'].filter((dir) => existsSync(join(home, dir, 'agent.ran')))).toEqual([]);

  const other = programs({ '.local/share/cursor-agent/run': 'echo 1.0.0' });
  mkdirSync(join(other, '.local/bin'));
  symlinkSync('../share/cursor-agent/run', join(other, '.local/bin/agent'));
  // With `dirs` empty, only the alias folders of the shell's own meta can lead to this link. Its
  // real path, inside `cursor-agent`, sets it apart from the strangers above.
  expect((await detect('cursor', { home: other, dirs: [] })).state).toBe('ok');
});

it('runs a version manager’s link by its own name', async () => {
  // Answers only when `$0` ends in `/codex`. Run by its real path it would exit with 1, and the
  // state would be `broken`.
  const folder = programs({ 'volta-shim': 'case $0 in */codex) echo 0.171.0;; *) exit 1;; esac' });
  symlinkSync('volta-shim', join(folder, 'codex'));
  expect(await detect('codex', { dirs: [folder] })).toMatchObject({ state: 'ok', path: join(folder, 'codex') });
});

describe('the login shell', () => {
  const ask = (profile: string, timeout: number) => {
    const HOME = folderWith({ '.bash_profile': profile });
    return { HOME, path: askLoginShell({ HOME, SHELL: '/bin/bash', PATH: '/usr/bin:/bin' }, timeout) };
  };

  it('gives its PATH, whatever its start files print', async () => {
    // One text is printed before the markers and one after them, when the shell exits.
    expect(await ask('echo welcome; PATH=/a:/b; trap "echo bye" EXIT', 20_000).path).toBe('/a:/b');
  });

  it('is given up when a start file hangs, and leaves nothing running', async () => {
    // `exec` keeps the process id, so the number in the file is that of the `sleep` itself, a
    // grandchild that must end along with the shell.
    const { HOME, path } = ask("sh -c 'echo $$ > ~/pid; exec sleep 600'", 2000);
    expect(await path).toBeUndefined();
    const status = `/proc/${readFileSync(join(HOME, 'pid'), 'utf8').trim()}/status`;
    // A killed process stays listed as a zombie, state `Z`, until its parent collects it, so that
    // counts as ended.
    await expect.poll(() => existsSync(status) && !/State:\s+Z/.test(readFileSync(status, 'utf8'))).toBe(false);
  });
});

describe('on Windows', () => {
  const npm = (path: string) => win32.join('C:\\Roaming\\npm', path);
  const claudeExe = 'node_modules/@anthropic-ai/claude-code/bin/claude.exe';
  const codexExe = 'node_modules/@openai/codex-win32-arm64/vendor/aarch64-pc-windows-msvc/bin/codex.exe';
  // Keys are full Windows paths and are compared exactly, so these cases run on any platform.
  const ioOf = (files: Record<string, string>) => {
    const texts = new Map(Object.entries(files).map(([path, text]) => [npm(path), text]));
    return { isFile: (path: string) => texts.has(path), read: (path: string) => texts.get(path) };
  };

  // An `.exe` wins over a shim beside it, and a shim that names only a `.js` file gives nothing.
  // From `C:\Roaming\npm`, `..\lib\dsh.exe` stays within `C:\Roaming` and is accepted, while
  // `..\..\evil.exe` climbs to `C:\` and is refused.
  it.each<[string, Record<string, string>, string | undefined]>([
    ['claude', { claude: '', 'claude.cmd': '@echo off', [claudeExe]: '' }, claudeExe],
    ['claude', { 'claude.exe': '', 'claude.cmd': '', [claudeExe]: '' }, 'claude.exe'],
    ['claude', { claude: '', 'claude.cmd': '"%dp0%\\cli.js"' }, undefined],
    ['codex', { 'codex.ps1': '', [codexExe]: '' }, codexExe],
    [
      'deepseek',
      { 'dsh.cmd': '"%dp0%\\node.exe" "%~dp0\\..\\lib\\dsh.exe" %*', '../lib/dsh.exe': '' },
      '../lib/dsh.exe',
    ],
    ['deepseek', { 'dsh.cmd': '"%dp0%\\..\\..\\evil.exe" "C:\\evil.exe"', '../../evil.exe': '' }, undefined],
  ])('finds the executable of %s, and never a shim (%#)', (id, files, expected) => {
    const { bin, winShim } = metaOf(id)!;
    expect(findWinExe(bin, ['C:\\empty', npm('')], ioOf(files), winShim)).toBe(expected && npm(expected));
  });

  it('resolves a saved shim, and has no Antigravity', async () => {
    // The extension in capitals checks that shims are recognised in any case.
    const winIo = ioOf({ 'claude.CMD': '', [claudeExe]: '', 'agy.exe': '' });
    expect(resolveWinPath(npm('claude.CMD'), winIo, metaOf('claude')!.winShim)).toBe(npm(claudeExe));
    const info = await detect('antigravity', {
      platform: 'win32',
      winIo,
      dirs: [npm('')],
      env: { GEMINI_API_KEY: 'x' },
    });
    expect(info).toMatchObject({ state: 'missing', badges: ['env-api-key'] });
  });
});

it('remembers a usable result only while its executable and the salt are the same', () => {
  const folder = folderWith({ claude: 'a' });
  const [path, file] = [join(folder, 'claude'), join(folder, 'new', 'cache.json')];
  const info = { id: 'claude', name: 'Claude Code', state: 'ok', path } as const;
  const cache = createDetectCache(file);
  // Each step must make the stored result unusable by itself. The order matters for the second:
  // the first has already set the time to 5, so after the append only the size differs. The last
  // dates the detection a day ahead, which `get` refuses.
  const changes = [
    () => utimesSync(path, 5, 5),
    () => [appendFileSync(path, 'b'), utimesSync(path, 5, 5)],
    () => cache.set({ ...info, state: 'broken' }, 's'),
    () => writeFileSync(file, '{{{'),
    () => cache.set(info, 'other'),
    () => cache.set({ ...info, version: {} as string }, 's'),
    () => cache.set(info, 's', Date.now() + 86_400_000),
  ];
  for (const change of changes) {
    // Storing again before each step also shows that `set` recovers from the damaged file.
    cache.set(info, 's', 1234);
    expect(cache.get('claude', 's')).toEqual({ info, at: 1234 });
    change();
    expect(cache.get('claude', 's')).toBeUndefined();
  }
});
