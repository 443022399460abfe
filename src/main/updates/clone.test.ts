/*
 * Tries the clone updates on real Git repositories in a temporary folder, where `site` plays the
 * remote and `app` is cloned from it. Commits published in `site` are what a check should find and
 * an install should merge. Each call of `updates()` creates a new object, so only the repositories
 * and the commit handed from check to install carry anything over.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { createCloneUpdates } from './clone.ts';

let folder: string;
const at = (...names: string[]) => join(folder, ...names);
/**
 * The identity is given with each command, so commits work on a machine where Git has none
 * configured.
 */
const git = (place: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: at(place), encoding: 'utf8' });
/**
 * `--allow-empty` permits a commit that changes no file, as when "Sing louder" repeats version
 * 1.1.0.
 */
function publish(name: string, version: string): void {
  writeFileSync(at('site', 'package.json'), JSON.stringify({ version }));
  git('site', 'add', '.');
  git('site', 'commit', '--allow-empty', '-qm', name);
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'clone-'));
  mkdirSync(at('site'));
  git('site', 'init', '-q', '-b', 'main');
  publish('First', '1.0.0');
  git('.', 'clone', '-q', at('site'), 'app');
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => rmSync(folder, { recursive: true, force: true });
});
const updates = () => createCloneUpdates(at('app'), '1.0.0');

it('finds what the remote has beyond the clone, and takes it over as long as nothing of the user’s is in the way', async () => {
  expect(await updates().check()).toMatchObject({ newer: false, latest: '1.0.0' });
  publish('Sing', '1.1.0');
  publish('Sing louder', '1.1.0');
  // The hash differs from run to run, hence the pattern. Git lists the newest commit first, so
  // "Sing louder" stands before "Sing".
  const found = {
    newer: true,
    latest: expect.stringMatching(/^1\.1\.0 \([\da-f]+\)$/),
    notes: expect.stringMatching(/Sing louder\nSing$/),
  };
  writeFileSync(at('app', 'package.json'), 'mine');
  expect(await updates().check()).toMatchObject({ ...found, canInstall: false, notes: expect.stringContaining('Git') });
  // `install` doesn't ask for `canInstall`; it is Git's merge that stops rather than overwrite the
  // changed package.json.
  await expect(updates().install((await updates().check()).commit)).rejects.toThrow();
  expect(readFileSync(at('app', 'package.json'), 'utf8')).toBe('mine');
  git('app', 'checkout', '-q', 'package.json');
  expect(await updates().check()).toMatchObject({ ...found, canInstall: true });
  await updates().install((await updates().check()).commit);
  expect(await updates().check()).toMatchObject({ newer: false });
  expect(readFileSync(at('app', 'package.json'), 'utf8')).toContain('1.1.0');

  publish('Hum', '1.2.0');
  git('app', 'commit', '-q', '--allow-empty', '-m', 'Mine');
  // Both sides now have a commit of their own, so HEAD is no longer the merge base and can't
  // simply be moved forward.
  expect(await updates().check()).toMatchObject({ newer: true, canInstall: false });
});

it('tells what would come, and installs just that, though more has come since', async () => {
  const lock = (packages: object) => writeFileSync(at('site', 'package-lock.json'), JSON.stringify({ packages }));
  lock({ '': {}, 'node_modules/a': { version: '1' }, 'node_modules/b': { version: '1' } });
  publish('Use packages', '1.0.0');
  await updates().install((await updates().check()).commit);
  const hums = { version: '2', hasInstallScript: true };
  // The root entry changes as well, but only paths with `node_modules/` count and `a` stays the
  // same, which leaves one package.
  lock({ '': { version: '2' }, 'node_modules/a': { version: '1' }, 'node_modules/b': hums });
  publish('Hum', '1.1.0');
  const shown = await updates().check();
  expect(shown.notes).toBe('origin/main 上有 1 处新改动\n会安装或更换 1 个软件包\n其中带安装脚本的：b\n\nHum');
  publish('Shout', '1.2.0');
  // This fetch moves the remote branch on to "Shout". The commit shown earlier is still among its
  // ancestors, so it can be installed, and nothing beyond it comes along.
  await updates().check();
  await updates().install(shown.commit);
  expect(git('app', 'log', '-1', '--format=%s')).toBe('Hum\n');

  const gone = (await updates().check()).commit;
  git('site', 'reset', '-q', '--hard', 'HEAD~1');
  publish('Whisper', '1.2.0');
  // After this fetch the branch no longer contains "Shout", so its commit is refused although it
  // was offered before.
  await updates().check();
  await expect(updates().install(gone)).rejects.toThrow('再检查一次');
});

it('says why it can’t tell, and where the remote can be looked at', async () => {
  git('app', 'remote', 'set-url', 'origin', 'git@code.example:team/app.git');
  expect(await updates().page()).toBe('https://code.example/team/app');
  git('app', 'remote', 'set-url', 'origin', 'ssh://git@code.example:2222/team/app.git');
  expect(await updates().page()).toBe('https://code.example/team/app');
  git('app', 'remote', 'set-url', 'origin', at('gone'));
  await expect(updates().check()).rejects.toThrow('检查更新失败');
  git('app', 'branch', '--unset-upstream');
  await expect(updates().check()).rejects.toThrow('远程分支');
  // The three faults are made in the reverse order of the checks: fetching comes last, the
  // followed branch before it, and the `.git` folder first. So each new fault hides the earlier
  // ones.
  rmSync(at('app', '.git'), { recursive: true });
  await expect(updates().check()).rejects.toThrow('不是用 Git 克隆的');
});
