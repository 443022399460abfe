import { statfsSync } from 'node:fs';

/** Bytes without which the browser can't keep its own data. */
const LEAST = 1024 * 1024;

/** Whether the disk that holds this folder is full. */
export function isFull(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < LEAST;
  } catch {
    return false;
  }
}
