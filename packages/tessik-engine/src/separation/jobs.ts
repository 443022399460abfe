import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type Context, refusal, type Song, type ToolCall } from '../engine/index.ts';
import { newSeparator } from './process.ts';

interface Running {
  jobId: string;
  abort: AbortController;
  ended: Promise<void>;
}

const CANCELLED = refusal('separate.cancelled', '已取消', 'Cancelled');

/** One separation at a time: each would take memory and processor from the others. */
export class Jobs {
  readonly separator = newSeparator();
  private readonly context: Context;
  private running: Running | undefined;

  constructor(context: Context) {
    this.context = context;
  }

  /** Resolves when the job has ended and left nothing unfinished; false when there is none of that name. */
  async cancel(jobId: string): Promise<boolean> {
    const job = this.running;
    if (job?.jobId !== jobId) return false;
    job.abort.abort(CANCELLED);
    await job.ended;
    return true;
  }

  async stop(): Promise<void> {
    if (this.running) await this.cancel(this.running.jobId);
    await this.separator.stop();
  }

  /** Runs a job with a folder of its own, which goes with it. */
  async run<T>(
    jobId: string,
    song: Song,
    call: ToolCall,
    work: (folder: string, call: ToolCall) => Promise<T>,
  ): Promise<T> {
    if (this.running)
      throw refusal(
        'separate.busy',
        '正在分离另一个声音，等它结束再来',
        'Another sound is being separated: wait until that is done',
      );
    const abort = new AbortController();
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    this.running = { jobId, abort, ended };
    song.onClose(() => abort.abort(CANCELLED));
    const signal = AbortSignal.any([call.signal, abort.signal]);
    const { cacheFolder } = this.context.ports;
    let folder: string | undefined;
    try {
      await mkdir(cacheFolder, { recursive: true });
      // What a power cut leaves there is removed with the rest of the cache.
      folder = await mkdtemp(join(cacheFolder, 'render-'));
      return await work(folder, { ...call, signal });
    } catch (error) {
      signal.throwIfAborted();
      throw error;
    } finally {
      if (folder) await rm(folder, { recursive: true, force: true });
      this.running = undefined;
      resolve();
    }
  }
}
