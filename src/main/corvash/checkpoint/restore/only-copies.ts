import type { KeptFile } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { CaptureOk } from '../snapshots/capture.ts';
import type { Repo } from '../snapshots/repo.ts';
import { movedIn, unknownOf } from '../snapshots/unknown.ts';
import { type DiffEntry, diffRaw } from './diff.ts';
import { withoutChanges } from './timeline.ts';
import { changesBetween } from './undo-point.ts';

interface Aim {
  /** A snapshot like the one asked for, with the kept files as they are now. */
  target: string;
  /** What leads there from the current files. */
  entries: DiffEntry[];
}

/** The way from the `current` files to `wanted` by these `changes`, without some of them. */
export async function leavingOut(
  repo: Repo,
  current: string,
  wanted: string,
  changes: DiffEntry[],
  left: DiffEntry[],
): Promise<Aim> {
  if (left.length === 0) return { target: wanted, entries: changes };
  const target = await withoutChanges(repo, wanted, left);
  const entries = await changesBetween(repo, current, target);
  const handled = new Set([...entries, ...left].map(({ path }) => path));
  const inTheWay = changes.find(({ path }) => !handled.has(path));
  if (inTheWay) throw new Error(tx('{path} 现在是个目录，没法还原成文件', { path: inTheWay.path }));
  return { target, entries };
}

/**
 * Spares the files that hold what the restore to `wanted` would not bring back: no snapshot had it before it was moved
 * to where it is now, or its former place is taken by a file that no snapshot holds. `before` is the snapshot on which
 * `wanted` is based, and `older` are the files that are older there.
 */
export async function sparingOnlyCopies(
  repo: Repo,
  current: CaptureOk,
  wanted: string,
  before: string,
  older: ReadonlySet<string>,
): Promise<Aim & { kept: KeptFile[] }> {
  const { ctx } = repo;
  const [all, unknown, hadMoved] = await Promise.all([
    diffRaw(ctx, current.commit, wanted),
    unknownOf(ctx, current.commit, wanted),
    movedIn(ctx, before),
  ]);
  const blocked = new Map(all.flatMap(({ path, newSha }) => (unknown.has(path) ? [[newSha, path] as const] : [])));
  function originOf({ path, status, oldSha }: DiffEntry): string | undefined {
    const from = current.moves.get(path);
    if (from && (status === 'D' || older.has(path) || hadMoved.get(path) !== from)) return from;
    return status === 'D' ? blocked.get(oldSha) : undefined;
  }

  const changes = all.filter(({ path }) => !unknown.has(path));
  const only = changes.filter(originOf);
  const aim = await leavingOut(repo, current.commit, wanted, changes, only);
  return { ...aim, kept: only.map((entry) => ({ path: entry.path, from: originOf(entry)! })) };
}
