import { parentPort, Worker } from 'node:worker_threads';

const IDLE_MS = 20_000;

interface Asked<Job> {
  id: number;
  job: Job;
}

/** `code` where it was the system that failed and not the job. */
type Answer<Made> = { id: number } & ({ made: Made } | { error: string; code?: string });

/** A thread that does one job after the other. It begins with the first, and keeps nobody from ending. */
export class JobThread<Job, Made> {
  private readonly program: URL;
  private readonly idleMs: number;
  private readonly answers = new Map<number, (answer: Answer<Made>) => void>();
  private worker: Worker | undefined;
  private rest: NodeJS.Timeout | undefined;
  private last = 0;

  /** `idleMs` without work, and it ends. */
  constructor(program: URL, idleMs = IDLE_MS) {
    this.program = program;
    this.idleMs = idleMs;
  }

  ask(job: Job): Promise<Made> {
    clearTimeout(this.rest);
    this.worker ??= this.start();
    const id = ++this.last;
    this.worker.postMessage({ id, job } satisfies Asked<Job>);
    return new Promise((resolve, reject) =>
      this.answers.set(id, (answer) => {
        if ('error' in answer) reject(Object.assign(new Error(answer.error), { code: answer.code }));
        else resolve(answer.made);
      }),
    );
  }

  private start(): Worker {
    const worker = new Worker(this.program);
    worker.unref();
    worker.on('message', (answer: Answer<Made>) => {
      this.answers.get(answer.id)?.(answer);
      this.answers.delete(answer.id);
      if (this.answers.size > 0) return;
      this.rest = setTimeout(() => void this.stop(), this.idleMs);
      this.rest.unref();
    });
    worker.on('error', (error) => this.fail(worker, String(error)));
    worker.on('exit', () => this.fail(worker, 'The thread has ended'));
    return worker;
  }

  private fail(worker: Worker, error: string): void {
    if (this.worker !== worker) return;
    this.worker = undefined;
    for (const [id, done] of this.answers) done({ id, error, code: 'ENDED' });
    this.answers.clear();
  }

  /** Whoever still waits is told that the thread has ended. */
  async stop(): Promise<void> {
    const { worker } = this;
    if (!worker) return;
    this.fail(worker, 'The thread has ended');
    await worker.terminate();
  }
}

/**
 * The other side: what such a thread runs. Side by side, many jobs would take as many times the memory. `handsOver` names
 * the memory of what was made that need not be copied.
 */
export function serveJobs<Job, Made>(
  make: (job: Job) => Promise<Made>,
  handsOver: (made: Made) => ArrayBuffer[] = () => [],
): void {
  let last = Promise.resolve();
  const run = async ({ id, job }: Asked<Job>) => {
    const answer = await make(job).then(
      (made) => ({ made }),
      (error: NodeJS.ErrnoException) => ({ error: error.message, ...(error.code && { code: error.code }) }),
    );
    parentPort!.postMessage({ id, ...answer } satisfies Answer<Made>, 'made' in answer ? handsOver(answer.made) : []);
  };
  parentPort!.on('message', (asked: Asked<Job>) => {
    last = last.then(() => run(asked));
  });
}
