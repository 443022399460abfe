import type { Repo } from '../snapshots/repo.ts';
import type { Head } from '../snapshots/unknown.ts';
import { diffRaw } from './diff.ts';
import { withoutChanges } from './timeline.ts';

/** Commits on one branch are steps of its work; only another branch has files of its own. */
export const areApart = (former: Head, head: Head): boolean => former.branch !== head.branch;

/**
 * A snapshot like `wanted`, which was taken on another branch, for the present one: files that were as committed are as
 * committed here, and those that were not stay as they are now where the branches differ in them.
 */
export async function onPresentBranch(
  repo: Repo,
  current: string,
  wanted: string,
  former: Head,
  head: Head,
): Promise<string> {
  const { ctx } = repo;
  const [between, edited, wayBack] = await Promise.all([
    diffRaw(ctx, head.commit, former.commit),
    diffRaw(ctx, former.commit, wanted),
    diffRaw(ctx, current, wanted),
  ]);
  const differing = new Set(between.map(({ path }) => path));
  const wasEdited = new Set(edited.map(({ path }) => path));
  return withoutChanges(repo, wanted, [
    ...between.filter(({ path }) => !wasEdited.has(path)),
    ...wayBack.filter(({ path }) => differing.has(path) && wasEdited.has(path)),
  ]);
}
