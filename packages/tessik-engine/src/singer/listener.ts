import { JobThread } from '../threads/index.ts';
import type { Checking, Made, Measuring } from './worker.ts';

/** Apart from the thread that sings, which may have a whole song before it. */
const thread = new JobThread<Measuring | Checking, Made<Measuring | Checking>>(new URL('./worker.ts', import.meta.url));

/** Has a voice measured, or words checked, without holding up the engine. */
export const askListener = <Job extends Measuring | Checking>(job: Job): Promise<Made<Job>> =>
  thread.ask(job) as Promise<Made<Job>>;
