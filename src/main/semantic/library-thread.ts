import { Worker } from 'node:worker_threads';
import { saveFile } from '../save/index.ts';
import type { ApplicationServices, LibraryServices, LibraryStart } from './library-worker.ts';
import { connectThreads } from './threads.ts';

/** More would only be held: it takes 80 MB less than by default, and finds no later. */
const YOUNG_MB = 24;

export interface ThreadPorts extends Omit<ApplicationServices, 'save'> {
  /** It has crashed, and does nothing any more. */
  lost(): void;
}

/** The thread that has a library open; whoever finds it lost starts another. */
export function startLibrary(start: LibraryStart, { lost, ...services }: ThreadPorts) {
  const worker = new Worker(new URL('./library-worker.ts', import.meta.url), {
    workerData: start,
    resourceLimits: { maxYoungGenerationSizeMb: YOUNG_MB },
  });
  const { ask, tell, lose } = connectThreads<LibraryServices>(worker, {
    ...services,
    save: (place: string, content: string | ArrayBuffer) =>
      saveFile(place, typeof content === 'string' ? content : new Uint8Array(content)),
  });
  // Only now: hearing it would hold the process again.
  worker.unref();
  let isOpen = true;

  function ended(reason: Error): void {
    lose(reason);
    if (isOpen) lost();
    isOpen = false;
  }
  worker.on('error', (error) => {
    console.error('[semantic]', error);
    ended(error);
  });
  worker.on('exit', () => ended(new Error('The search thread has ended')));

  return {
    root: start.root,
    ask,
    tell,
    close(): void {
      isOpen = false;
      void ask('close')
        .catch(() => {})
        .finally(() => worker.terminate());
    },
  };
}

export type OpenLibrary = ReturnType<typeof startLibrary>;
