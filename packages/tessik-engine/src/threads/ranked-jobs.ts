import type { JobThread } from './job-thread.ts';

interface Waiting<Job, Made> {
  job: Job;
  rank: number | (() => number);
  /** When it may begin. */
  due: number;
  isWanted(): boolean;
  resolve(made: Promise<Made> | undefined): void;
}

const rankOf = ({ rank }: Pick<Waiting<unknown, unknown>, 'rank'>) => (typeof rank === 'number' ? rank : rank());

/** Gives a thread one job after the other, that of the highest rank first. */
export class RankedJobs<Job, Made> {
  private readonly thread: Pick<JobThread<Job, Made>, 'ask' | 'stop'>;
  private readonly restMs: number;
  private waiting: Waiting<Job, Made>[] = [];
  private running: Waiting<Job, Made> | undefined;
  private timer: NodeJS.Timeout | undefined;

  /** Jobs begin only `restMs` after they were asked for: where they take long, something newer may come first. */
  constructor(thread: Pick<JobThread<Job, Made>, 'ask' | 'stop'>, restMs = 0) {
    this.thread = thread;
    this.restMs = restMs;
  }

  /** Gives nothing when the job is wanted no more before its turn has come. A rank may change until then. */
  ask(job: Job, rank: number | (() => number), isWanted: () => boolean = () => true): Promise<Made | undefined> {
    const { promise, resolve } = Promise.withResolvers<Made | undefined>();
    this.waiting.push({ job, rank, due: performance.now() + this.restMs, isWanted, resolve });
    this.work();
    return promise;
  }

  /** Nothing that waits is begun any more. */
  async stop(): Promise<void> {
    clearTimeout(this.timer);
    this.waiting = [];
    await this.thread.stop();
  }

  /** Ends also the job that runs when it is wanted no more. A thread without work ends then, too. */
  async dropOutdated(): Promise<void> {
    this.leaveOut();
    if (this.running ? !this.running.isWanted() : this.waiting.length === 0) await this.thread.stop();
  }

  private leaveOut(): void {
    const outdated = this.waiting.filter((one) => !one.isWanted());
    this.waiting = this.waiting.filter((one) => !outdated.includes(one));
    for (const { resolve } of outdated) resolve(undefined);
  }

  private work(): void {
    clearTimeout(this.timer);
    if (this.running) return;
    this.leaveOut();
    if (this.waiting.length === 0) return;
    const now = performance.now();
    const due = this.waiting.filter((one) => one.due <= now);
    if (due.length === 0) {
      const first = Math.min(...this.waiting.map((one) => one.due));
      this.timer = setTimeout(() => this.work(), Math.ceil(first - now));
      this.timer.unref();
      return;
    }
    const next = due.reduce((first, one) => (rankOf(one) > rankOf(first) ? one : first));
    this.waiting.splice(this.waiting.indexOf(next), 1);
    this.running = next;
    const made = this.thread.ask(next.job);
    next.resolve(made);
    void made
      .catch(() => undefined)
      .then(() => {
        this.running = undefined;
        this.work();
      });
  }
}
