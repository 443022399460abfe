/*
 * Makes working copies in repositories built for each test and judges them by what git and the
 * disk show afterwards: branches, status, folders and marker files. A copy comes from
 * makeWorktree, gets work in its root, and ends with finish(), whose kept tells whether folder and
 * branch stay. The userData folder is set once and shared by the tests, and its list of unfinished
 * copies is looked at again after a simulated restart.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { changedPaths, HEAD_KEY } from '@lumivane/ai/fingerprints';
import { getFolder, setFolder } from '@lumivane/runtime';
import { describe, expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { repositoryWith, shell } from '../../../../tests/subagents/repository.ts';
import { gitFingerprints, makeWorktree } from './index.ts';

// A damaged list of earlier copies hinders no new one.
setFolder('userData', folderWith({ 'unfinished-copies.json': '{"copies":[null]}' }));

/**
 * For folders where a copy must come about; makeWorktree answers null where there is none to make,
 * and those tests call it directly.
 */
const copyOf = async (root: string, id = 'a') => (await makeWorktree(root, id))!;
const branches = (root: string) => shell(root, "git branch --format='%(refname:short)'").split('\n');

describe('a working copy', () => {
  it('leaves nothing behind when nothing changed, also when many are made at once', async () => {
    const top = repositoryWith({ 'a.txt': 'a' });
    const copies = await Promise.all(['a', 'b', 'c', 'd', 'e', 'f'].map((id) => copyOf(top, id)));
    expect(readFileSync(join(copies[5].root, 'a.txt'), 'utf8')).toBe('a');
    expect(shell(top, 'git status --porcelain')).toBe('');
    // Splitting at a text that occurs once gives two pieces, so six copies made at once added the
    // line a single time; written twice, it would give three.
    expect(readFileSync(join(top, '.git/info/exclude'), 'utf8').split('.lumivane/worktrees/')).toHaveLength(2);

    for (const { kept } of await Promise.all(copies.map((copy) => copy.finish()))) expect(kept).toBe(false);
    expect(branches(top)).toEqual(['main']);
    expect(readdirSync(top).sort()).toEqual(['.git', 'a.txt']);
  });

  it('maps a project in a subfolder, reached through a link', async () => {
    const top = repositoryWith({ 'app/a.txt': 'a', 'app/old.txt': 'old', 'other.txt': 'o' });
    const link = join(folderWith(), 'link');
    symlinkSync(join(top, 'app'), link);
    const copy = await copyOf(link);
    expect(copy.root).toBe(join(top, '.lumivane/worktrees/a/app'));
    // One committed edit, one uncommitted rename to a name with a space and non-ASCII letters, and
    // one edit outside the subfolder. The rename counts as two paths, old and new, while other.txt
    // stays out since it lies above app.
    shell(copy.root, 'echo b > a.txt && git commit -qam b && git mv old.txt "新 的.txt" && echo x > ../other.txt');
    expect((await copy.changed()).sort()).toEqual(['a.txt', 'old.txt', '新 的.txt']);
  });

  // A third entry is the text expected in the note, in place of the default merge command. In the
  // third row the checked-out tree is clean and equals main, so only the copy's branch holds the
  // work. In the fourth the commit is on no branch at all and would be lost with the copy.
  it.each([
    ['a new file that the settings hide', 'git config status.showUntrackedFiles no && echo b > b.txt'],
    ['a file that git ignores', 'mkdir out && echo b > out/report.txt', '没有要合并的改动'],
    ['a commit, then another one checked out', 'echo b > a.txt && git commit -qam b && git checkout -q --detach main'],
    ['a commit on no branch', 'git checkout -q --detach && echo b > a.txt && git commit -qam b && git checkout -q -'],
  ])('is kept with %s', async (_, work, note = 'git merge lumivane/sub-a') => {
    const top = repositoryWith({ 'a.txt': 'a', '.gitignore': 'out\n' });
    const copy = await copyOf(top);
    shell(copy.root, work);
    expect(await copy.finish()).toMatchObject({ kept: true, note: expect.stringContaining(note) });
    expect(branches(top)).toContain('lumivane/sub-a');
    expect(existsSync(copy.root)).toBe(true);
  });

  it('is removed with nothing but caches in it, and is none for a project that the repository ignores', async () => {
    const top = repositoryWith({ 'app/a.py': 'a', '.gitignore': '__pycache__\n/private\n' });
    const copy = await copyOf(join(top, 'app'));
    // Ignored by git like out/report.txt above, yet a cache does not count as work.
    shell(copy.root, 'mkdir __pycache__ && touch __pycache__/a.pyc');
    expect((await copy.finish()).kept).toBe(false);
    mkdirSync(join(top, 'private/site'), { recursive: true });
    expect(await makeWorktree(join(top, 'private/site'), 'b')).toBeNull();
  });

  it('is cleared in the next run when a kill left it, unless it holds work', async () => {
    const top = repositoryWith({ 'a.txt': 'a' });
    const [, worked] = [await copyOf(top, 'idle'), await copyOf(top, 'worked')];
    writeFileSync(join(worked.root, 'a.txt'), 'b');
    // Fresh modules remember nothing of the first run, so the next one knows the copies only by
    // what is on disk. The runtime must be told the userData folder again for the same reason.
    vi.resetModules();
    const nextRun = await import('./index.ts');
    (await import('@lumivane/runtime')).setFolder('userData', getFolder('userData'));
    await nextRun.clearLostCopies();
    expect(branches(top)).toEqual(['lumivane/sub-worked', 'main']);
    expect(readdirSync(join(top, '.lumivane/worktrees'))).toEqual(['worked']);
    // The list ends empty although the worked copy stays: a kept copy is taken off it too.
    expect(readFileSync(join(getFolder('userData'), 'unfinished-copies.json'), 'utf8')).toBe('[]');
  });

  it('is none outside a repository, and fails in one without a commit', async () => {
    const folder = folderWith();
    expect(await makeWorktree(folder, 'a')).toBeNull();
    expect(await gitFingerprints(folder)).toBeNull();
    shell(folder, 'git init -q');
    await expect(makeWorktree(folder, 'a')).rejects.toThrow('HEAD');
  });
});

