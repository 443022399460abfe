import { Worker } from 'node:worker_threads';
import type { Watched } from './worker.ts';

/** Times of files run behind the clock by up to so many milliseconds. */
const CLOCK_STEP = 10;

export interface Watch {
  close(): void;
}

/**
 * Tells the relative path of everything that changes below a folder, as it is named on disk. Opening a watch can take
 * minutes on a cloud folder, so a thread of its own does it. `failed` is called at most once, never during the call.
 */
export function watchDirectory(
  root: string,
  changed: (path: string) => void,
  failed: (error: unknown) => void,
  /** Where the system watches folder by folder, only those whose path matches. */
  folders?: RegExp,
): Watch {
  const workerData: Watched = { root, folders, since: Date.now() - CLOCK_STEP };
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData });
  worker.unref();
  let open = true;
  worker.on('message', (paths: string[]) => {
    for (const path of paths) if (open) changed(path);
  });
  worker.on('error', (error) => {
    if (!open) return;
    open = false;
    failed(error);
  });
  return {
    close() {
      if (!open) return;
      open = false;
      worker.terminate().catch(() => {});
    },
  };
}
