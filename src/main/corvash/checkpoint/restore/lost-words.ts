import type { DiffStat } from '@lumivane/core/channels';
import { type GitCtx, gitOk, splitZ } from '../../../git/index.ts';
import type { DiffEntry } from './diff.ts';

/**
 * Of the files to judge, those in which a restore to `target` takes no line away, or deletes only a copy of what the
 * project then holds elsewhere.
 */
export async function losingNoWords(
  ctx: GitCtx,
  target: string,
  entries: DiffEntry[],
  stats: DiffStat[],
  judged: ReadonlySet<string>,
): Promise<string[]> {
  const losing = new Set(stats.flatMap(({ path, del, binary }) => (binary || del > 0 ? path : [])));
  const files = entries.filter(({ path }) => judged.has(path));
  const isDeleted = ({ path, status }: DiffEntry) => status === 'D' && losing.has(path);
  const listing = files.some(isDeleted) ? splitZ(await gitOk(ctx, ['ls-tree', '-r', '-z', target])) : [];
  const held = new Set(listing.map((record) => record.split(/[ \t]/, 3)[2]));
  return files.flatMap((entry) =>
    !losing.has(entry.path) || (isDeleted(entry) && held.has(entry.oldSha)) ? entry.path : [],
  );
}
