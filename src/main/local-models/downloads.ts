/*
 * Keeps a list of model downloads and transfers them one after another. A new or resumed job is
 * chained to a shared promise, and its turn comes when the one before has ended. Pausing and
 * cancelling note a wish on the job and abort its signal; the wish then becomes the state. Every
 * change of a shown job goes through one method, which also tells the owner.
 */
import type { DownloadPlan, PlanFile } from '@lumivane/ai/local-models';
import type { DownloadJob } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { downloadRepo, removeParts, type TransferOptions } from './transfer.ts';

interface Job {
  shown: DownloadJob;
  root: string;
  files: PlanFile[];
  /** There while it is queued or running. */
  controller?: AbortController;
  /** What the user wants of a transfer that was aborted; an abort keeps only its first reason. */
  wish?: 'paused' | 'cancelled';
}

interface DownloadPorts extends Pick<TransferOptions, 'fileUrl' | 'retryMs'> {
  onChange(): void;
  onDone(target: string): void;
}

/**
 * Finished and failed jobs beyond these counts are dropped or left out of the list; open ones are
 * exempt from both.
 */
const KEPT = 20;
const LISTED = 8;

/**
 * A failed job is not open, though it can be resumed: it neither blocks a new one nor outlives the
 * limit.
 */
const isOpen = ({ shown }: Job) => ['queued', 'running', 'paused'].includes(shown.state);

/** Downloads one model at a time. */
export class Downloads {
  readonly #ports: DownloadPorts;
  /** Newest first. */
  #jobs: Job[] = [];
  #lastId = 0;
  #queue = Promise.resolve();

  constructor(ports: DownloadPorts) {
    this.#ports = ports;
  }

  add(root: string, repo: string, { target, files }: DownloadPlan): number {
    this.#refuseSecond(target);
    const id = ++this.#lastId;
    // 'a/m' gives 'm'; without a slash lastIndexOf is -1, and the whole target stays.
    const title = target.slice(target.lastIndexOf('/') + 1);
    const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
    const job: Job = {
      root,
      files,
      shown: { id, repo, target, title, state: 'queued', bytes: 0, totalBytes, speed: 0 },
    };
    // A failed job for the same files is taken over: cancelling it later would delete what this one writes.
    const isTakenOver = (other: Job) =>
      other.shown.state === 'error' &&
      other.shown.target === target &&
      other.files.some(({ local }) => files.some((file) => file.local === local));
    this.#jobs = [job, ...this.#jobs.filter((other) => !isTakenOver(other))].filter(
      (each, index) => index < KEPT || isOpen(each),
    );
    // Comes after the list is set, as it calls onChange, and a listener may ask for the jobs at
    // once.
    this.#start(job);
    return id;
  }

  pause(id: number): void {
    const job = this.#find(id);
    if (job) this.#pause(job);
  }

  resume(id: number): void {
    const job = this.#find(id);
    // A failed job does not hold its target, so another may have taken it since. A paused one
    // still holds it.
    if (job?.shown.state === 'error') this.#refuseSecond(job.shown.target);
    if (job?.shown.state === 'paused' || job?.shown.state === 'error') this.#start(job);
  }

  /** Files that are complete stay. */
  async cancel(id: number): Promise<void> {
    const job = this.#find(id);
    if (!job || job.shown.state === 'done' || job.shown.state === 'cancelled') return;
    job.wish = 'cancelled';
    job.controller?.abort();
    // A running transfer may still be writing, so #run ends that job once the abort has come
    // through.
    if (job.shown.state !== 'running') await this.#end(job);
  }

  /** The newest, and every older one that can still be paused or cancelled. */
  jobs(): DownloadJob[] {
    return this.#jobs.filter((job, index) => index < LISTED || isOpen(job)).map(({ shown }) => shown);
  }

  /** Whether the model at this path is not whole yet. Another variant in the same folder is not held up. */
  isFetching(path: string): boolean {
    // For target 'a/m' with file 'w.gguf', both 'a/m' and 'a/m/w.gguf' count.
    return this.#jobs
      .filter(isOpen)
      .some(
        ({ shown: { target }, files }) => path === target || files.some(({ local }) => path === `${target}/${local}`),
      );
  }

  stopAll(): void {
    for (const job of this.#jobs) this.#pause(job);
  }

  #find(id: number): Job | undefined {
    return this.#jobs.find(({ shown }) => shown.id === id);
  }

  #refuseSecond(target: string): void {
    if (this.#jobs.some((job) => isOpen(job) && job.shown.target === target))
      throw new Error(tx('这个模型已经在下载了'));
  }

  #show(job: Job, change: Partial<DownloadJob>): void {
    // A new object each time, so that a list handed out earlier does not change.
    job.shown = { ...job.shown, ...change };
    this.#ports.onChange();
  }

  #pause(job: Job): void {
    if (!job.controller) return;
    // A cancellation already wished for stays, also when stopAll follows it.
    job.wish ??= 'paused';
    job.controller.abort();
    if (job.shown.state === 'queued') void this.#end(job);
  }

  async #end(job: Job): Promise<void> {
    job.controller = undefined;
    this.#show(job, { state: job.wish, speed: 0, error: undefined });
    if (job.wish === 'cancelled') await removeParts(job.root, job.shown.target, job.files).catch(() => {});
  }

  #start(job: Job): void {
    const controller = new AbortController();
    // An aborted controller can't be used again, and an old wish would win over the next pause.
    Object.assign(job, { controller, wish: undefined });
    this.#show(job, { state: 'queued', error: undefined });
    // #run catches a failed transfer, so the chain goes on to the next job.
    this.#queue = this.#queue.then(() => this.#run(job, controller.signal));
  }

  async #run(job: Job, signal: AbortSignal): Promise<void> {
    // A job paused while queued leaves its old turn in the chain. After a resume only the turn
    // with the new signal downloads.
    if (signal.aborted) return;
    const { repo, target } = job.shown;
    const { fileUrl, retryMs } = this.#ports;
    this.#show(job, { state: 'running' });
    try {
      await downloadRepo(job.root, repo, target, job.files, {
        fileUrl,
        retryMs,
        signal,
        onProgress: ({ done, total, speed }) => this.#show(job, { bytes: done, totalBytes: total, speed }),
      });
    } catch (error) {
      // The queue waits for this too, so a cancelled job's parts are dealt with before the next
      // transfer starts.
      if (signal.aborted) return this.#end(job);
      job.controller = undefined;
      return this.#show(job, { state: 'error', error: (error as Error).message, speed: 0 });
    }
    job.controller = undefined;
    this.#show(job, { state: 'done', speed: 0 });
    this.#ports.onDone(target);
  }
}
