/*
 * Gives a subagent a working copy of its own, on a new branch from the project's current commit,
 * and tells afterwards what became of it. The copy stays on the list of unfinished ones from
 * before it is made until finish() has dealt with it. Ask changed() before finish(), which removes
 * a copy that holds no work.
 */
import { join, sep } from 'node:path';
import type { Worktree } from '@lumivane/ai/subagents';
import { mt } from '@lumivane/core/i18n';
import { addCopy, COPIES, gitLine, ignoredOnly, placeOf } from '../../git/index.ts';
import { gitChanges, gitCommitted } from './changes.ts';
import { clearCopy, forgetCopy, rememberCopy } from './unfinished.ts';

const keptNote = (folder: string, branch: string) =>
  mt(
    `（改动在工作副本 ${folder}，分支 ${branch}，还没合进项目。要的话在工作副本里提交后 git merge ${branch}；不要的话 git worktree remove --force ${folder} && git branch -D ${branch}。）`,
    `(The changes are in the working copy ${folder} on branch ${branch} and are not merged into the project yet. To keep them, commit in the working copy and git merge ${branch}; to drop them, git worktree remove --force ${folder} && git branch -D ${branch}.)`,
  );

const ignoredNote = (folder: string, branch: string, size: number) => {
  // Rounded up in millions of bytes, so 1,200,000 bytes show as 2 MB and a single byte as 1 MB.
  const megabytes = Math.ceil(size / 1e6);
  return mt(
    `（没有要合并的改动。工作副本 ${folder} 里只剩 git 忽略的文件，例如构建产物，占 ${megabytes} MB。不要的话 git worktree remove --force ${folder} && git branch -D ${branch}。）`,
    `(Nothing to merge. The working copy ${folder} holds only files that git ignores, such as build output: ${megabytes} MB. To drop them, git worktree remove --force ${folder} && git branch -D ${branch}.)`,
  );
};

const removedNote = () =>
  mt('（工作副本里没有改动，已经清掉。）', '(No changes in the working copy; it has been removed.)');

/** A working copy of the project's repository on a new branch. Null when the project is in no repository. */
export async function makeWorktree(projectRoot: string, id: string): Promise<Worktree | null> {
  const place = await placeOf(projectRoot);
  if (!place) return null;
  const top = { cwd: place.top, convertsLineEnds: true };
  // Git writes paths with forward slashes on each platform, so `packages\app` becomes
  // `packages/app/`. At the top of the repository the prefix stays empty.
  const prefix = place.subfolder && `${place.subfolder.split(sep).join('/')}/`;
  const base = await gitLine(top, ['rev-parse', 'HEAD']);
  const copy = { top, folder: join(place.top, COPIES, id), branch: `lumivane/sub-${id}`, base };
  const { folder, branch } = copy;
  // Noted before git starts, so that a kill halfway through still leaves an entry for
  // clearLostCopies to find.
  rememberCopy(copy);

  return {
    root: await addCopy(top, copy, base, place.subfolder).catch((error) => {
      forgetCopy(copy);
      throw error;
    }),
    branch,
    async changed() {
      // HEAD and the branch are asked separately, since the subagent may have checked out
      // something else in the copy; commits on either one count, and the set below merges the
      // overlap.
      const lists = await Promise.all([
        gitChanges(folder, prefix),
        gitCommitted(folder, `${base}..HEAD`, prefix),
        gitCommitted(folder, `${base}..refs/heads/${branch}`, prefix),
      ]);
      return [...new Set(lists.flatMap((paths) => paths ?? []))];
    },
    async finish() {
      const kept = !(await clearCopy(copy));
      // A kept copy is forgotten as well: from here it is the user's to merge or drop, and the
      // next start must not clear it.
      forgetCopy(copy);
      if (!kept) return { kept, note: removedNote() };
      // A size means that only ignored files remain; undefined leads to the note about changes
      // still to be merged.
      const size = await ignoredOnly(top, copy, base);
      return { kept, note: size === undefined ? keptNote(folder, branch) : ignoredNote(folder, branch, size) };
    },
  };
}
