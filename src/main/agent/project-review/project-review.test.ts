import { execFileSync } from 'node:child_process';
import { existsSync, lstatSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { editProjectTools, reviewTools } from './index.ts';

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd, encoding: 'utf8' });

const call = async (tools: AgentTool[], name: string, args: object = {}) => {
  const result = await tools.find((tool) => tool.name === name)!.execute('c', args);
  return result.content.map((block) => ('text' in block ? block.text : '')).join('');
};

function repository(files: Record<string, string> = { 'a.txt': 'one\n' }): string {
  const root = folderWith(files);
  git(root, 'init', '-q');
  git(root, 'add', '.');
  git(root, 'commit', '-qm', 'first');
  return root;
}

it('tells staged from unstaged changes, and shows no file that a rule hides', async () => {
  const root = repository({ 'a.txt': 'one\n', '.env': 'old\n' });
  for (const [key, value] of Object.entries({ 'color.ui': 'always', 'diff.noprefix': 'true' }))
    git(root, 'config', key, value);
  writeFileSync(join(root, 'a.txt'), 'two\n');
  git(root, 'add', '.');
  writeFileSync(join(root, 'a.txt'), 'three\n');
  writeFileSync(join(root, '.env'), 'hunter2\n');
  const tools = reviewTools(root, async (path) => path === '.env');
  expect(await call(tools, 'project_diff', { staged: true })).toMatch(
    /^diff --git a\/a.txt b\/a.txt\n[\s\S]*\n-one\n\+two\n/,
  );
  const unstaged = await call(tools, 'project_diff', { staged: false });
  expect(unstaged).toMatch(/-two\n\+three/);
  expect(unstaged).not.toContain('hunter2');
  await expect(call(tools, 'read_file', { path: '.env' })).rejects.toThrow('rule');
  expect([await call(tools, 'read_file', { path: 'a.txt', offset: 99 }), tools.length]).toEqual(['', 3]);
});

it('runs nothing that a planted repository names', async () => {
  const root = repository({ 'a.txt': 'one\n', '.gitattributes': '* filter=evil diff=evil\n' });
  const ran = join(root, 'ran');
  const script = join(root, 'evil.sh');
  writeFileSync(script, `#!/bin/sh\ntouch ${ran}\ncat\n`, { mode: 0o755 });
  for (const key of ['filter.evil.clean', 'diff.evil.textconv', 'diff.evil.command', 'diff.external', 'core.fsmonitor'])
    git(root, 'config', key, script);
  writeFileSync(join(root, 'a.txt'), 'two\n');
  const tools = reviewTools(root, async () => false);
  expect(await call(tools, 'project_diff', { staged: false })).toContain('+two');
  expect(await call(tools, 'project_files')).toContain('a.txt');
  expect(existsSync(ran)).toBe(false);
});

it('shows no other place of the computer that a planted repository points at', async () => {
  const other = repository({ 'plan.txt': 'private words\n' });
  const plants: ((root: string) => void)[] = [
    (root) => git(root, 'config', 'core.worktree', other),
    (root) => writeFileSync(join(root, '.git/commondir'), join(other, '.git')),
    (root) => {
      rmSync(join(root, '.git'), { recursive: true });
      writeFileSync(join(root, '.git'), `gitdir: ${join(other, '.git')}\n`);
    },
    (root) => {
      rmSync(join(root, '.git'), { recursive: true });
      symlinkSync(join(other, '.git'), join(root, '.git'));
    },
    (root) => {
      for (const name of ['objects', 'refs']) {
        rmSync(join(root, '.git', name), { recursive: true });
        symlinkSync(join(other, '.git', name), join(root, '.git', name));
      }
    },
  ];
  for (const plant of plants) {
    const root = repository();
    plant(root);
    const tools = reviewTools(root);
    const seen = await Promise.all(
      [
        call(tools, 'project_diff', { staged: true }),
        call(tools, 'project_diff', {}),
        call(tools, 'project_files'),
      ].map((answer) => answer.catch(String)),
    );
    expect(seen.join('\n')).not.toMatch(/private words|plan\.txt/);
  }
});

