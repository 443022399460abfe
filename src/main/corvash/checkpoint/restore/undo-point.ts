// An undo point is the ref `<id>`, the files before a restore, with one of two companions: `<id>-after` holds the
// files as the restore left them; `<id>-partial` says that they are somewhere between `<id>` and the commit it names.
// The second is there for as long as files are being written, so that a kill at any moment leaves a way back.
import { gitOk } from '../../../git/index.ts';
import { deleteRefs, refNames, refOf, resolveRef, unlockRef } from '../snapshots/refs.ts';
import type { Repo } from '../snapshots/repo.ts';
import { unknownOf } from '../snapshots/unknown.ts';
import { type DiffEntry, diffRaw } from './diff.ts';

/** What leads from one snapshot to another, without the paths that either does not know. */
export const changesBetween = async ({ ctx }: Repo, from: string, to: string): Promise<DiffEntry[]> =>
  diffRaw(ctx, from, to, await unknownOf(ctx, from, to));

const pathsOf = (entries: DiffEntry[]) => new Set(entries.map(({ path }) => path));

export const writtenBy = (entries: DiffEntry[]): string[] =>
  entries.flatMap(({ status, path }) => (status === 'D' ? [] : path));

/** Use it only on the repository's chain of restores. */
export function undoPoint(repo: Repo, sid: string, id: string) {
  const { ctx } = repo;
  const before = refOf('undo', sid, id);
  const [after, partial] = [`${before}-after`, `${before}-partial`];

  return {
    before,
    after,
    partial,

    /** To be called before the first file is written. */
    async markPartial(otherEnd: string): Promise<void> {
      await unlockRef(ctx, partial);
      await gitOk(ctx, ['update-ref', '--no-deref', partial, otherEnd]);
    },
    markWhole: () => deleteRefs(ctx, [partial]),

    async remove(): Promise<void> {
      for (const ref of [before, after, partial]) await unlockRef(ctx, ref);
      await deleteRefs(ctx, [before, after, partial]);
    },

    /** What takes the files back from `current`. Null when that would overwrite a later edit. */
    async wayBack(current: string, backup: string): Promise<DiffEntry[] | null> {
      const [end, otherEnd] = await Promise.all([resolveRef(ctx, after), resolveRef(ctx, partial)]);
      const entries = await changesBetween(repo, current, backup);
      if (end && (await diffRaw(ctx, end, current, await unknownOf(ctx, end))).length === 0) return entries;
      if (!otherEnd) return null;
      const underWay = pathsOf(await changesBetween(repo, backup, otherEnd));
      const edited = pathsOf(await diffRaw(ctx, current, otherEnd));
      const own = entries.filter(({ path }) => underWay.has(path));
      return own.some(({ status, path }) => status !== 'A' && edited.has(path)) ? null : own;
    },
  };
}

export type UndoPoint = ReturnType<typeof undoPoint>;

/** The chat's newest undo point, if its restore or its undo never came to an end. */
export async function partialUndoPoint({ ctx }: Repo, sid: string): Promise<string | null> {
  const names = await refNames(ctx, 'undo', sid);
  const ids = names.flatMap((name) => /^(\d+)-(?:partial|after)$/.exec(name)?.[1] ?? []);
  const newest = ids.sort((a, b) => Number(a) - Number(b)).at(-1);
  return newest && names.includes(`${newest}-partial`) ? newest : null;
}
