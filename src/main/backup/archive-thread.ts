import { Worker } from 'node:worker_threads';
import type { ArchiveJob } from './archive.ts';

/**
 * Has `writeArchive` run on a thread of its own, where it may wait for the disk: a hundred thousand files would keep the
 * windows' own reading and saving waiting.
 */
export async function archiveInThread(
  workerData: ArchiveJob,
  signal: AbortSignal,
  report: (share: number) => void,
): Promise<string[]> {
  signal.throwIfAborted();
  const worker = new Worker(new URL('./archive-worker.ts', import.meta.url), { workerData });
  const stop = () => void worker.terminate();
  signal.addEventListener('abort', stop);
  try {
    return await new Promise((resolve, reject) => {
      let lacking: string[] | undefined;
      worker.on('message', (message: number | string[]) => {
        if (typeof message === 'number') report(message);
        else lacking = message;
      });
      worker.on('error', reject);
      worker.on('exit', () => (lacking ? resolve(lacking) : reject(new Error('The thread has ended'))));
    });
  } finally {
    signal.removeEventListener('abort', stop);
  }
}
