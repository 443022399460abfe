import { Worker } from 'node:worker_threads';
import { REFUSALS } from '@lumivane/core/music';
import { type Call, refusal } from '../engine/index.ts';
import type { Jobs } from './jobs/index.ts';

export type JobName = keyof Jobs;
type Task<Name extends JobName> = Parameters<Jobs[Name]>[0];
type Outcome<Name extends JobName> = Awaited<ReturnType<Jobs[Name]>>;

export type FromWorker =
  { progress: number } | { news: unknown } | { outcome: unknown } | { unreadable: string } | { error: string };

/** Does a job in a thread of its own, which ends with it, or as soon as the call is cancelled. */
export async function work<Name extends JobName>(
  name: Name,
  task: Task<Name>,
  { signal, progress }: Call,
  onNews: (news: unknown) => void = () => undefined,
): Promise<Outcome<Name>> {
  signal.throwIfAborted();
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData: { name, task } });
  const stop = () => void worker.terminate();
  signal.addEventListener('abort', stop);
  try {
    return await new Promise<Outcome<Name>>((resolve, reject) => {
      worker.on('message', (message: FromWorker) => {
        if ('progress' in message) progress(message.progress);
        else if ('news' in message) onNews(message.news);
        else if ('outcome' in message) resolve(message.outcome as Outcome<Name>);
        else if ('error' in message) reject(new Error(message.error));
        else
          reject(
            refusal(
              REFUSALS.fileFormat,
              `读不出声音：${message.unreadable}`,
              `There is no sound in this file that can be read: ${message.unreadable}`,
            ),
          );
      });
      worker.on('error', reject);
      worker.on('exit', () => reject(new Error('The analysis has ended')));
    });
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    signal.removeEventListener('abort', stop);
    stop();
  }
}
