// The program of the process that runs models: they block it for seconds, and a broken one may end it.
import { type Tasks, tasks } from './tasks.ts';

export type ToSeparator = { [Name in keyof Tasks]: { name: Name; task: Parameters<Tasks[Name]>[0] } }[keyof Tasks];
export type FromSeparator =
  { progress: number } | { news: unknown } | { outcome: unknown } | { error: string; code?: string };

/** Nobody hears it when the engine has just ended. */
const say = (message: FromSeparator) => {
  if (process.connected) process.send!(message, undefined, {}, () => {});
};

process.on('disconnect', () => process.exit());
process.once('message', ({ name, task }: ToSeparator) => {
  const watch = { progress: (progress: number) => say({ progress }), news: (news: unknown) => say({ news }) };
  const run = tasks[name] as (task: unknown, to: typeof watch) => Promise<unknown>;
  run(task, watch).then(
    (outcome) => say({ outcome }),
    (error: NodeJS.ErrnoException) => say({ error: error.message, ...(error.code && { code: error.code }) }),
  );
});