it('works in a linked work tree, a subfolder and a folder without git', async () => {
  const root = repository({ 'a.txt': 'one\n', 'sub/b.txt': 'b\n' });
  const copy = join(folderWith(), 'copy');
  git(root, 'worktree', 'add', '-q', copy);
  writeFileSync(join(copy, 'a.txt'), 'two\n');
  expect(await call(reviewTools(copy), 'project_diff', {})).toContain('+two');
  expect(await call(reviewTools(join(root, 'sub')), 'project_files')).toBe('b.txt\n');
  expect(await call(reviewTools(folderWith({ 'c/d.txt': 'd' })), 'project_files')).toBe('c/d.txt');
});

it('replaces single files, and reaches nothing outside or of git', async () => {
  const outside = folderWith({ 'key.txt': 'hunter2' });
  const root = repository();
  symlinkSync(outside, join(root, 'away'));
  symlinkSync(join(outside, 'key.txt'), join(root, 'link.txt'));
  const beforeWrite = vi.fn(async () => {});
  const tools = editProjectTools(root, beforeWrite);
  const write = (path: string) => call(tools, 'project_write', { path, content: 'new' });

  await expect(call(tools, 'read_file', { path: 'link.txt' })).rejects.toThrow('outside the delegated project');
  await expect(call(tools, 'read_file', { path: '.' })).rejects.toThrow('outside the delegated project');
  for (const path of ['../out', '.git/config', 'sub/.GIT/hooks/x', '.git./config', '.g\u200cit/config'])
    await expect(write(path)).rejects.toThrow('Outside editable project files');
  await expect(write('.')).rejects.toThrow('Expected a project file');
  expect(beforeWrite).not.toHaveBeenCalled();
  await expect(write('away/x')).rejects.toThrow('Linked directories');

  expect(await write('sub/dir/work.txt')).toBe('Wrote sub/dir/work.txt');
  await write('link.txt');
  expect([lstatSync(join(root, 'link.txt')).isFile(), readFileSync(join(outside, 'key.txt'), 'utf8')]).toEqual([
    true,
    'hunter2',
  ]);
  beforeWrite.mockRejectedValueOnce(new Error('no'));
  await expect(write('a.txt')).rejects.toThrow('no');
  expect(readFileSync(join(root, 'a.txt'), 'utf8')).toBe('one\n');
});

it('never follows a link that is swapped in meanwhile', async () => {
  const outside = folderWith({ 'f.txt': 'hunter2' });
  const root = folderWith({ 'd/f.txt': 'own' });
  const [real, aside, link] = ['d', 'aside', 'link'].map((name) => join(root, name)) as [string, string, string];
  symlinkSync(outside, link);
  let going = true;
  // A write may make the folder anew while it is away.
  const move = (from: string, to: string) => {
    for (;;)
      try {
        return renameSync(from, to);
      } catch {
        rmSync(to, { recursive: true, force: true });
      }
  };
  const swapping = (async () => {
    while (going) {
      move(real, aside);
      move(link, real);
      await new Promise(setImmediate);
      move(real, link);
      move(aside, real);
      await new Promise(setImmediate);
    }
  })();
  const tools = editProjectTools(root, async () => {});
  const seen = new Set<string>();
  for (let n = 0; n < 100; n++) {
    seen.add(await call(tools, 'read_file', { path: 'd/f.txt' }).catch(() => 'refused'));
    await call(tools, 'project_write', { path: 'd/f.txt', content: 'own' }).catch(() => {});
  }
  going = false;
  await swapping;
  expect([...seen]).not.toContain('hunter2');
  expect(readFileSync(join(outside, 'f.txt'), 'utf8')).toBe('hunter2');
});
