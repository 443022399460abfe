/*
 * Runs `git clone` jobs and reports their progress as events. A start reserves the target, claims
 * its folder, notes what it makes and launches git, whose error output then moves the job's record
 * through the phases. A job ends as done or failed, or is removed by a cancel or discard, which
 * waits for git to go before it clears the folder. The jobs and the reservations together limit
 * what may run at once, and the list of unfinished remains lets a later run clean up after this
 * one.
 */
import type { ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute } from 'node:path';
import type { CloneJob, GitInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cloneUrlAllowed, redactInText, repositoryName, withoutCredentials } from '@lumivane/core/projects';
import { checkPath, claimFolder, codeOf, ensureDir } from './folders.ts';
import { badAddress, lastLine, safeGitArgs, startGit } from './git.ts';
import { lastProgress, overallPercent } from './progress.ts';
import { cleanUp, cleanUpLost, createRemainsList, entriesOf, looksCloned, type Remains } from './remains.ts';

export interface ClonerOpts {
  git(): GitInfo | Promise<GitInfo>;
  emit(job: CloneJob): void;
  stallMs?: number;
  allowFile?: boolean;
  max?: number;
  throttleMs?: number;
  killWaitMs?: number;
  /** Where it notes what its unfinished jobs have made, so that a later run can clear that away. */
  remainsFile?: string;
}

interface Job {
  record: CloneJob;
  remains: Remains;
  git?: ChildProcess;
  /** Settles when git has gone, with what it left in the target. What comes there later is somebody's work. */
  leftFiles: Promise<string[]>;
  /** Set from the moment it is cancelled or discarded. */
  removal?: Promise<void>;
  sentAt: number;
  heldBack?: NodeJS.Timeout;
}

const KEPT_ERROR_OUTPUT = 4000;
const MAX_PROBES = 50;

const hasEnded = ({ record }: Job) => ['failed', 'done', 'canceled'].includes(record.phase);

/**
 * Lists the folders that must be made above a target, nearest first: for /x/a/b/repo with just /x
 * there it gives /x/a/b and /x/a.
 */
function missingParents(path: string): string[] {
  const parent = dirname(path);
  return existsSync(parent) || dirname(parent) === parent ? [] : [parent, ...missingParents(parent)];
}

export class Cloner {
  readonly #options: Required<Omit<ClonerOpts, 'remainsFile'>>;
  readonly #unfinished: ReturnType<typeof createRemainsList>;
  readonly #jobs = new Map<string, Job>();
  /** Targets that a start is preparing. */
  readonly #reserved = new Set<string>();
  #count = 0;

  constructor(options: ClonerOpts) {
    this.#options = { stallMs: 60_000, allowFile: false, max: 3, throttleMs: 250, killWaitMs: 2000, ...options };
    this.#unfinished = createRemainsList(options.remainsFile);
  }

