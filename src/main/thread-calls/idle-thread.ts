import type { Worker } from 'node:worker_threads';
import { type Answers, type Calls, callsOver } from './calls.ts';

/** Milliseconds for which a thread waits for its next use. */
const IDLE = 60_000;

interface Running {
  worker: Worker;
  calls: Calls;
  hasEnded: boolean;
  /** Ends the thread, unless an answer is still to come. */
  idle: NodeJS.Timeout;
}

/**
 * A thread that begins when it is first used and ends a while after the last use. `errorOf` gives what its open calls
 * fail with, should it end before; `error` is its own, if it had one.
 */
export function idleThread(start: () => Worker, answers: Answers, errorOf: (error?: unknown) => Error) {
  let thread: Running | undefined;

  function begin(): Running {
    const worker = start();
    const calls = callsOver(worker, answers);
    const forget = () => {
      if (thread === running) thread = undefined;
    };
    const idle = setTimeout(() => {
      if (calls.isWaiting()) return void idle.refresh();
      forget();
      void worker.terminate();
    }, IDLE).unref();
    const running: Running = { worker, calls, idle, hasEnded: false };
    let failure: unknown;
    worker.on('error', (error) => {
      failure = error;
    });
    worker.on('exit', () => {
      running.hasEnded = true;
      forget();
      calls.end(errorOf(failure));
    });
    worker.unref();
    return running;
  }

  return {
    use(): Running {
      thread ??= begin();
      thread.idle.refresh();
      return thread;
    },
    end: async (): Promise<void> => void (await thread?.worker.terminate()),
  };
}
