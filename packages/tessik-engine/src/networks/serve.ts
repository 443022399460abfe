import { Worker } from 'node:worker_threads';

/** What a task says before it is done. */
export interface Watch {
  progress(fraction: number): void;
  news(news: unknown): void;
}

// biome-ignore lint/suspicious/noExplicitAny: each task has a type of its own.
export type TaskList = Record<string, (task: any, watch: Watch) => Promise<unknown>>;
export type Task<Tasks extends TaskList, Name extends keyof Tasks> = Parameters<Tasks[Name]>[0];

export interface ToProgram {
  name: string;
  task: unknown;
}
export type FromProgram =
  { progress: number } | { news: unknown } | { outcome: unknown } | { error: string; code?: string };

/** Nobody hears it when the engine has just ended. */
const say = (message: FromProgram) => {
  if (process.connected) process.send!(message, undefined, {}, () => {});
};

/** A network blocks its thread, perhaps for ever. So another one looks whether the engine still lives. */
const GUARD = `
const { workerData: engine } = require('node:worker_threads');
setInterval(() => process.ppid === engine || process.kill(process.pid, 'SIGKILL'), 1000);
`;

/** What the program of a `NetworkProcess` runs. */
export function serveNetworks(tasks: TaskList): void {
  new Worker(GUARD, { eval: true, workerData: process.ppid }).unref();
  const watch: Watch = { progress: (progress) => say({ progress }), news: (news) => say({ news }) };
  process.on('disconnect', () => process.exit());
  process.on('message', ({ name, task }: ToProgram) => {
    tasks[name](task, watch).then(
      (outcome) => say({ outcome }),
      (error: NodeJS.ErrnoException) => say({ error: error.message, ...(error.code && { code: error.code }) }),
    );
  });
}
