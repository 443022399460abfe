// A restore is planned, shown to the user, and only then carried out. It can be undone.
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { ChangedFile, GateRefusal, PlanFail, PlanOk, RestoreRes, UndoRes } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type CaptureOk, capture, type Limits } from '../snapshots/capture.ts';
import { listAll, refOf, resolveRef, trimUndo } from '../snapshots/refs.ts';
import type { Repo } from '../snapshots/repo.ts';
import { serial } from '../snapshots/serial.ts';
import { type Head, headIn, movedIn } from '../snapshots/unknown.ts';
import { applySnapshot } from './apply.ts';
import { areApart, onPresentBranch } from './branches.ts';
import { type DiffEntry, diffPatch, diffRaw, diffStat } from './diff.ts';
import { isLeftover, removeFile } from './files.ts';
import { losingNoWords } from './lost-words.ts';
import { leavingOut, sparingOnlyCopies } from './only-copies.ts';
import {
  type Change,
  changedBesides,
  changesByPath,
  changesNotShown,
  type EndOf,
  lasting,
  withoutChanges,
} from './timeline.ts';
import {
  changesBetween,
  newestPoints,
  type UndoPoint,
  type UndoPoints,
  undoPoint,
  wayBack,
  writtenBy,
} from './undo-point.ts';

/**
 * `gate` is asked at planning, again at the restore and again at an undo, because its answer may
 * change while the user looks at the diff.
 */
interface RestorePorts {
  gate(sid: string, root: string): Promise<{ ok: true } | GateRefusal>;
  /** Creates no repository. */
  open(sid: string, root: string): Promise<Repo | null>;
  limits: Limits;
  endOf: EndOf;
  log(line: string): void;
}

/**
 * Kept in memory under its token from `plan` until `restore` takes it out, so no token outlives
 * the process that gave it.
 */
interface Plan {
  sid: string;
  root: string;
  target: string;
  /** What the user was shown a diff for. */
  paths: string[];
  /** Of these, what this chat may not have changed by itself. It stays unless the user says otherwise. */
  spared: string[];
  /** The tree of the files as they were then. */
  curTree: string;
  /**
   * When the plan was made, in milliseconds. The `at` of a `Change` is a place in the list of
   * snapshots instead.
   */
  at: number;
}

const PLAN_MS = 10 * 60_000;
const UNDO_POINTS = 20;
/**
 * With seven changed files the refusal names the first five and ends in `…`; with five it names
 * them all.
 */
const MOST_NAMED = 5;

const isExpired = ({ at }: Plan) => Date.now() - at > PLAN_MS;
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error)).slice(0, 200);
/**
 * Without a branch, as on a detached HEAD, the first seven characters of the commit serve as the
 * name.
 */
const nameOf = ({ branch, commit }: Head) => branch || commit.slice(0, 7);

function changedText(paths: string[]): string {
  const names = paths.slice(0, MOST_NAMED).join(tx('、')) + (paths.length > MOST_NAMED ? '…' : '');
  return tx('文件在你确认期间又变了，请重新查看改动') + tx('（{names}）', { names });
}

/**
 * The key is the state folder and not the chat, so restores and undos of different chats in one
 * repository also wait for each other.
 */
const onChain = <T>(repo: Repo, job: () => Promise<T>) => serial(`restore|${repo.stateDir}`, job);

/**
 * The functions share two things: the open plans, and the last undo id. `plan` writes only a
 * temporary snapshot and hands out a token; `restore` and `undo` change files, and do so on the
 * repository's chain.
 */
