import { constants, existsSync, type Stats } from 'node:fs';
import { access, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isSecretPath } from '@lumivane/ai/guard';
import { type GitCtx, gitLine, gitOut, settingsOf } from '../../../git/index.ts';
import { isNeverPath, skipPath } from '../../protected/index.ts';
import { baseOf, completeIndex, copyBase, forgetBase, keepBase, keepWhole, tracksAsTheUser } from './base.ts';
import { followMoves, listFiles, type Moves, marksOf, readUnheld, saveUnheld, type Taken } from './moves.ts';
import { scanSince, storeSince } from './quick.ts';
import { resolveRef, safeSid, unlockRef } from './refs.ts';
import type { Repo } from './repo.ts';
import { dirtySubmodules, type Scan, scanProject } from './scan.ts';
import { inBatches, serial } from './serial.ts';
import { infoOf, LSTAT_BATCH, lastSeen, seedIndex, tempIndex, unheldFile, updateIndex } from './temp-index.ts';
import { covering, type Head, keepMessage, messageOf } from './unknown.ts';
import { addVerbatim, layoutOf } from './verbatim.ts';
import { accountsOf, type TurnWork } from './work.ts';

export const DEFAULT_LIMITS = {
  /** Changed and deleted files in one capture; with more there is no snapshot. */
  maxFiles: 20_000,
  maxFileBytes: 10 * 2 ** 20,
  /** New bytes in one capture. */
  maxTotalBytes: 200 * 2 ** 20,
  /** For the listing of changed files. */
  scanMs: 20_000,
};
export type Limits = typeof DEFAULT_LIMITS;

export type SkipKind = 'big' | 'total' | 'protected' | 'nested';

export interface Skipped {
  kind: SkipKind;
  path: string;
}

export interface CaptureOk {
  ok: true;
  ref: string;
  commit: string;
  tree: string;
  changed: number;
  deleted: number;
  skipped: Skipped[];
  shadow: boolean;
  /** Our own files that were found in the project, such as those of a restore that was killed. */
  neverPaths: string[];
  moves: Moves;
  head: Head | null;
}

export interface CaptureFail {
  ok: false;
  reason: 'too-many' | 'git' | 'no-git';
  detail?: string;
  count?: number;
  aborted?: boolean;
}

export type CaptureRes = CaptureOk | CaptureFail;

export interface CaptureOptions {
  limits?: Limits;
  signal?: AbortSignal;
  /** Taken although git ignores them: what a restore has written must be seen by its undo. */
  written?: string[];
  /** After a turn, what its tools have done. */
  work?: TurnWork;
}

const INDEX_SETTINGS = ['core.ignoreStat=false', 'index.sparse=false'];
/** From this many files on, one pack is written several times faster than an object for each. */
const PACK_FROM = 200;
/** Their names stand on a command line. */
const MAX_SECRETS = 50;
/** Where one of these is off, only git knows what it would store. */
const NEEDS_INDEX = ['core.symlinks', 'core.filemode'];
const SLOW_SCAN_MS = 300;

const isReadable = async (file: string, { uid, mode }: Stats): Promise<boolean> =>
  (uid === process.getuid?.() && (mode & 0o400) !== 0) ||
  access(file, constants.R_OK).then(
    () => true,
    () => false,
  );

async function examine(real: string, path: string) {
  const file = join(real, path);
  const info = skipPath(path) ? null : await infoOf(file);
  const canTake = !!info && (info.isSymbolicLink() || (info.isFile() && (await isReadable(file, info))));
  return { path, info, canTake };
}

/** Decides for each changed path whether the snapshot takes it. */
async function sortChanges(real: string, scan: Scan, limits: Limits) {
  const taken: Taken[] = [];
  const untracked = new Set(scan.untracked);
  const oversize: string[] = [];
  const unreadable: string[] = [];
  /** Pipes and devices, which count as no file at all. */
  const special: string[] = [];
  const skipped: Skipped[] = [];
  let total = 0;
  for (const { path, info, canTake } of await inBatches(scan.changed, LSTAT_BATCH, (path) => examine(real, path))) {
    if (isNeverPath(path)) continue;
    if (path.endsWith('/') || info?.isDirectory()) skipped.push({ kind: 'nested', path });
    else if (isSecretPath(path)) skipped.push({ kind: 'protected', path });
    else if (!info) continue;
    else if (!canTake) (info.isFile() ? unreadable : special).push(path);
    else if (info.isFile() && (info.size > limits.maxFileBytes || total + info.size > limits.maxTotalBytes)) {
      skipped.push({ kind: info.size > limits.maxFileBytes ? 'big' : 'total', path });
      oversize.push(path);
    } else {
      if (info.isFile()) total += info.size;
      taken.push({ path, info, isNew: untracked.has(path) });
    }
  }
  return { taken, oversize, unreadable, special, skipped };
}

