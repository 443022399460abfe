import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import type { CheckpointRow, CheckpointSummary, DiffStat, GateRefusal } from '@lumivane/core/channels';
import { splitMark } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import { realOf } from '../../workspace/index.ts';
import { authorsIn, changedBesides, type EndOf } from './restore/timeline.ts';
import { filesBetween } from './restore/turn-files.ts';
import { createRestores } from './restore/two-step.ts';
import { forgetBase } from './snapshots/base.ts';
import {
  type CaptureFail,
  type CaptureOptions,
  type CaptureRes,
  capture,
  DEFAULT_LIMITS,
  type Limits,
} from './snapshots/capture.ts';
import { copyUnheld } from './snapshots/moves.ts';
import {
  chatOf,
  copyCps,
  lastTurn,
  listAll,
  listCps,
  pruneSid,
  refOf,
  resolveRef,
  safeSid,
  trim,
} from './snapshots/refs.ts';
import { openRepo, type Repo, tooBroad } from './snapshots/repo.ts';
import { tempIndex, unheldFile } from './snapshots/temp-index.ts';
import { notesOfEach } from './snapshots/unknown.ts';
import type { Work } from './snapshots/work.ts';
import { ownsWorktree } from './worktree.ts';

export interface CpDeps {
  /** Holds the repositories of projects that have none of their own. */
  shadowDir: string;
  /** The other chats that run now in this folder, inside it or, unless `onlyWithin`, around it. */
  others(root: string, sid: string, onlyWithin?: boolean): string[];
  running(sid: string): boolean;
  limits?: Partial<Limits>;
  /** The longest that a turn waits for a snapshot. */
  budgetMs?: number;
  /** How many checkpoints a chat keeps; a turn has two. */
  keep?: number;
  /** Never gets the content of a file. */
  log?(line: string): void;
  home?: string;
}

export type CpSummary = CheckpointSummary;

interface Turn {
  /** Given when it has a snapshot from before. */
  name?: string;
  began: number;
}

/** For so long a folder is left alone that ran over the budget. */
const SLOW_ROOT_MS = 30 * 60_000;
const SAMPLE_SIZE = 3;

function summaryOf(turn: string, phase: CpSummary['phase'], result: CaptureRes): CpSummary {
  if (!result.ok) {
    const { reason, count } = result;
    return { turn, phase, ok: false, reason, ...(count !== undefined && { count }) };
  }
  const skipped = [...Map.groupBy(result.skipped, ({ kind }) => kind)].map(([kind, all]) => ({
    kind,
    n: all.length,
    sample: all.slice(0, SAMPLE_SIZE).map(({ path }) => path),
  }));
  const { changed, deleted, shadow } = result;
  return { turn, phase, ok: true, changed, deleted, skipped, ...(shadow && { shadow }) };
}

