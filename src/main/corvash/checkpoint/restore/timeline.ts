// What became of each file from one snapshot of a chat to the next, and on whose account.
import { randomBytes } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { gitLine, gitOk, joinZ } from '../../../git/index.ts';
import type { CpInfo } from '../snapshots/refs.ts';
import type { Repo } from '../snapshots/repo.ts';
import { inBatches } from '../snapshots/serial.ts';
import { type Accounts, covering, keepMessage, messageOf, notesOfEach, skippedOf } from '../snapshots/unknown.ts';
import { type DiffEntry, diffTrees } from './diff.ts';
import { changesBetween } from './undo-point.ts';

type Snapshot = Pick<CpInfo, 'commit' | 'tree' | 'phase' | 'turn'>;

export interface Change extends DiffEntry {
  /** The place in the list of the snapshot that still has the file as it was before. */
  at: number;
  turn?: string;
  /**
   * `edits` are the turn's own edit tools. `meanwhile` says that one of its tools ran and did not name the file, and `unsure`
   * that others may have had a hand in it.
   */
  by: 'edits' | 'turn' | 'meanwhile' | 'others' | 'unsure';
}

const DIFF_BATCH = 8;

/** Who has changed each file of a turn, by the notes of the snapshot from after it. */
export function authorsIn(notes: Accounts): (path: string) => 'edits' | 'turn' | 'meanwhile' | 'unsure' {
  const [edited, meanwhile, alone] = [notes.edited, notes.meanwhile, notes.alone].map((paths) => new Set(paths));
  return (path) => {
    if (edited!.has(path)) return 'edits';
    if (meanwhile!.has(path)) return 'meanwhile';
    return alone!.has(path) ? 'unsure' : 'turn';
  };
}

/** With what a step that is a turn tells of each file. */
async function changesOfSteps(
  repo: Repo,
  steps: [Snapshot, Snapshot][],
): Promise<(DiffEntry & Pick<Change, 'by'>)[][]> {
  if (steps.length === 0) return [];
  try {
    const [diffs, notes] = await Promise.all([
      diffTrees(
        repo.ctx,
        steps.map(([before, after]) => [before.tree, after.tree]),
      ),
      notesOfEach(repo.ctx, [...new Set(steps.flat().map(({ commit }) => commit))]),
    ]);
    return diffs.map((entries, at) => {
      const step = steps[at]!.map(({ commit }) => notes.get(commit)!);
      const unknown = covering(step.flatMap(({ skipped }) => skipped));
      const authorOf = authorsIn(step[1]!);
      return entries.flatMap((entry) => (unknown.has(entry.path) ? [] : { ...entry, by: authorOf(entry.path) }));
    });
  } catch {
    // A power cut may have damaged one snapshot. The others serve without it.
    return inBatches(steps, DIFF_BATCH, async ([before, after]) => {
      const entries = await changesBetween(repo, before.commit, after.commit).catch(() => []);
      return entries.map((entry) => ({ ...entry, by: 'turn' as const }));
    });
  }
}

/** By path and oldest first, what changed after the snapshot at `from`. */
export async function changesByPath(repo: Repo, snapshots: Snapshot[], from = 0): Promise<Map<string, Change[]>> {
  const places = [...snapshots.keys()].slice(0, -1);
  const changed = places.filter((at) => at >= from && snapshots[at]!.tree !== snapshots[at + 1]!.tree);
  const steps = changed.map((at): [Snapshot, Snapshot] => [snapshots[at]!, snapshots[at + 1]!]);
  const changes = (await changesOfSteps(repo, steps)).flatMap((entries, step): Change[] => {
    const [before, after] = steps[step]!;
    const turn = before.phase === 'pre' ? before.turn : undefined;
    // A turn that was cut short has no snapshot from after it.
    const others = after.phase === 'pre' ? 'unsure' : undefined;
    return entries.map((entry) => ({
      ...entry,
      ...{ at: changed[step]!, turn, by: turn ? (others ?? entry.by) : 'others' },
    }));
  });
  return Map.groupBy(changes, ({ path }) => path);
}

/** When a chat's turn ended that has no snapshot from after it, in seconds since 1970. */
export type EndOf = (before: CpInfo) => number;

/** The files that `others` may have changed while turns of this one ran, from its snapshot at `from` on. */
export async function changedBesides(
  repo: Repo,
  others: CpInfo[][],
  own: CpInfo[],
  from: number,
  now: Snapshot,
  endOf: EndOf,
) {
  const isOwnTime = (start: number, end: number) =>
    own.some(
      ({ phase, at }, place) =>
        phase === 'pre' && place >= from && at <= end && (own[place + 1]?.at ?? Number.POSITIVE_INFINITY) >= start,
    );
  // A branch of this chat begins with copies of its snapshots.
  const isOwn = new Set(own.map(({ commit }) => commit));
  const steps = others.flatMap((snapshots) =>
    snapshots.flatMap((before, place): [Snapshot, Snapshot][] => {
      const after = snapshots[place + 1];
      const isBeside = before.phase === 'pre' && !isOwn.has(before.commit);
      return isBeside && isOwnTime(before.at, after?.at ?? endOf(before)) ? [[before, after ?? now]] : [];
    }),
  );
  const changes = await changesOfSteps(
    repo,
    steps.filter(([before, after]) => before.tree !== after.tree),
  );
  return new Set(changes.flat().map(({ path }) => path));
}

/** Those of a file's changes that nothing has taken back since. */
export function lasting(changes: Change[]): Change[] {
  const open: Change[] = [];
  for (const change of changes) {
    const undone = open.findIndex(({ oldSha, oldMode }) => oldSha === change.newSha && oldMode === change.newMode);
    if (undone < 0) open.push(change);
    else open.length = undone;
  }
  return open;
}

/** For each file that other turns than the `shown` have changed for good, the first such change. */
export async function changesNotShown(repo: Repo, checkpoints: CpInfo[], shown: string[]): Promise<Change[]> {
  if (checkpoints.every(({ turn }) => shown.includes(turn))) return [];
  const isHidden = ({ turn }: Change) => turn !== undefined && !shown.includes(turn);
  const histories = [...(await changesByPath(repo, checkpoints)).values()];
  return histories.flatMap((changes) => lasting(changes).find(isHidden) ?? []);
}

/** A snapshot like `base`, but with these files as they were before the changes. */
export async function withoutChanges(repo: Repo, base: string, changes: DiffEntry[]): Promise<string> {
  if (changes.length === 0) return base;
  const index = join(repo.stateDir, `plan-${randomBytes(6).toString('hex')}`);
  const ctx = { ...repo.ctx, index, settings: ['core.fsync=committed,reference'] };
  const isNew = ({ status }: DiffEntry) => status === 'A';
  // A file can take the place of a folder only when that is gone.
  const lines = [...changes.filter(isNew), ...changes.filter((change) => !isNew(change))].map(
    ({ oldMode, oldSha, path }) => `${oldMode} ${oldSha}\t${repo.prefix}${path}`,
  );
  try {
    await gitOk(ctx, ['read-tree', base]);
    await gitOk(ctx, ['update-index', '-z', '--index-info'], { input: joinZ(lines) });
    const tree = await gitLine(ctx, ['write-tree']);
    const message = messageOf({ skipped: await skippedOf(ctx, base) });
    const commit = await gitLine(ctx, ['commit-tree', tree, '-F', '-'], { input: message });
    keepMessage(commit, message);
    return commit;
  } finally {
    await rm(index, { force: true });
  }
}
