import { existsSync } from 'node:fs';
import { readFile, rmdir } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { parseStatusZ } from '@lumivane/ai/fingerprints';
import type { Worktree } from '@lumivane/ai/subagents';
import { mt, tx } from '@lumivane/core/i18n';
import { makeFolder, saveFile } from '../../save/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';
import { gitChanges, gitCommitted } from './changes.ts';
import { git, gitOut } from './git.ts';

const COPIES = '.lumivane/worktrees/';

/** Merely running a project's tests leaves these. */
const CACHE = /(^|\/)(node_modules|__pycache__|\.venv|\.\w*_?cache)(\/|$)|\.(pyc|tsbuildinfo)$|\.DS_Store$/;

let lastChange: Promise<unknown> = Promise.resolve();

/** Git stumbles over a working copy that another of its processes has half made or half removed. */
function oneAtATime<T>(change: () => Promise<T>): Promise<T> {
  const result = lastChange.then(change);
  lastChange = result.catch(() => {});
  return result;
}

/** Keeps the working copies out of the project's `git status`. */
async function excludeCopies(top: string): Promise<void> {
  const gitFolder = realOf(resolve(top, await git(top, 'rev-parse', '--git-common-dir')));
  const file = join(gitFolder, 'info', 'exclude');
  if (realOf(file) !== file) return;
  const text = existsSync(file) ? await readFile(file, 'utf8') : '';
  if (text.includes(COPIES)) return;
  await makeFolder(dirname(file));
  await saveFile(file, `${text}${text && !text.endsWith('\n') ? '\n' : ''}${COPIES}\n`);
}

/** A repository can hold links, and a subagent may write freely wherever its folder really is. */
function refuseLink(path: string): void {
  if (realOf(path) !== path) throw new Error(tx('工作副本不能经过链接：{path}', { path }));
}

/** A fresh copy has no ignored files, so these too were made by the subagent: a report in `out/`, a local setting. */
async function holdsIgnoredWork(folder: string): Promise<boolean> {
  const options = ['--porcelain', '-z', '--untracked-files=all', '--ignored=matching', '--ignore-submodules=dirty'];
  const status = await gitOut(folder, 'status', ...options);
  return status === null || parseStatusZ(status, '').some((path) => !CACHE.test(path));
}

/** Anything that removing the copy and its branch could lose. What can't be inspected counts as work. */
async function holdsWork(folder: string, branch: string, base: string): Promise<boolean> {
  if ((await gitChanges(folder, ''))?.length !== 0 || (await holdsIgnoredWork(folder))) return true;
  // Besides the branch, every commit that the copy was ever on: one made on no branch is known only here.
  const visited = (await gitOut(folder, 'rev-list', '--walk-reflogs', 'HEAD', '--'))?.split('\n').filter(Boolean);
  const tips = new Set(['HEAD', `refs/heads/${branch}`, ...(visited ?? [])]);
  if ((await gitOut(folder, 'rev-list', '--count', ...tips, `^${base}`, '--'))?.trim() !== '0') return true;
  const submodules = await gitOut(folder, 'rev-parse', '--git-path', 'modules');
  return submodules === null || existsSync(resolve(folder, submodules.trim()));
}

const keptNote = (folder: string, branch: string) =>
  mt(
    `（改动在工作副本 ${folder}，分支 ${branch}，还没合进项目。要的话在工作副本里提交后 git merge ${branch}；不要的话 git worktree remove --force ${folder} && git branch -D ${branch}。）`,
    `(The changes are in the working copy ${folder} on branch ${branch} and are not merged into the project yet. To keep them, commit in the working copy and git merge ${branch}; to drop them, git worktree remove --force ${folder} && git branch -D ${branch}.)`,
  );

const removedNote = () =>
  mt('（工作副本里没有改动，已经清掉。）', '(No changes in the working copy; it has been removed.)');

/** A working copy of the project's repository on a new branch. Null when the project is in no repository. */
export async function makeWorktree(projectRoot: string, id: string): Promise<Worktree | null> {
  const answer = await git(projectRoot, 'rev-parse', '--show-toplevel').catch(() => '');
  const [top, project] = [answer && realOf(resolve(answer)), realOf(projectRoot)];
  // A repository's settings can name any folder as its top.
  if (!top || !isInside(project, top)) return null;
  const folder = join(top, COPIES, id);
  const branch = `lumivane/sub-${id}`;
  const subfolder = relative(top, project);
  // A copy would hold nothing of a project that its repository ignores.
  if (subfolder && (await gitOut(top, 'check-ignore', '--', `./${subfolder}`))) return null;
  const root = join(folder, subfolder);
  const prefix = subfolder && `${subfolder.split(sep).join('/')}/`;
  const base = await git(top, 'rev-parse', 'HEAD');
  refuseLink(folder);

  const remove = () =>
    oneAtATime(async () => {
      await git(top, 'worktree', 'remove', '--force', folder);
      await git(top, 'branch', '-D', branch);
      await rmdir(dirname(folder));
      await rmdir(dirname(dirname(folder)));
    }).catch(() => {});

  await oneAtATime(async () => {
    await excludeCopies(top).catch(() => {});
    await git(top, 'worktree', 'add', '--no-checkout', '-b', branch, folder, base);
  });
  try {
    // A step of its own, because only now can the settings be read that hold within the copy.
    await git(folder, '--work-tree', folder, 'reset', '--hard', '--quiet');
    refuseLink(root);
    await makeFolder(root);
  } catch (error) {
    await remove();
    throw error;
  }

  return {
    root,
    branch,
    async changed() {
      const lists = await Promise.all([
        gitChanges(folder, prefix),
        gitCommitted(folder, `${base}..HEAD`, prefix),
        gitCommitted(folder, `${base}..refs/heads/${branch}`, prefix),
      ]);
      return [...new Set(lists.flatMap((paths) => paths ?? []))];
    },
    async finish() {
      if (await holdsWork(folder, branch, base)) return { kept: true, note: keptNote(folder, branch) };
      await remove();
      return { kept: false, note: removedNote() };
    },
  };
}