/** Keeps snapshots of a chat's project from before and after every turn, and brings the files back to them. */
export function createCheckpoints(deps: CpDeps) {
  const { shadowDir, budgetMs = 12_000, keep = 400, log = () => {}, home = homedir() } = deps;
  const limits = { ...DEFAULT_LIMITS, ...deps.limits };
  /** By chat, the turn in progress. */
  const turns = new Map<string, Turn>();
  /** By chat. Pages know a turn by its number, so none may come twice: not in another repository, nor after a prune. */
  const lastNumbers = new Map<string, number>();
  const slowRoots = new Map<string, number>();
  /** When each chat's last turn ended, by the name of its refs. */
  const endings = new Map<string, number>();
  /** What ran before this process ended with the last one. */
  const endOf: EndOf = ({ ref, at }) => {
    const ended = endings.get(chatOf(ref)) ?? (at * 1000 < performance.timeOrigin ? performance.timeOrigin : 0);
    return ended >= at * 1000 ? ended / 1000 : Number.POSITIVE_INFINITY;
  };

  const open = (sid: string, root: string, create = false) => openRepo(root, shadowDir, create, sid);
  const isSlow = (root: string) => (slowRoots.get(root) ?? 0) > Date.now();

  /** Null when it ran over the budget. */
  async function captureInTime(
    repo: Repo,
    sid: string,
    root: string,
    name: string,
    stop?: AbortSignal,
    work?: CaptureOptions['work'],
  ) {
    const budget = new AbortController();
    const timer = setTimeout(() => budget.abort(), budgetMs);
    const signal = stop ? AbortSignal.any([stop, budget.signal]) : budget.signal;
    const result = await capture(repo, sid, refOf('cp', sid, name), { limits, signal, work });
    clearTimeout(timer);
    if (!result.ok && result.detail) log(`capture failed: ${result.detail}`);
    if (result.ok || !budget.signal.aborted || signal.reason !== budget.signal.reason) return result;
    slowRoots.set(root, Date.now() + SLOW_ROOT_MS);
    return null;
  }

  /** The snapshot before a turn. Rejects only when the folder does not exist. */
  async function begin(sid: string, root: string, signal?: AbortSignal): Promise<CpSummary> {
    // An object of its own: a stopped `begin` that ends late cannot speak for the next turn.
    const turn: Turn = { began: Date.now() };
    turns.set(sid, turn);
    function skip(reason: CaptureFail['reason'], why?: string): CpSummary {
      if (why) log(`skip: ${why}`);
      return { turn: '', phase: 'pre', ok: false, reason };
    }
    if (tooBroad(realOf(root), realOf(home))) return skip('too-many', 'folder too broad');
    if (isSlow(root)) return skip('too-many', 'folder was too slow to capture');
    const repo = await open(sid, root, true);
    if (!repo) return skip('no-git');
    const last = lastNumbers.get(sid) ?? (await lastTurn({ ...repo.ctx, signal }, sid).catch(() => null));
    if (last === null) return skip('git');

    const name = String(last + 1);
    const result = await captureInTime(repo, sid, root, name, signal);
    if (!result) return skip('too-many', `capture over ${budgetMs}ms`);
    if (result.ok) {
      turn.name = name;
      lastNumbers.set(sid, Number(name));
      // A turn has two at most.
      if (2 * Number(name) > keep) void trim(repo.ctx, sid, keep).catch(() => {});
    } else if (result.reason === 'too-many' && result.count === undefined) {
      log(`skip: scan over ${limits.scanMs}ms`);
    }
    return summaryOf(name, 'pre', result);
  }

  /**
   * The snapshot after a turn; null when the turn has none from before, or the folder is too slow. Without its `work`, all
   * that has changed counts as the turn's.
   */
  async function end(sid: string, root: string, signal?: AbortSignal, work?: Work): Promise<CpSummary | null> {
    const { name, began = 0 } = turns.get(sid) ?? {};
    endings.set(safeSid(sid), Date.now());
    turns.delete(sid);
    const repo = name && !isSlow(root) && (await open(sid, root, true));
    if (!repo) return null;
    const turnWork = work && { ...work, began, before: refOf('cp', sid, name) };
    const result = await captureInTime(repo, sid, root, `${name}-post`, signal, turnWork);
    if (!result) log(`skip: post capture over ${budgetMs}ms`);
    return result && summaryOf(name, 'post', result);
  }

  /** Whether files may be restored now. */
  async function gate(sid: string, root: string): Promise<{ ok: true } | GateRefusal> {
    if (deps.running(sid)) return { ok: false, reason: 'running', error: tx('这段对话还在运行，等它停下再还原文件') };
    // A copy of its own shields it from the project's chats, but not from its own branches.
    const isShielded = deps.others(root, sid).length > 0 && (await ownsWorktree(splitMark(sid)[0], root));
    const others = deps.others(root, sid, isShielded).length;
    if (others === 0) return { ok: true };
    const error = tx(
      '这个文件夹里还有别的 Corvash 对话在运行，还原文件会连它们的改动一起覆盖。等它们停下，或在独立工作副本里做',
    );
    return { ok: false, reason: 'shared', error, others };
  }

  /** Oldest first. */
  async function list(sid: string, root: string): Promise<CheckpointRow[]> {
    const repo = await open(sid, root);
    return repo ? (await listCps(repo.ctx, sid)).map(({ turn, phase, at }) => ({ turn, phase, at })) : [];
  }

  /** After a turn that was cut short, as by a crash: the files as they are when somebody first asks. */
  async function lateSnapshot(repo: Repo, sid: string, turn: string): Promise<string | null> {
    if (deps.running(sid)) return null;
    const ref = refOf('tmp', sid, `end-of-${turn}`);
    const taken = await resolveRef(repo.ctx, ref);
    if (taken) return taken;
    const result = await capture(repo, sid, ref, { limits });
    return result.ok ? result.commit : null;
  }

  async function turnDiff(sid: string, root: string, turn: string): Promise<{ files: DiffStat[] }> {
    const repo = await open(sid, root);
    const { own: snapshots = [], others = [] } = repo ? await listAll(repo, sid) : {};
    const at = snapshots.findIndex((each) => each.turn === turn && each.phase === 'pre');
    const pre = snapshots[at]?.commit;
    const next = snapshots[at + 1];
    const post = pre && (next?.commit ?? (await lateSnapshot(repo!, sid, turn)));
    if (!repo || !pre || !post) return { files: [] };
    const [files, notes, besides] = await Promise.all([
      filesBetween(repo, pre, post),
      notesOfEach(repo.ctx, [post]),
      next ? changedBesides(repo, others, snapshots.slice(0, at + 2), at, next, endOf) : new Set(),
    ]);
    const authorOf = authorsIn(notes.get(post)!);
    function marked(file: DiffStat): DiffStat {
      const author = authorOf(file.path);
      if (author === 'unsure' || (author !== 'edits' && besides.has(file.path))) return { ...file, unsure: true };
      return author === 'meanwhile' ? { ...file, meanwhile: true } : file;
    }
    return { files: files.map(marked) };
  }

  /** For the chat `as`, a copy that goes on in the same folder, perhaps only from these turns. Tells how many refs it has got. */
  async function copy(sid: string, root: string, as: string, turns?: ReadonlySet<string>): Promise<number> {
    const repo = await open(sid, root);
    if (!repo) return 0;
    await copyUnheld(unheldFile(repo, sid), unheldFile(repo, as));
    return copyCps(repo.ctx, sid, as, turns);
  }

  /** For a chat that is deleted, or leaves its working copy. Tells how many refs went. */
  async function prune(sid: string, root: string): Promise<number> {
    const repo = await open(sid, root);
    turns.delete(sid);
    if (!repo) return 0;
    await rm(unheldFile(repo, sid), { force: true });
    forgetBase(await tempIndex(repo, sid));
    return pruneSid(repo.ctx, sid);
  }

  return { begin, end, gate, list, turnDiff, copy, prune, ...createRestores({ gate, open, limits, endOf, log }) };
}

export type Checkpoints = ReturnType<typeof createCheckpoints>;
