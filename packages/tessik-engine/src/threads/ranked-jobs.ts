import type { JobThread } from './job-thread.ts';

interface Waiting<Job, Made> {
  job: Job;
  rank: number;
  isWanted(): boolean;
  resolve(made: Promise<Made> | undefined): void;
}

/** Gives a thread one job after the other, that of the highest rank first. */
export class RankedJobs<Job, Made> {
  private readonly thread: Pick<JobThread<Job, Made>, 'ask' | 'stop'>;
  private readonly waiting: Waiting<Job, Made>[] = [];
  private isBusy = false;

  constructor(thread: Pick<JobThread<Job, Made>, 'ask' | 'stop'>) {
    this.thread = thread;
  }

  /** Gives nothing when the job is wanted no more once its turn has come. */
  ask(job: Job, rank: number, isWanted: () => boolean = () => true): Promise<Made | undefined> {
    const { promise, resolve } = Promise.withResolvers<Made | undefined>();
    this.waiting.push({ job, rank, isWanted, resolve });
    if (!this.isBusy) void this.work();
    return promise;
  }

  /** Nothing that waits is begun any more. */
  async stop(): Promise<void> {
    this.waiting.length = 0;
    await this.thread.stop();
  }

  private async work(): Promise<void> {
    this.isBusy = true;
    while (this.waiting.length > 0) {
      const next = this.waiting.reduce((first, one) => (one.rank > first.rank ? one : first));
      this.waiting.splice(this.waiting.indexOf(next), 1);
      const made = next.isWanted() ? this.thread.ask(next.job) : undefined;
      next.resolve(made);
      await made?.catch(() => undefined);
    }
    this.isBusy = false;
  }
}
