import { Worker } from 'node:worker_threads';
import type { CapturedFile, CaptureOptions, FromCapture, Levels, ToCapture } from './messages.ts';

interface Listener {
  levels?(inputs: Levels[]): void;
  problem?(trackId: string, problem: string): void;
  /** When each track's file begins; known better after a second. */
  started?(startMs: Record<string, number>): void;
}

/** Records from one or more devices into files, in a thread of its own, so that a busy engine loses nothing. */
export class Capture {
  private readonly worker: Worker;
  private readonly finished: Promise<CapturedFile[]>;

  private constructor(worker: Worker, finished: Promise<CapturedFile[]>) {
    this.worker = worker;
    this.finished = finished;
  }

  /** Resolves when every device gives sound. */
  static start(options: CaptureOptions, listener: Listener = {}): Promise<Capture> {
    const worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData: options });
    return new Promise((resolve, reject) => {
      const finished = new Promise<CapturedFile[]>((done, fail) => {
        worker.on('message', (message: FromCapture) => {
          if (message.is === 'levels') listener.levels?.(message.inputs);
          else if (message.is === 'problem') listener.problem?.(message.trackId, message.problem);
          else if (message.is === 'finished') done(message.files);
          else if (message.is === 'failed') {
            reject(new Error(message.message));
            worker.postMessage({ do: 'finish', atMs: 0 } satisfies ToCapture);
          } else {
            listener.started?.(message.startMs);
            resolve(capture);
          }
        });
        worker.on('error', fail);
        worker.on('exit', () => fail(new Error('The recorder has ended')));
      });
      finished.catch(reject);
      const capture = new Capture(worker, finished);
    });
  }

  /** Ends when everything up to a moment is in the files. */
  finish(atMs: number): Promise<CapturedFile[]> {
    this.worker.postMessage({ do: 'finish', atMs } satisfies ToCapture);
    return this.finished;
  }
}