describe('a hostile repository', () => {
  it('gets none of its programs run', async () => {
    const top = repositoryWith({ 'a.txt': 'a', 'b.md': 'b', '.gitattributes': '*.txt filter=x.y\n*.md filter=late' });
    const marks = folderWith();
    // Leaves a file named after the program as proof of a run; cat passes the content on, as a
    // filter must.
    const program = (name: string) => `touch ${marks}/${name}; cat`;
    for (const hook of ['post-checkout', 'reference-transaction', 'post-index-change'])
      writeFileSync(join(top, '.git/hooks', hook), `#!/bin/sh\ntouch ${marks}/${hook}`, { mode: 0o755 });
    // This filter sits in a file of its own that the config includes only while a lumivane/ branch
    // is checked out, so settings read on main do not show it.
    writeFileSync(
      join(top, '.git/late'),
      `[filter "late"]\nsmudge = "${program('late')}"\nclean = "${program('late')}"`,
    );
    appendFileSync(
      join(top, '.git/config'),
      `[core]\nfsmonitor = "touch ${marks}/monitor; false"
[filter "x.y"]\nsmudge = "${program('smudge')}"\nclean = "${program('clean')}"\nrequired = true
[includeIf "onbranch:lumivane/**"]\npath = late\n`,
    );

    const [unchanged, changed] = [await copyOf(top, 'a'), await copyOf(top, 'b')];
    for (const root of [top, changed.root]) for (const name of ['a.txt', 'b.md']) writeFileSync(join(root, name), 'z');
    expect(await changed.changed()).toEqual(['a.txt', 'b.md']);
    expect(Object.keys((await gitFingerprints(top))!)).toContain('a.txt');
    expect([(await unchanged.finish()).kept, (await changed.finish()).kept]).toEqual([false, true]);
    expect(readdirSync(marks)).toEqual([]);

    // The counterpart: plain git in the same repository does start these programs, so the empty
    // folder above means something. The branch name starts with lumivane/ to bring in the late
    // filter.
    execFileSync('git', ['worktree', 'add', '-q', '-b', 'lumivane/plain', join(folderWith(), 'plain')], { cwd: top });
    expect(readdirSync(marks)).toEqual(expect.arrayContaining(['late', 'monitor', 'post-checkout', 'smudge']));
  });

  it('cannot lead a copy out of the project', async () => {
    const outside = folderWith();
    const linked = repositoryWith({ 'a.txt': 'a' });
    symlinkSync(outside, join(linked, '.lumivane'));
    await expect(makeWorktree(linked, 'a')).rejects.toThrow('链接');

    // HEAD holds app as a link while a real folder stands in its place on disk, so a checkout in
    // the copy would bring the link back.
    const swapped = repositoryWith({ 'a.txt': 'a' });
    shell(swapped, `ln -s ${outside} app && git add app && git commit -qm link`);
    rmSync(join(swapped, 'app'));
    mkdirSync(join(swapped, 'app'));
    await expect(makeWorktree(join(swapped, 'app'), 'a')).rejects.toThrow('链接');
    expect(branches(swapped)).toEqual(['main']);

    const moved = repositoryWith({ 'a.txt': 'a' });
    shell(moved, `git config core.worktree ${outside}`);
    expect(await makeWorktree(moved, 'a')).toBeNull();
    expect(readdirSync(outside)).toEqual([]);
  });
});

it('fingerprints tell what a command changed, committed or not', async () => {
  const root = repositoryWith({ 'a.txt': 'a', 'gone.txt': 'g', 'dirty.txt': 'd' });
  shell(root, 'echo more >> dirty.txt');
  const before = (await gitFingerprints(root))!;
  shell(
    root,
    'echo b > a.txt && git commit -qam b && rm gone.txt && mkdir many && for n in $(seq 100); do touch many/$n; done',
  );
  // The 102 are the 100 files in many, a.txt and gone.txt. The commit takes in dirty.txt as well,
  // but with the content it already had in the first fingerprints, so it does not count. The
  // earlier HEAD is passed so that the committed a.txt is found.
  const changed = changedPaths(before, (await gitFingerprints(root, before[HEAD_KEY]))!);
  expect(changed).toHaveLength(102);
  expect(changed.filter((path) => !path.startsWith('many/')).sort()).toEqual(['a.txt', 'gone.txt']);
});
