/*
 * Runs in the watch's own thread and sends changed paths in batches, each path once per batch.
 * Linux gets the folder-by-folder watch, other platforms the recursive one.
 */
import { watch } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { watchFolders } from './folders.ts';

export interface Watched {
  root: string;
  folders?: RegExp;
  /** When the watch was asked for. */
  since: number;
}

const { root, folders, since }: Watched = workerData;
const pending = new Set<string>();

function report(path: string): void {
  // Only the first path starts the timer, so steady changes cannot postpone the message.
  if (pending.size === 0) {
    setTimeout(() => {
      parentPort?.postMessage([...pending]);
      pending.clear();
    }, 40);
  }
  pending.add(path);
}

if (process.platform === 'linux') watchFolders(root, report, folders, since);
else {
  // Thrown again, the error ends this thread and reaches the error listener of its creator.
  watch(root, { recursive: true }, (_, name) => name && report(name)).on('error', (error) => {
    throw error;
  });
}
