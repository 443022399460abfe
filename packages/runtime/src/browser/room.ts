import { statfsSync } from 'node:fs';

/** Bytes without which the browser can't keep its own data. */
const LEAST = 1024 * 1024;

/** Whether the disk that holds this folder is full. Some network drives tell no sizes at all. */
export function isFull(folder: string): boolean {
  try {
    const { bavail, blocks, bsize } = statfsSync(folder);
    return blocks > 0 && bavail * bsize < LEAST;
  } catch {
    return false;
  }
}
