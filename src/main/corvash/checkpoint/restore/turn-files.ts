/*
 * Turns the counted diff of two snapshots into the list that a person reads: a deletion and an
 * addition that pair up as a rename become one entry, and the files that `rewrittenIn` reports are
 * appended as binary changes without line counts.
 */
import type { DiffStat } from '@lumivane/core/channels';
import type { Repo } from '../snapshots/repo.ts';
import { rewrittenIn, unknownOf } from '../snapshots/unknown.ts';
import { countedDiff, renamedFiles } from './diff.ts';

/** What a turn did to the files, as a person would say it: a file that got another name is one change. */
export async function filesBetween(repo: Repo, before: string, after: string): Promise<DiffStat[]> {
  const { ctx } = repo;
  const stats = await countedDiff(ctx, before, after, await unknownOf(ctx, before, after));
  const large = await rewrittenIn(ctx, after);
  const pathsOf = (wanted: string) => new Set(stats.flatMap(({ status, path }) => (status === wanted ? path : [])));
  const [deleted, added] = [pathsOf('D'), pathsOf('A')];
  const renamed = deleted.size > 0 && added.size > 0 ? await renamedFiles(ctx, before, after) : [];
  // A rename counts only when both of its ends stand in the counted diff, so one with an end that
  // was left out there is dropped.
  const renames = renamed.filter(({ path, from }) => added.has(path) && deleted.has(from!));
  const byPath = new Map(renames.map((rename) => [rename.path, rename]));
  const formerNames = new Set(renames.map(({ from }) => from));
  const files = stats.flatMap((file) => (formerNames.has(file.path) ? [] : (byPath.get(file.path) ?? file)));
  return [...files, ...large.map((path) => ({ path, status: 'M' as const, add: 0, del: 0, binary: true as const }))];
}