  async start(address: unknown, dest: unknown, fromPhone = false): Promise<{ id: string; path: string }> {
    const url = typeof address === 'string' ? address.trim() : '';
    if (!cloneUrlAllowed(url, this.#options.allowFile)) throw new Error(badAddress());
    const path = checkPath(dest, fromPhone);
    const { bin } = await this.#options.git();
    // No wait lies between these checks and the reservation.
    const active = [...this.#jobs.values()].filter((job) => !hasEnded(job) || job.removal);
    // A failed job under removal still counts, since its folder is not free until the removal
    // ends. Starts that are still claiming a folder count through their reservation.
    if (active.length + this.#reserved.size >= this.#options.max) throw new Error(tx('已有 3 个仓库在克隆'));
    if (!bin) throw new Error(tx('找不到 git'));
    if (this.#reserved.has(path) || active.some(({ record }) => record.path === path)) {
      throw new Error(tx('这个文件夹已存在'));
    }
    this.#reserved.add(path);
    try {
      const id = `clone-${Date.now().toString(36)}-${++this.#count}`;
      const job: Job = {
        remains: await this.#claim(id, path),
        record: { id, url: withoutCredentials(url), path, name: repositoryName(url), phase: 'start', percent: 0 },
        leftFiles: Promise.resolve([]),
        sentAt: 0,
      };
      this.#jobs.set(id, job);
      try {
        this.#run(job, bin, url);
      } catch (error) {
        this.#fail(job, redactInText((error as Error).message, url));
      }
      return { id, path };
    } finally {
      this.#reserved.delete(path);
    }
  }

  async #claim(id: string, path: string): Promise<Remains> {
    // Taken before ensureDir, after which no parent would be missing.
    const parents = missingParents(path);
    await ensureDir(dirname(path));
    const ownDir = await claimFolder(path);
    // A folder that was there already will do if it is empty; one that cannot be read gives
    // undefined here and is refused too.
    if (!ownDir && (await readdir(path).catch(() => null))?.length !== 0) throw new Error(tx('这个文件夹已存在'));
    for (const [former, { record }] of this.#jobs) if (record.path === path) this.#jobs.delete(former);
    const remains = { path, ownDir, parents };
    // Noted before git starts, so that a crash in the middle of a clone leaves a trace to clean up
    // by.
    this.#unfinished.add(id, remains);
    return remains;
  }

  #run(job: Job, bin: string, url: string): void {
    const { record } = job;
    const args = [...safeGitArgs(this.#options.allowFile), 'clone', '--progress', '--', url, basename(record.path)];
    const git = startGit(bin, args, dirname(record.path));
    job.git = git;
    let output = '';
    const stall = setTimeout(() => {
      git.kill('SIGKILL');
      this.#fail(job, tx('长时间没有响应'));
    }, this.#options.stallMs);

    // Nobody reads the standard output, and a full pipe would block git.
    git.stdout?.resume();
    git.stderr?.setEncoding('utf8').on('data', (text: string) => {
      output = (output + text).slice(-KEPT_ERROR_OUTPUT);
      if (hasEnded(job) || job.removal) return;
      stall.refresh();
      const line = lastProgress(text);
      if (!line) return;
      const isNewPhase = line.phase !== record.phase;
      record.phase = line.phase;
      // A line without a percentage cannot move the bar back: at 45, a bare receiving line counts
      // as 10 and 45 stays.
      record.percent = Math.max(record.percent, overallPercent(line));
      this.#send(job, isNewPhase);
    });
    git.on('error', (error) => this.#fail(job, codeOf(error) === 'ENOENT' ? tx('找不到 git') : error.message));
    job.leftFiles = new Promise<[number | null, string | null]>((resolve) =>
      git.on('close', (code, signal) => resolve([code, signal])),
    ).then(async ([code, signal]) => {
      clearTimeout(stall);
      // Listed before the failure is announced, so files that somebody adds in answer to it are
      // not taken for git's.
      const leftFiles = await entriesOf(record.path);
      if (code !== 0) this.#fail(job, lastLine(redactInText(output, url)) || `git clone exit ${code ?? signal}`);
      else if (!hasEnded(job) && !job.removal) {
        Object.assign(record, { phase: 'done', percent: 100 });
        this.#unfinished.delete(record.id);
        this.#send(job, true);
      }
      return leftFiles;
    });
  }

  /**
   * The first ending wins: after a stall kills git, the close that follows does not replace the
   * message, and a job under removal reports no failure.
   */
  #fail(job: Job, error: string): void {
    if (hasEnded(job) || job.removal) return;
    Object.assign(job.record, { phase: 'failed', error });
    this.#send(job, true);
  }

  #send(job: Job, atOnce: boolean): void {
    clearTimeout(job.heldBack);
    // With 250 ms between events and the last one sent at 1000, an update at 1100 is held for 150
    // ms. Another at 1200 replaces it and waits 50, so the newest state goes out at 1250.
    const wait = job.sentAt + this.#options.throttleMs - Date.now();
    if (!atOnce && wait > 0) {
      job.heldBack = setTimeout(() => this.#send(job, true), wait);
      return;
    }
    job.sentAt = Date.now();
    this.#options.emit({ ...job.record });
  }

  /**
   * Asks git to stop, forces it after killWaitMs, and waits for the close before deleting, because
   * a running git could write into the folder again. The note goes after the cleaning, so a later
   * run can finish an interrupted removal.
   */
  async #remove(job: Job, announce: boolean): Promise<void> {
    clearTimeout(job.heldBack);
    job.git?.kill('SIGTERM');
    const force = setTimeout(() => job.git?.kill('SIGKILL'), this.#options.killWaitMs);
    await cleanUp(job.remains, await job.leftFiles);
    this.#unfinished.delete(job.record.id);
    clearTimeout(force);
    this.#jobs.delete(job.record.id);
    if (announce) this.#options.emit({ ...job.record, phase: 'canceled', error: undefined });
  }

  /**
   * Without a job the id may belong to an earlier run, known just from its note. Done jobs merely
   * lose their record. For the rest, a second call joins the removal that is under way.
   */
  async #end(id: string, announceFailed: boolean): Promise<void> {
    const job = this.#jobs.get(id);
    const lost = !job && this.#unfinished.get(id);
    if (lost) return cleanUpLost(lost).then(() => this.#unfinished.delete(id));
    if (!job || job.record.phase === 'done') return void this.#jobs.delete(id);
    job.removal ??= this.#remove(job, announceFailed || !hasEnded(job));
    return job.removal;
  }

  /** Answers when git has ended and what it made is gone. A finished clone stays. */
  cancel(id: string): Promise<void> {
    return this.#end(id, true);
  }

  /** The same, but without an event for a job that had failed. */
  discard(id: string): Promise<void> {
    return this.#end(id, false);
  }

  list(probe?: unknown): CloneJob[] {
    const jobs = [...this.#jobs.values()].map(({ record }) => ({ ...record }));
    const finished = (Array.isArray(probe) ? probe : [])
      .filter((path) => typeof path === 'string' && isAbsolute(path))
      .slice(0, MAX_PROBES)
      .filter((path) => !jobs.some((job) => job.path === path) && looksCloned(path))
      .map((path): CloneJob => ({ id: '', url: '', path, name: basename(path), phase: 'done', percent: 100 }));
    return [...jobs, ...finished];
  }

  /**
   * Sets removal without cleaning up, which silences the failures that the kills would cause and
   * leaves the notes for a later run.
   */
  stopAll(): void {
    for (const job of this.#jobs.values()) {
      job.removal ??= Promise.resolve();
      job.git?.kill('SIGTERM');
    }
  }
}
