import { Worker } from 'node:worker_threads';
import type { FromRenderer, RenderJob } from './job.ts';

export type { Output, RenderJob } from './job.ts';

/** Renders in a thread of its own, as fast as it can. Gives the number of frames in each file. */
export async function render(
  job: RenderJob,
  { signal, progress }: { signal: AbortSignal; progress(fraction: number): void },
): Promise<number> {
  signal.throwIfAborted();
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData: job });
  const stop = () => void worker.terminate();
  signal.addEventListener('abort', stop);
  try {
    return await new Promise((resolve, reject) => {
      worker.on('message', (message: FromRenderer) => {
        if ('done' in message) progress(message.done);
        else if ('frames' in message) resolve(message.frames);
        else reject(new Error(message.error));
      });
      worker.on('error', reject);
      worker.on('exit', () => reject(signal.reason ?? new Error('The renderer has ended')));
    });
  } finally {
    signal.removeEventListener('abort', stop);
    stop();
  }
}
