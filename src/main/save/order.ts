import { resolve, sep } from 'node:path';

interface Job {
  paths: string[];
  done: Promise<unknown>;
}

const waiting = new Set<Job>();

/** Names that differ only in case or accents' form are one file on some disks. Ends as a folder does. */
const keyOf = (path: string) => resolve(path).normalize('NFC').toLowerCase() + sep;

const touches = (one: string, other: string) => one.startsWith(other) || other.startsWith(one);

/** Resolves when no job waits or runs any more. */
export async function allDone(): Promise<void> {
  while (waiting.size > 0) await Promise.all([...waiting].map(({ done }) => done));
}

/**
 * Runs jobs that touch the same file, or a folder and something inside it, one after another in order of arrival.
 * Others run side by side.
 */
export function inOrder<T>(paths: string[], job: () => Promise<T>): Promise<T> {
  const keys = paths.map(keyOf);
  const earlier = [...waiting]
    .filter((other) => other.paths.some((path) => keys.some((key) => touches(path, key))))
    .map((other) => other.done);
  const result = earlier.length > 0 ? Promise.all(earlier).then(job) : job();
  const entry: Job = { paths: keys, done: result.then(forget, forget) };
  function forget() {
    waiting.delete(entry);
  }
  waiting.add(entry);
  return result;
}
