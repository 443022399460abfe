import { JobThread } from '../threads/index.ts';
import type { Checking, Made, Measuring, Spelling } from './worker.ts';

type Question = Measuring | Checking | Spelling;

/** Apart from the thread that sings, which may have a whole song before it. */
const thread = new JobThread<Question, Made<Question>>(new URL('./worker.ts', import.meta.url));

/** Has a voice measured, or words checked and spelled, without holding up the engine. */
export const askListener = <Job extends Question>(job: Job): Promise<Made<Job>> =>
  thread.ask(job) as Promise<Made<Job>>;