export function createRestores({ gate, open, limits, endOf, log }: RestorePorts) {
  const plans = new Map<string, Plan>();
  let lastUndoId = 0;

  /** These snapshots are about to be the only copy of some files, so git has to flush them to the disk. */
  async function snapshot(repo: Repo, sid: string, ref: string, written?: string[]): Promise<CaptureOk | null> {
    const ctx = { ...repo.ctx, settings: ['core.fsync=committed,reference'] };
    const result = await capture({ ...repo, ctx }, sid, ref, { limits, written });
    // The reason of a failed capture is dropped here, since each caller turns null into a refusal
    // or result of its own.
    return result.ok ? result : null;
  }

  async function apply(repo: Repo, current: CaptureOk, entries: DiffEntry[]): Promise<void> {
    // Clearing leftovers is best effort: one that cannot be removed must not stop the files from
    // being restored.
    for (const path of current.neverPaths.filter(isLeftover)) await removeFile(repo.real, path).catch(() => {});
    await applySnapshot(repo, entries);
  }

  /** The chat's checkpoints up to the one from before `turn`. */
  async function checkpointsUntil(repo: Repo, sid: string, turn: string) {
    const { own: all, others } = await listAll(repo, sid);
    // Without a `pre` checkpoint of the turn this is -1, and `until` is then empty. With the
    // turn's `pre` at place 2, `until` holds places 0 to 2.
    const at = all.findIndex((checkpoint) => checkpoint.turn === turn && checkpoint.phase === 'pre');
    return { all, others, at, until: all.slice(0, at + 1) };
  }

  /** The files that the restore of `turn` brings back too when it is given the same `shown`. */
  async function notShown(sid: string, root: string, turn: string, shown: string[]): Promise<ChangedFile[]> {
    const repo = await open(sid, root);
    // Both a missing repository and an unknown turn end in an empty `until`, hence in an empty
    // answer and not in an error.
    const { until = [] } = repo ? await checkpointsUntil(repo, sid, turn) : {};
    const last = until.at(-1);
    if (!repo || !last) return [];
    const [changes, moved] = await Promise.all([changesNotShown(repo, until, shown), movedIn(repo.ctx, last.commit)]);
    // What holds the only copy of a file stays.
    return changes.flatMap(({ path, status }) =>
      moved.has(path) ? [] : { path: join(root, path), existed: status !== 'A' },
    );
  }

  /** Given the turns that are `shown`, what earlier ones that are not have changed is taken back too. */
  async function plan(sid: string, root: string, turn: string, shown?: string[]): Promise<PlanOk | PlanFail> {
    const allowed = await gate(sid, root);
    if (!allowed.ok) return allowed;
    const repo = await open(sid, root);
    // No repository and no checkpoint of this turn are the same to the user: both give the reason
    // `none`.
    const before = repo && (await resolveRef(repo.ctx, refOf('cp', sid, turn)));
    if (!before) return { ok: false, reason: 'none', error: tx('这一轮没有文件检查点') };
    const current = await snapshot(repo, sid, refOf('tmp', sid, 'plan'));
    if (!current) return { ok: false, reason: 'git', error: tx('现在的文件状态拍不下来，不能还原') };

    const { ctx } = repo;
    const { all, others: beside, at, until } = await checkpointsUntil(repo, sid, turn);
    // Without `shown`, only what came after this turn's own checkpoint is taken back.
    const others = shown ? await changesNotShown(repo, until, shown) : [];
    // For a file that an unshown turn changed, the restore reaches back to this place and not just
    // to `at`. `madeBy` has to judge the file's authors from there too.
    const starts = new Map(others.map((change) => [change.path, change.at]));
    // The target comes about in steps: the checkpoint, less the unshown changes, carried to the
    // present branch if need be, and last without the loss of only copies. Each step works on the
    // result of the one before.
    const asThen = await withoutChanges(repo, before, others);
    const former = await headIn(ctx, before);
    const { head } = current;
    // Falsy when either head is missing or both are at the same commit, which is why it is spread
    // conditionally into the answers below.
    const moved = former && head && former.commit !== head.commit && { from: nameOf(former), to: nameOf(head) };
    const isApart = moved && areApart(former, head);
    const earlier = isApart ? await onPresentBranch(repo, current.commit, asThen, former, head) : asThen;
    const olderFiles = new Set(starts.keys());
    const { target, entries, kept } = await sparingOnlyCopies(repo, current, earlier, before, olderFiles);
    const paths = entries.map(({ path }) => path);
    // `kept` and `moved` go along even here, as they may be why nothing is left to restore.
    if (entries.length === 0) {
      return {
        ok: false,
        reason: 'empty',
        error: tx('文件已经是那个时候的样子，不用还原'),
        kept,
        ...(moved && { moved }),
      };
    }
    // The present files close the list as if another turn began now. So `changesByPath` books a
    // step from a `post` snapshot to here on `others`, and one from a `pre` snapshot, whose turn
    // has no end, as `unsure`.
    const present = { ...current, phase: 'pre' as const, turn: '' };
    // With this turn at place 4 and an unshown change at place 1, the history is read from place
    // 1. Without unshown changes it is `at`.
    const from = Math.min(at, ...starts.values());
    const [files, patch, changes, besides] = await Promise.all([
      diffStat(ctx, current.commit, target, entries),
      diffPatch(ctx, current.commit, target, paths),
      changesByPath(repo, [...all, present], from),
      changedBesides(repo, beside, all, from, present, endOf),
    ]);
    // The most doubtful author wins: `others` before `unsure` before `meanwhile` before `turn`. A
    // file of the last kind is the only one restored without being asked for.
    function madeBy(path: string): Exclude<Change['by'], 'edits'> {
      const since = (changes.get(path) ?? []).filter((change) => change.at >= (starts.get(path) ?? at));
      // The last may have taken back others, and yet nobody has shown it to the user.
      const authors = new Set([...lasting(since), ...since.slice(-1)].map(({ by }) => by));
      if (authors.has('others')) return 'others';
      // If the chat's own edit tools account for every change that counts, another chat that ran
      // beside it raises no doubt.
      const isOwn = authors.size === 1 && authors.has('edits');
      if (authors.has('unsure') || (!isOwn && besides.has(path))) return 'unsure';
      return authors.has('meanwhile') ? 'meanwhile' : 'turn';
    }
    // Groups without a file are missing from the result, hence the defaults. The group `turn` is
    // left out on purpose, because its files are not spared.
    const { others: foreign = [], unsure = [], meanwhile = [] } = Object.groupBy(paths, madeBy);
    const spared = [...foreign, ...unsure, ...meanwhile];
    const lossless = await losingNoWords(ctx, target, entries, files, new Set(meanwhile), spared);

    const token = randomBytes(12).toString('hex');
    // Plans that the user never confirmed are swept whenever a new one is made, so they do not
    // pile up.
    for (const [old, each] of plans) if (isExpired(each)) plans.delete(old);
    plans.set(token, { sid, root, target, paths, spared, curTree: current.tree, at: Date.now() });
    const nested = current.skipped.some(({ kind }) => kind === 'nested');
    return {
      ok: true,
      token,
      turn,
      files,
      ...patch,
      foreign,
      unsure,
      meanwhile,
      lossless,
      kept,
      ...(moved && { moved }),
      shadow: repo.shadow,
      nested,
    };
  }

  /** Puts back what a failed restore has changed. An edit that was made meanwhile stays. */
  async function recover(repo: Repo, sid: string, backup: string, attempted: DiffEntry[]): Promise<boolean> {
    const current = await snapshot(repo, sid, refOf('tmp', sid, 'recover'), writtenBy(attempted));
    if (!current) return false;
    // `wayBack` compares with what the restore meant to write, so only files still in that state,
    // or now missing, are put back.
    await apply(repo, current, (await wayBack(repo, current.commit, backup, attempted)).own);
    return true;
  }

  // The order matters: back up, compare with what the user saw, mark the target, write, rewind the
  // conversation, and only then mark the point as whole. A kill between any two steps after the
  // marking leaves `<id>-partial` to go back by.
  async function carryOut(repo: Repo, plan: Plan, also: string[], rollback?: () => Promise<unknown>) {
    const { sid, curTree } = plan;
    // `newestPoints` takes the highest id for the latest restore, so ids must rise even for two
    // restores in one millisecond or after the clock was set back.
    lastUndoId = Math.max(Date.now(), lastUndoId + 1);
    const undo = String(lastUndoId);
    const point = undoPoint(repo, sid, undo);
    const refused = (reason: 'git' | 'changed' | 'rollback', error: string) => ({ ok: false as const, reason, error });
    const backup = await snapshot(repo, sid, point.before);
    if (!backup) return refused('git', tx('还原前备份不了当前文件，什么都没改'));
    let { target } = plan;
    // With paths a, b and c, of which b and c are spared, and `also` naming c, this is a and c. A
    // name in `also` that is not in the plan adds nothing.
    const wanted = new Set(plan.paths).difference(new Set(plan.spared).difference(new Set(also)));
    // Measured from the fresh backup and not from the plan's snapshot, so it includes whatever
    // changed while the user was deciding.
    const changes = await changesBetween(repo, backup.commit, target);
    const since = backup.tree === curTree ? [] : await diffRaw(repo.ctx, curTree, backup.tree);
    const isNew = new Set(since.map(({ path }) => path));
    // A copy was to go because the project held the same elsewhere.
    const former = new Set(since.map(({ oldSha }) => oldSha));
    // Changes to files outside `wanted` do not count, so a log that keeps growing cannot block a
    // restore.
    const isUnseen = ({ path, status, oldSha }: DiffEntry) =>
      wanted.has(path) && (isNew.has(path) || (status === 'D' && former.has(oldSha)));
    const unseen = changes.filter(isUnseen).map(({ path }) => path);
    // Nothing has been written yet, but the backup ref exists already, so its id is handed out
    // with the refusal.
    if (unseen.length > 0) return { ...refused('changed', changedText(unseen)), undo };

    let entries: DiffEntry[] = [];
    let failure: { reason: 'git' | 'rollback'; e: string } | undefined;
    try {
      const left = changes.filter(({ path }) => !wanted.has(path));
      // The files that stay are worked into a new target, so that the undo point names what is
      // really being written.
      const aim = await leavingOut(repo, backup.commit, target, changes, left);
      target = aim.target;
      await point.markPartial(target);
      // Set only right before the writing. If a step above throws, this is still empty and there
      // is nothing to recover.
      entries = aim.entries;
      await apply(repo, backup, entries);
    } catch (error) {
      failure = { reason: 'git', e: messageOf(error) };
      log(`restore apply failed: ${failure.e}`);
    }
    try {
      // The conversation is rewound last because files can be put back from the backup if it
      // fails.
      if (!failure) await rollback?.();
    } catch (error) {
      failure = { reason: 'rollback', e: messageOf(error) };
    }

    const isWhole =
      !failure || entries.length === 0 || (await recover(repo, sid, backup.commit, entries).catch(() => false));
    const paths = entries.map(({ path }) => path);
    const after = await snapshot(repo, sid, point.after, paths);
    // If the files could not be put back, the partial mark stays, and `newestPoints` reports the
    // restore as interrupted.
    if (after && isWhole) await point.markWhole(target).catch(() => {});
    if (!failure) {
      // Not awaited: this job holds the chain itself, so waiting here for one queued behind it
      // would never end.
      void onChain(repo, () => trimUndo(repo.ctx, sid, UNDO_POINTS)).catch(() => {});
      return { ok: true as const, files: entries.length, undo };
    }

    const { reason, e } = failure;
    const what = reason === 'git' ? tx('还原文件时出错：{e}', { e }) : tx('回退对话失败：{e}', { e });
    const putBack = reason === 'git' ? '' : tx('，文件已恢复原样');
    const outcome = isWhole ? putBack : tx('（文件没能完全恢复，还原前的状态保存在撤销点里）');
    return { ...refused(reason, what + outcome), recovered: isWhole, undo };
  }

  /**
   * Takes back what this chat has changed, and of the plan's `foreign`, `unsure` and `meanwhile` files those in `also`.
   * `rollback` rewinds the conversation. It is called when the files are restored; if it throws, they are put back.
   */
  async function restore(
    sid: string,
    root: string,
    token: string,
    rollback?: () => Promise<unknown>,
    also: string[] = [],
  ): Promise<RestoreRes> {
    const planned = plans.get(token);
    // Taken out before any check, so a token serves for one attempt, even a refused one.
    plans.delete(token);
    if (!planned || planned.sid !== sid || planned.root !== root || isExpired(planned)) {
      return { ok: false, reason: 'token', error: tx('还原的确认已经过期，请重新查看改动') };
    }
    const allowed = await gate(sid, root);
    if (!allowed.ok) return allowed;
    const repo = await open(sid, root);
    if (!repo) return { ok: false, reason: 'git', error: tx('这一轮没有文件检查点') };
    return onChain(repo, () => carryOut(repo, planned, also, rollback));
  }

  async function goBack(repo: Repo, sid: string, point: UndoPoint): Promise<UndoRes | null> {
    const backup = await resolveRef(repo.ctx, point.before);
    if (!backup) return null;
    const changed = { ok: false, reason: 'changed', error: tx('还原之后文件又变了，不能直接撤销') } as const;
    const aim = await point.aim();
    if (!aim) return changed;
    // The restore's changes are not stored anywhere; they are worked out again from the backup and
    // the commit it was heading for.
    const attempted = await changesBetween(repo, backup, aim.commit);
    const current = await snapshot(repo, sid, refOf('tmp', sid, 'undo'), writtenBy(attempted));
    if (!current) return { ok: false, error: tx('现在的文件状态拍不下来，不能撤销') };
    const { own: entries, edited } = await wayBack(repo, current.commit, backup, attempted);
    // One file edited since then stops the whole undo, whereas `recover` skips such files and goes
    // on.
    if (edited.length > 0) return changed;
    // From here on files are written again, so the point must count as under way until `remove`. A
    // second attempt then finds the same aim.
    if (!aim.isPartial) await point.markPartial(aim.commit);
    await apply(repo, current, entries);
    await point.remove();
    return { ok: true, files: entries.length };
  }

  /** When it throws half-way, it can be tried again. */
  async function undo(sid: string, root: string, id: string): Promise<UndoRes> {
    const allowed = await gate(sid, root);
    if (!allowed.ok) return allowed;
    const repo = await open(sid, root);
    const result = repo && (await onChain(repo, () => goBack(repo, sid, undoPoint(repo, sid, id))));
    return result ?? { ok: false, error: tx('撤销点已经不存在了') };
  }

  /** The ids for `undo` after the chat's last restores. */
  async function undoPoints(sid: string, root: string): Promise<UndoPoints> {
    const repo = await open(sid, root);
    return repo ? onChain(repo, () => newestPoints(repo, sid)) : {};
  }

  return { plan, notShown, restore, undo, undoPoints };
}
