import { Worker } from 'node:worker_threads';
import type { FromRenderer, Measured, RenderJob, Share } from './job.ts';
import { sharesOf } from './shares.ts';

export type { Output } from './job.ts';
export { lostIn } from './shares.ts';

interface Watch {
  signal: AbortSignal;
  progress(fraction: number): void;
  /** As many as the computer has, otherwise. */
  cores?: number;
}

/**
 * Renders as fast as the processor can, on several threads where that is worth it. Files may differ in length: where
 * one ends sooner, silence follows.
 */
export async function render(job: RenderJob, { signal, progress, cores }: Watch): Promise<Measured> {
  signal.throwIfAborted();
  const shares = sharesOf(job, cores);
  const workers: Worker[] = [];
  const done = shares.map(() => 0);
  const run = (share: Share, index: number) =>
    new Promise<Measured>((resolve, reject) => {
      const worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData: share });
      workers.push(worker);
      worker.on('message', (message: FromRenderer) => {
        if ('done' in message) {
          done[index] = message.done;
          progress(Math.min(...done));
        } else resolve(message.measured);
      });
      worker.on('error', reject);
      worker.on('exit', () => reject(new Error('The renderer has ended')));
    });
  const stop = () => {
    for (const worker of workers) void worker.terminate();
  };
  signal.addEventListener('abort', stop);
  try {
    const measured = await Promise.all(shares.map(run));
    // Each output came from one of the shares.
    const gather = <What extends 'loudness' | 'spectra'>(what: What): Measured[What] =>
      job.outputs.map((output) => {
        const index = shares.findIndex(({ outputs }) => outputs.includes(output));
        return measured[index]?.[what][shares[index].outputs.indexOf(output)];
      }) as Measured[What];
    const frames = Math.max(...measured.map((share) => share.frames));
    return { frames, loudness: gather('loudness'), spectra: gather('spectra') };
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    signal.removeEventListener('abort', stop);
    stop();
  }
}
