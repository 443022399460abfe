import type { DiffStat } from '@lumivane/core/channels';
import { type GitCtx, gitOk, splitZ } from '../../../git/index.ts';
import type { DiffEntry } from './diff.ts';

/**
 * Of the files to judge, those in which a restore to `target` takes no line away, or deletes only a copy of what the
 * project then holds elsewhere. Of the `spared` files only the former come back by themselves.
 */
export async function losingNoWords(
  ctx: GitCtx,
  target: string,
  entries: DiffEntry[],
  stats: DiffStat[],
  judged: ReadonlySet<string>,
  spared: readonly string[],
): Promise<string[]> {
  const losing = new Set(stats.flatMap(({ path, del, binary }) => (binary || del > 0 ? path : [])));
  const files = entries.filter(({ path }) => judged.has(path));
  const isDeleted = ({ path, status }: DiffEntry) => status === 'D' && losing.has(path);
  const listing = files.some(isDeleted) ? splitZ(await gitOk(ctx, ['ls-tree', '-r', '-z', target])) : [];
  const away = new Set(spared.filter((path) => losing.has(path) || !judged.has(path)));
  const held = new Set(
    listing.flatMap((record) => {
      const [, id, path] = /^\d+ \w+ (\w+)\t(.*)$/s.exec(record)!;
      return away.has(path!) ? [] : id!;
    }),
  );
  return files.flatMap((entry) =>
    !losing.has(entry.path) || (isDeleted(entry) && held.has(entry.oldSha)) ? entry.path : [],
  );
}
