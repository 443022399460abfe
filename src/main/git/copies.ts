// Separate working copies, of subagents and of hub chats: git worktrees below the repository's top.

import { existsSync } from 'node:fs';
import { lstat, rmdir } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { createQueue } from '@lumivane/core/queue';
import { readRegular } from '../regular-files/index.ts';
import { makeFolder, saveFile } from '../save/index.ts';
import { isInside, realOf } from '../workspace/index.ts';
import { gitLine, gitOk, gitOut } from './run.ts';
import { type GitCtx, splitZ } from './start.ts';

export const COPIES = '.lumivane/worktrees/';

/** Merely running a project's tests leaves these. */
const CACHE = /(^|\/)(node_modules|__pycache__|\.venv|\.\w*_?cache)(\/|$)|\.(pyc|tsbuildinfo)$|\.DS_Store$/;

export interface Place {
  /** The repository's top folder. */
  top: string;
  /** The project's path below it; empty for the top itself. */
  subfolder: string;
}

interface Copy {
  folder: string;
  branch: string;
}

/** Git stumbles over a working copy that another of its processes has half made or half removed. */
const oneAtATime = createQueue();

/** Where a project lies in its repository. Null when a copy of that would hold nothing of the project. */
export async function placeOf(projectRoot: string): Promise<Place | null> {
  const answer = await gitLine({ cwd: projectRoot }, ['rev-parse', '--show-toplevel']).catch(() => '');
  const [top, project] = [answer && realOf(resolve(answer)), realOf(projectRoot)];
  // A repository's settings can name any folder as its top.
  if (!top || !isInside(project, top)) return null;
  const subfolder = relative(top, project);
  if (subfolder && (await gitOut({ cwd: top }, ['check-ignore', '--', `./${subfolder}`]))) return null;
  return { top, subfolder };
}

/** Keeps the working copies out of the project's `git status`. */
async function excludeCopies(top: GitCtx): Promise<void> {
  const gitFolder = realOf(resolve(top.cwd, await gitLine(top, ['rev-parse', '--git-common-dir'])));
  const file = join(gitFolder, 'info', 'exclude');
  if (realOf(file) !== file) return;
  const old = existsSync(file) ? await readRegular(file) : Buffer.alloc(0);
  if (old.includes(COPIES)) return;
  const lineBreak = old.length > 0 && old.at(-1) !== 0x0a ? '\n' : '';
  await makeFolder(dirname(file));
  await saveFile(file, Buffer.concat([old, Buffer.from(`${lineBreak}${COPIES}\n`)]));
}

/** A repository can hold links, and an agent may write freely wherever its folder really is. */
function refuseLink(path: string): void {
  if (realOf(path) !== path) throw new Error(tx('工作副本不能经过链接：{path}', { path }));
}

/** Removes a copy and its branch, whatever they hold. */
export const removeCopy = (top: GitCtx, { folder, branch }: Copy): Promise<void> =>
  oneAtATime(async () => {
    await gitOk(top, ['worktree', 'remove', '--force', folder]);
    if (await gitOut(top, ['rev-parse', '-q', '--verify', `refs/heads/${branch}`])) {
      await gitOk(top, ['branch', '-D', branch]);
    }
    for (const parent of [dirname(folder), dirname(dirname(folder))]) await rmdir(parent).catch(() => {});
  });

/** Makes a copy of a commit on a new branch, and gives the project's folder in it. */
export async function addCopy(top: GitCtx, copy: Copy, base: string, subfolder: string): Promise<string> {
  const { folder, branch } = copy;
  const root = join(folder, subfolder);
  refuseLink(folder);
  await oneAtATime(async () => {
    await excludeCopies(top).catch(() => {});
    await gitOk(top, ['worktree', 'add', '--no-checkout', '-b', branch, folder, base]);
  });
  try {
    // A step of its own, because only now can the settings be read that hold within the copy.
    await gitOk({ ...top, cwd: folder, workTree: folder }, ['reset', '--hard', '--quiet']);
    refuseLink(root);
    await makeFolder(root);
    return root;
  } catch (error) {
    await removeCopy(top, copy).catch(() => {});
    throw error;
  }
}

const isIgnored = (record: string) => record.startsWith('!! ');
const isCache = (record: string) => isIgnored(record) && CACHE.test(record.slice(3));

/** How much room the files take that Git ignores, in bytes. Undefined when the copy holds other work too. */
export async function ignoredOnly(top: GitCtx, copy: Copy, base: string): Promise<number | undefined> {
  if (await holdsWork(top, copy, base, isIgnored)) return undefined;
  const list = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard'];
  const paths = splitZ((await gitOut({ ...top, cwd: copy.folder }, list)) ?? '');
  let size = 0;
  for (const path of paths) size += (await lstat(join(copy.folder, path)).catch(() => undefined))?.size ?? 0;
  return size;
}

/** Anything beyond `base` that removing the copy and its branch could lose. What can't be inspected counts as work. */
export async function holdsWork(
  top: GitCtx,
  { folder, branch }: Copy,
  base: string,
  isNothing = isCache,
): Promise<boolean> {
  const ask = (...args: string[]) => gitOut({ ...top, cwd: folder }, args);
  // A fresh copy has no ignored files, so these too were made in it: a report in `out/`, a local setting.
  const listed = ['--untracked-files=all', '--ignored=matching', '--ignore-submodules=dirty'];
  const status = await ask('status', '--porcelain', '-z', ...listed);
  if (status === null || !splitZ(status).every(isNothing)) return true;
  // Besides the branch, every commit that the copy was ever on: one made on no branch is known only here.
  const visited = (await ask('rev-list', '--walk-reflogs', 'HEAD', '--'))?.split('\n').filter(Boolean);
  const tips = new Set(['HEAD', `refs/heads/${branch}`, ...(visited ?? [])]);
  if ((await ask('rev-list', '--count', ...tips, `^${base}`, '--'))?.trim() !== '0') return true;
  const submodules = await ask('rev-parse', '--git-path', 'modules');
  return submodules === null || existsSync(resolve(folder, submodules.trim()));
}
