/*
 * Plays one turn in a real git project: a captured write, then five shell commands, then the list,
 * the diffs and a rewind. Each command runs between `commandFiles.watch` and the function it
 * gives, because changes are found by comparing git before and after. The commands build on one
 * another, so their order decides what is expected.
 */
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import { join } from 'node:path';
import { setFolder } from '@lumivane/runtime';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { captureFile, checkpoints, commandFiles, turnDiff, turnFiles } from './index.ts';

it('lists what a command changed beside what tools did, and rewinds only the latter', async () => {
  setFolder('userData', folderWith());
  const root = folderWith({ a: 'a0', b: 'b0', c: 'c0', mine: 'm0' });
  const at = (name: string) => join(root, name);
  const run = async (line: string) => {
    const ended = await commandFiles.watch('chat', root, line, 60_000);
    execFileSync('sh', ['-c', line], { cwd: root });
    await ended();
  };
  execFileSync('sh', ['-c', 'git init -q; git add .; git -c user.name=n -c user.email=e commit -qm one'], {
    cwd: root,
  });
  // Changed but never committed, so git can't give `m1` back. Its bytes are kept before the first
  // command, and the diff starts from `m1`, not `m0`.
  fs.writeFileSync(at('mine'), 'm1');
  checkpoints.begin('chat', 't1');
  const path = await captureFile('chat', at('a'), root);
  fs.writeFileSync(path, 'a1');
  await checkpoints.settle('chat', path);
  await run('echo a2 > a; printf b1 > b; printf new > d; printf m2 > mine');
  // The first former state of `b` stands: its diff runs from `b0` to `b2`, though `b1` lay between
  // and HEAD has moved.
  await run('printf b2 > b; git add .; git -c user.name=n -c user.email=e commit -qm two');
  await run('cat c');
  // As if the user saved it meanwhile.
  execFileSync('sh', ['-c', 'printf "printf 1 > note.md; printf 1 > e" > .git/user'], { cwd: root });
  // This line names neither file the script writes, so both count as `meanwhile`. The next command
  // names `e`, which clears the mark there and leaves it on `note.md`.
  await run('sh .git/user');
  await run('printf 2 > e');
  const files = await turnFiles('chat', 't1');
  expect(files.map((file) => [file.path.slice(root.length + 1), file.existed, file.byCommand, file.meanwhile])).toEqual(
    [
      ['a', true, undefined, undefined],
      ['mine', true, true, undefined],
      ['b', true, true, undefined],
      ['d', false, true, undefined],
      ['e', false, true, undefined],
      ['note.md', false, true, true],
    ],
  );
  const diffs = await Promise.all(['mine', 'b', 'd'].map((name) => turnDiff('chat', 't1', at(name))));
  expect(diffs).toEqual([
    { before: 'm1', after: 'm2' },
    { before: 'b0', after: 'b2' },
    { before: '', after: 'new' },
  ]);
  await checkpoints.rewind('chat', ['t1'], [at('a')]);
  expect(['a', 'b'].map((name) => fs.readFileSync(at(name), 'utf8'))).toEqual(['a0', 'b2']);
});
