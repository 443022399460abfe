// An undo point is the ref `<id>`, the files before a restore, with companions. `<id>-partial` names the restore's target
// for as long as files are being written, so that a kill at any moment leaves a way back. Then `<id>-target` takes its
// place, and `<id>-after` holds the files as the restore left them.
import { gitOk } from '../../../git/index.ts';
import { deleteRefs, refNames, refOf, resolveRef, unlockRef } from '../snapshots/refs.ts';
import type { Repo } from '../snapshots/repo.ts';
import { unknownOf } from '../snapshots/unknown.ts';
import { type DiffEntry, diffRaw } from './diff.ts';

/** What leads from one snapshot to another, without the paths that either does not know. */
export const changesBetween = async ({ ctx }: Repo, from: string, to: string): Promise<DiffEntry[]> =>
  diffRaw(ctx, from, to, await unknownOf(ctx, from, to));

export const writtenBy = (entries: DiffEntry[]): string[] =>
  entries.flatMap(({ status, path }) => (status === 'D' ? [] : path));

/** Use it only on the repository's chain of restores. */
export function undoPoint(repo: Repo, sid: string, id: string) {
  const { ctx } = repo;
  const before = refOf('undo', sid, id);
  const [after, partial, target] = [`${before}-after`, `${before}-partial`, `${before}-target`];
  /** A git that was killed may have left its locks. */
  async function unlocking(refs: string[], write: () => Promise<unknown>): Promise<void> {
    try {
      await write();
    } catch {
      for (const ref of refs) await unlockRef(ctx, ref);
      await write();
    }
  }
  const setRef = (ref: string, commit: string) =>
    unlocking([ref], () => gitOk(ctx, ['update-ref', '--no-deref', ref, commit]));

  return {
    before,
    after,

    /** To be called before the first file is written. */
    markPartial: (commit: string) => setRef(partial, commit),

    async markWhole(commit: string): Promise<void> {
      await setRef(target, commit);
      await deleteRefs(ctx, [partial]);
    },

    async remove(): Promise<void> {
      const refs = [before, after, partial, target];
      await unlocking(refs, () => deleteRefs(ctx, refs));
    },

    /** The commit that the restore led to, or was on its way to. */
    async aim(): Promise<{ commit: string; isPartial: boolean } | null> {
      const [underWay, reached] = await Promise.all([resolveRef(ctx, partial), resolveRef(ctx, target)]);
      const commit = underWay ?? reached;
      return commit ? { commit, isPartial: !!underWay } : null;
    },
  };
}

/** What takes back the `attempted` changes, parted by whether somebody else has written to the file since. */
export async function wayBack(repo: Repo, current: string, backup: string, attempted: DiffEntry[]) {
  const written = new Map(attempted.map(({ path, newSha }) => [path, newSha]));
  const entries = (await changesBetween(repo, current, backup)).filter(({ path }) => written.has(path));
  const { own = [], edited = [] } = Object.groupBy(entries, ({ status, path, oldSha }) =>
    status === 'A' || oldSha === written.get(path) ? 'own' : 'edited',
  );
  return { own, edited };
}

export type UndoPoint = ReturnType<typeof undoPoint>;

export interface UndoPoints {
  /** Of a restore that was cut short, by a kill for one: nobody was told its id then. */
  interrupted?: string;
  /** Of the latest restore, if it came to its end and was not undone. */
  latest?: string;
}

/** Only the chat's newest undo point counts. */
export async function newestPoints({ ctx }: Repo, sid: string): Promise<UndoPoints> {
  const names = await refNames(ctx, 'undo', sid);
  const ids = names.flatMap((name) => /^(\d+)-(?:partial|after)$/.exec(name)?.[1] ?? []);
  const newest = ids.sort((a, b) => Number(a) - Number(b)).at(-1);
  if (!newest) return {};
  if (names.includes(`${newest}-partial`)) return { interrupted: newest };
  return names.includes(`${newest}-target`) ? { latest: newest } : {};
}
