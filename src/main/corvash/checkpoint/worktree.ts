// A chat can work in a copy of the project, on a branch of its own.
import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import type { WorktreeFinish } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { addCopy, COPIES, gitLine, holdsWork, placeOf, removeCopy } from '../../git/index.ts';
import { readRegular } from '../../regular-files/index.ts';
import { saveFile } from '../../save/index.ts';
import { resolveRef, sha1 } from './snapshots/refs.ts';

export interface Worktree {
  /** The chat's project folder from now on: `dir`, or the project's subfolder in it. */
  root: string;
  /** The repository's top folder. */
  top: string;
  dir: string;
  branch: string;
  id: string;
}

const COPY_FOLDER = /^.*\/\.lumivane\/worktrees\/kvr-[0-9a-f]{10}(?=\/|$)/s;

const idOf = (sid: string) => sha1(sid).slice(0, 10);
const branchOf = (sid: string) => `lumivane/kvr-${idOf(sid)}`;

/** In the copy's git folder, where neither snapshots nor `git status` see it. */
const ownerFile = async (dir: string) =>
  join(await gitLine({ cwd: dir }, ['rev-parse', '--absolute-git-dir']), 'lumivane-owner');

/** With slashes: the chat's own copy that the folder is or lies in. */
async function ownCopy(sid: string, folder: string): Promise<string | null> {
  try {
    const [dir] = COPY_FOLDER.exec((await realpath(folder)).replaceAll(sep, '/')) ?? [];
    return dir && (await readRegular(await ownerFile(dir))).toString() === sid ? dir : null;
  } catch {
    return null;
  }
}

export const ownsWorktree = async (sid: string, folder: string): Promise<boolean> => !!(await ownCopy(sid, folder));

/** The copy that a folder lies in, or did while it was there. */
export const copyAround = (folder: unknown): string | undefined =>
  typeof folder === 'string' ? COPY_FOLDER.exec(folder.replaceAll(sep, '/'))?.[0] : undefined;

/** Whether somebody has removed it by hand. When its repository is missing too, the disk may not be connected. */
export const isRemovedCopy = (dir: string): boolean => !existsSync(dir) && existsSync(resolve(dir, '../../..'));

/** Gives the same copy when asked again. Null outside a repository, and in one without a commit. */
export async function createWorktree(sid: string, projectRoot: string): Promise<Worktree | null> {
  const place = await placeOf(await realpath(projectRoot));
  const base = place && (await resolveRef({ cwd: place.top }, 'HEAD'));
  if (!base) return null;
  const { top, subfolder } = place;
  const [id, branch] = [idOf(sid), branchOf(sid)];
  const dir = join(top, COPIES, `kvr-${id}`);
  if (!(await ownsWorktree(sid, dir))) {
    const copy = { folder: dir, branch };
    await addCopy({ cwd: top }, copy, base, subfolder);
    try {
      await saveFile(await ownerFile(dir), sid);
    } catch (error) {
      await removeCopy({ cwd: top }, copy).catch(() => {});
      throw error;
    }
  }
  return { root: join(dir, subfolder), top, dir, branch, id };
}

/** Removes the copy and its branch, unless they hold something that the main folder lacks. */
export async function finishWorktree(sid: string, folder: string, force = false): Promise<WorktreeFinish> {
  const dir = await ownCopy(sid, folder);
  if (!dir) throw new Error(tx('这不是这段对话的独立工作副本'));
  const top = { cwd: dir.slice(0, dir.indexOf(`/${COPIES}`) + 1) };
  const copy = { folder: resolve(dir), branch: branchOf(sid) };
  if (!force) {
    const head = await resolveRef(top, 'HEAD');
    if (!head || (await holdsWork(top, copy, head))) return { removed: false, branch: copy.branch, dir: copy.folder };
  }
  await removeCopy(top, copy);
  return { removed: true };
}
