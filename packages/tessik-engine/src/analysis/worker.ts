/*
 * The thread's side of work: runs the job named in workerData and posts its progress, its news and
 * how it ended.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { jobs, type Reporter, Unreadable } from './jobs/index.ts';
import type { FromWorker, JobName } from './work.ts';

const tell = (message: FromWorker) => parentPort!.postMessage(message);
const reporter: Reporter = {
  progress: (fraction) => tell({ progress: fraction }),
  news: (news) => tell({ news }),
};

const { name, task } = workerData as { name: JobName; task: never };
Promise.resolve(jobs[name](task, reporter)).then(
  (outcome) => tell({ outcome }),
  (error: unknown) => {
    // An error's class is lost on the way between threads, so this kind gets a message of its own.
    if (error instanceof Unreadable) tell({ unreadable: error.message });
    else tell({ error: error instanceof Error ? (error.stack ?? error.message) : String(error) });
  },
);