interface Inspection extends Pick<CaptureOptions, 'work'> {
  limits: Limits;
  head: Promise<Head | null>;
}

/** The scan, with the ignored ones among `written` in the index. */
async function scanWith(
  repo: Repo,
  ctx: GitCtx,
  layout: () => Promise<string>,
  limits: Limits,
  written: string[],
): Promise<Scan | null> {
  const { scanMs, maxFileBytes } = limits;
  const scan = await scanProject(repo, ctx, scanMs);
  if (!scan || written.length === 0) return scan;
  const ignored = covering(scan.ignored);
  const hidden = written.filter((path) => ignored.has(path));
  const examined = await inBatches(hidden, LSTAT_BATCH, (path) => examine(repo.real, path));
  const present = examined.flatMap(({ path, info, canTake }) => (canTake && info!.size <= maxFileBytes ? path : []));
  if (present.length === 0) return scan;
  await addVerbatim(ctx, await layout(), present);
  return scanProject(repo, ctx, scanMs);
}

/** Null where there is no commit yet, and in a repository of ours, which has none of the user's. */
async function headOf({ ctx, shadow }: Repo): Promise<Head | null> {
  const answer = shadow ? null : await gitOut(ctx, ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD']);
  const [commit, name = ''] = answer?.split('\n') ?? [];
  return commit ? { commit, branch: /^refs\/heads\/(.+)/.exec(name)?.[1] ?? '' } : null;
}

/** What goes into the snapshot, and what its message says of the rest. */
async function inspect(repo: Repo, sid: string, ctx: GitCtx, scan: Scan, { limits, work, head }: Inspection) {
  const { taken, oversize, unreadable, special, skipped } = await sortChanges(repo.real, scan, limits);
  const gone = [...scan.deleted.filter((path) => !skipPath(path)), ...special];
  for (const path of await dirtySubmodules(repo.real, scan.submodules, ctx.signal)) {
    skipped.push({ kind: 'nested', path: `${path}/` });
  }
  const nested = [...skipped.flatMap(({ kind, path }) => (kind === 'nested' ? path : [])), ...scan.submodules];
  const unseen = new Set([...scan.ignored, ...unreadable, ...nested.map((path) => path.replace(/\/?$/, '/'))]);
  const secrets = skipped.flatMap(({ kind, path }) => (kind === 'protected' ? path : []));

  const before = await readUnheld(unheldFile(repo, sid));
  const moved = before ? before.moves.keys() : [];
  const files = await listFiles(repo.real, [...oversize, ...secrets, ...unseen, ...moved]);
  const isRewritten = (path: string) => {
    const [was, is] = [before?.files.get(path), files.get(path)];
    return was?.size !== is?.size || was?.time !== is?.time;
  };
  const rewritten = before ? oversize.filter(isRewritten) : [];
  // These stay in the index, so git calls them deleted from now on. Only the first time that is news.
  const deletedSecrets = scan.deleted.filter((path) => isSecretPath(path) && !isNeverPath(path));
  const deleted = await lastSeen(ctx, deletedSecrets.filter((path) => !before?.files.has(path)).slice(0, MAX_SECRETS));
  const moves = before ? await followMoves(repo.real, before, files, taken, deleted) : new Map();
  // A moved file may be moved once more.
  for (const { path, info } of taken) if (moves.has(path)) files.set(path, marksOf(info));
  for (const path of deletedSecrets) files.set(path, { size: 0, time: 0 });

  const added = taken.map(({ path }) => path);
  const standing = await head;
  const accounts = work && (await accountsOf(repo, work, taken, gone));
  return {
    /** Remembers the files that no snapshot holds. The next capture compares with them. */
    async remember(): Promise<void> {
      // Saving waits for the disk.
      if (!isDeepStrictEqual(before, { files, moves })) await saveUnheld(unheldFile(repo, sid), { files, moves });
    },
    added,
    removed: [...oversize, ...unreadable, ...gone],
    message: messageOf({
      chat: sid,
      skipped: oversize,
      unseen: [...unseen],
      moves,
      rewritten,
      ...accounts,
      head: standing,
    }),
    report: {
      changed: added.length,
      deleted: gone.length,
      skipped,
      shadow: repo.shadow,
      neverPaths: [...scan.changed, ...scan.ignored].filter(isNeverPath),
      moves,
      head: standing,
    },
  };
}

/** Null when only the long way leads to a snapshot. */
async function takeQuickly(
  repo: Repo,
  sid: string,
  ref: string,
  ctx: GitCtx & { index: string },
  inspection: Inspection,
): Promise<CaptureOk | null> {
  const { index } = ctx;
  const { limits } = inspection;
  const isNew = !existsSync(index);
  const base = isNew ? await copyBase(repo, index) : await baseOf(index);
  if (!base || base.isSlow) return null;
  const reading = { ...ctx, onlyReads: true };
  const started = performance.now();
  const [since, kept, fits] = await Promise.all([
    scanSince(repo, reading, base, limits.scanMs),
    resolveRef(reading, base.ref),
    !isNew || tracksAsTheUser(repo, reading),
  ]);
  const scanMs = performance.now() - started;
  if (since && fits && kept === base.commit && since.changed.length + since.deleted.length <= limits.maxFiles) {
    const found = await inspect(repo, sid, reading, since, inspection);
    // The user's index may hold what is too large for ours.
    const misses = isNew && found.report.skipped.some(({ kind }) => kind === 'big' || kind === 'total');
    const stored = misses ? null : await storeSince(repo, reading, ref, base, since, found);
    if (stored) {
      await found.remember();
      // Git reads files again that were merely touched, until an index tells it not to.
      keepBase(index, { ...stored, isSlow: scanMs > SLOW_SCAN_MS && scanMs > 3 * base.scanMs });
      const { commit, tree } = stored;
      return { ok: true, ref, commit, tree, ...found.report };
    }
  }
  // The user's own index is the better beginning.
  if (isNew) {
    forgetBase(index);
    await rm(index, { force: true });
  }
  return null;
}

async function takeSnapshot(repo: Repo, sid: string, ref: string, options: CaptureOptions): Promise<CaptureRes> {
  const { limits = DEFAULT_LIMITS, signal, written = [], work } = options;
  const inspection = { limits, work, head: headOf(repo).catch(() => null) };
  const index = await tempIndex(repo, sid);
  // A git that was killed leaves its lock. The queue makes sure that no other is at work on this index.
  await rm(`${index}.lock`, { force: true });
  const { filters, values } = await settingsOf({ ...repo.ctx, signal });
  const settings = [...INDEX_SETTINGS, ...(repo.ctx.settings ?? [])];
  const ctx = { ...repo.ctx, index, signal, settings, filters };
  // What is to be flushed, or to be taken although git ignores it, needs the long way.
  const isUsual = !repo.ctx.settings && written.length === 0;
  if (isUsual && !NEEDS_INDEX.some((name) => /^(?:false|no|off|0|)$/i.test(values.get(name) ?? 'true'))) {
    const quick = await takeQuickly(repo, sid, ref, ctx, inspection).catch(() => null);
    if (quick) return quick;
  }

  await completeIndex(ctx, repo);
  const tracked = repo.shadow || existsSync(index) ? [] : await seedIndex(repo, ctx, index);
  let asked: Promise<string> | undefined;
  const layout = () => (asked ??= layoutOf(ctx));
  const started = performance.now();
  const scan = await scanWith(repo, ctx, layout, limits, [...tracked, ...written]);
  const scanMs = performance.now() - started;
  if (!scan) return { ok: false, reason: 'too-many' };
  const count = scan.changed.length + scan.deleted.length;
  if (count > limits.maxFiles) return { ok: false, reason: 'too-many', count };

  const { remember, added, removed, message, report } = await inspect(repo, sid, ctx, scan, inspection);
  // Before the index changes: when a capture breaks off in between, the next one finds no file new any more.
  await remember();
  await updateIndex(ctx, ['--force-remove'], removed);
  const adding = added.length < PACK_FROM ? ctx : { ...ctx, settings: [...settings, 'core.bigFileThreshold=1'] };
  if (added.length > 0) await addVerbatim(adding, await layout(), added);
  const tree = await gitLine(ctx, ['write-tree']);
  const commit = await gitLine(ctx, ['commit-tree', tree, '-F', '-'], { input: message });
  keepMessage(commit, message);
  await gitLine(ctx, ['update-ref', '--no-deref', ref, commit]);
  if (scan.hasFlags) forgetBase(index);
  else keepWhole(index, { real: repo.real, ref, commit, tree, submodules: scan.submodules, scanMs });
  return { ok: true, ref, commit, tree, ...report };
}

/** A damaged index, or the lock of a git that was killed at this ref, would make every later capture fail too. */
async function startAfresh(repo: Repo, sid: string, ref: string): Promise<void> {
  await rm(await tempIndex(repo, sid), { force: true });
  await unlockRef(repo.ctx, ref);
}

/** Stores the project's files as a commit without parent under `ref`. The user's index stays as it is. Never throws. */
export function capture(repo: Repo, sid: string, ref: string, options: CaptureOptions = {}): Promise<CaptureRes> {
  async function attempt(): Promise<CaptureRes> {
    const result = await takeSnapshot(repo, sid, ref, options).catch(
      (error: Error): CaptureFail => ({ ok: false, reason: 'git', detail: error.message.slice(0, 300) }),
    );
    return !result.ok && options.signal?.aborted ? { ok: false, reason: 'git', aborted: true } : result;
  }

  return serial(`${repo.stateDir}|${safeSid(sid)}`, async () => {
    const first = await attempt();
    if (first.ok || first.aborted || first.reason !== 'git') return first;
    return startAfresh(repo, sid, ref).then(attempt, () => first);
  });
}
