import type { DiffStat } from '@lumivane/core/channels';
import type { Repo } from '../snapshots/repo.ts';
import { rewrittenIn } from '../snapshots/unknown.ts';
import { diffStat, renamedFiles } from './diff.ts';
import { changesBetween } from './undo-point.ts';

/** What a turn did to the files, as a person would say it: a file that got another name is one change. */
export async function filesBetween(repo: Repo, before: string, after: string): Promise<DiffStat[]> {
  const { ctx } = repo;
  const changes = await changesBetween(repo, before, after);
  const [stats, renamed, large] = await Promise.all([
    diffStat(ctx, before, after, changes),
    renamedFiles(ctx, before, after),
    rewrittenIn(ctx, after),
  ]);
  const [deleted, added] = ['D', 'A'].map(
    (wanted) => new Set(changes.flatMap(({ status, path }) => (status === wanted ? path : []))),
  );
  const renames = renamed.filter(({ path, from }) => added!.has(path) && deleted!.has(from!));
  const byPath = new Map(renames.map((rename) => [rename.path, rename]));
  const formerNames = new Set(renames.map(({ from }) => from));
  const files = stats.flatMap((file) => (formerNames.has(file.path) ? [] : (byPath.get(file.path) ?? file)));
  return [...files, ...large.map((path) => ({ path, status: 'M' as const, add: 0, del: 0, binary: true as const }))];
}
