import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { createCloneUpdates } from './clone.ts';

let folder: string;
const at = (...names: string[]) => join(folder, ...names);
const git = (place: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: at(place), encoding: 'utf8' });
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
  return () => rmSync(folder, { recursive: true, force: true });
});
const updates = () => createCloneUpdates(at('app'), '1.0.0');

it('finds what the remote has beyond the clone, and takes it over as long as nothing of the user’s is in the way', async () => {
  expect(await updates().check()).toMatchObject({ newer: false, latest: '1.0.0' });
  publish('Sing', '1.1.0');
  publish('Sing louder', '1.1.0');
  const found = {
    newer: true,
    latest: expect.stringMatching(/^1\.1\.0 \([\da-f]+\)$/),
    notes: expect.stringMatching(/Sing louder\nSing$/),
  };
  writeFileSync(at('app', 'package.json'), 'mine');
  expect(await updates().check()).toMatchObject({ ...found, canInstall: false, notes: expect.stringContaining('Git') });
  await expect(updates().install()).rejects.toThrow();
  expect(readFileSync(at('app', 'package.json'), 'utf8')).toBe('mine');
  git('app', 'checkout', '-q', 'package.json');
  expect(await updates().check()).toMatchObject({ ...found, canInstall: true });
  await updates().install();
  expect(await updates().check()).toMatchObject({ newer: false });
  expect(readFileSync(at('app', 'package.json'), 'utf8')).toContain('1.1.0');

  publish('Hum', '1.2.0');
  git('app', 'commit', '-q', '--allow-empty', '-m', 'Mine');
  expect(await updates().check()).toMatchObject({ newer: true, canInstall: false });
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
  rmSync(at('app', '.git'), { recursive: true });
  await expect(updates().check()).rejects.toThrow('不是用 Git 克隆的');
});
