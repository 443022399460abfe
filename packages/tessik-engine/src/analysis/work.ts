/*
 * Starts a named job in a worker thread and turns the messages it posts into calls and a promise.
 * Progress and news may come many times while it runs; an outcome, an error or an unreadable file
 * settles it.
 */
import { REFUSALS } from '@lumivane/core/music';
import { type Call, refusal } from '../engine/index.ts';
import { inThread } from '../threads/index.ts';
import type { Jobs } from './jobs/index.ts';

export type JobName = keyof Jobs;
/**
 * Both types follow from the job's name, so a task can't be sent to another job.
 */
type Task<Name extends JobName> = Parameters<Jobs[Name]>[0];
type Outcome<Name extends JobName> = Awaited<ReturnType<Jobs[Name]>>;

export type FromWorker =
  { progress: number } | { news: unknown } | { outcome: unknown } | { unreadable: string } | { error: string };

/** Does a job in a thread of its own, which ends with it, or as soon as the call is cancelled. */
export const work = <Name extends JobName>(
  name: Name,
  task: Task<Name>,
  { signal, progress }: Call,
  onNews: (news: unknown) => void = () => undefined,
): Promise<Outcome<Name>> =>
  inThread(new URL('./worker.ts', import.meta.url), {
    workerData: { name, task },
    signal,
    // Looks for the key, not its value, so a progress of 0 or an undefined outcome still counts.
    hear(message: FromWorker, made, failed) {
      if ('progress' in message) progress(message.progress);
      else if ('news' in message) onNews(message.news);
      else if ('outcome' in message) made(message.outcome as Outcome<Name>);
      else if ('error' in message) failed(new Error(message.error));
      else
        failed(
          refusal(
            REFUSALS.fileFormat,
            `读不出声音：${message.unreadable}`,
            `There is no sound in this file that can be read: ${message.unreadable}`,
          ),
        );
    },
  });
