import { Worker } from 'node:worker_threads';

interface Work<Message, Made> {
  /** What the thread begins with. */
  workerData: unknown;
  signal: AbortSignal;
  /** Called with each message, until one of them settles the work. */
  hear(message: Message, made: (result: Made) => void, failed: (error: Error) => void): void;
}

/** Does some work in a thread of its own, which ends with it, or as soon as the signal says so. */
export async function inThread<Message, Made>(program: URL, work: Work<Message, Made>): Promise<Made> {
  const { workerData, signal, hear } = work;
  signal.throwIfAborted();
  const worker = new Worker(program, { workerData });
  const stop = () => void worker.terminate();
  signal.addEventListener('abort', stop);
  try {
    return await new Promise<Made>((resolve, reject) => {
      worker.on('message', (message: Message) => hear(message, resolve, reject));
      worker.on('error', reject);
      worker.on('exit', () => reject(new Error('The thread has ended')));
    });
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  } finally {
    signal.removeEventListener('abort', stop);
    stop();
  }
}
