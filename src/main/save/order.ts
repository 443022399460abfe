import { resolve, sep } from 'node:path';

interface Job {
  paths: string[];
  done: Promise<unknown>;
}

interface Gathering<Item> {
  calls: (PromiseWithResolvers<void> & { item: Item })[];
  job?: Job;
}

const waiting = new Set<Job>();

/** Names that differ only in case or accents' form are one file on some disks. Ends as a folder does. */
const keyOf = (path: string) => resolve(path).normalize('NFC').toLowerCase() + sep;

const touches = (one: string, other: string) => one.startsWith(other) || other.startsWith(one);

const lastJobAt = (path: string): Job | undefined => {
  const key = keyOf(path);
  return [...waiting].findLast(({ paths }) => paths.some((own) => touches(own, key)));
};

/** Resolves when no job waits or runs any more. */
export async function allDone(): Promise<void> {
  while (waiting.size > 0) await Promise.all([...waiting].map(({ done }) => done));
}

/**
 * Runs jobs that touch the same file, or a folder and something inside it, one after another in order of arrival.
 * Others run side by side.
 */
export function inOrder<T>(paths: string[], job: () => Promise<T>): Promise<T> {
  return enter(paths, job).result;
}

function enter<T>(paths: string[], job: () => Promise<T>): { result: Promise<T>; entry: Job } {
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
  return { result, entry };
}

/**
 * Writes what is given for a file at once, and what has to wait for earlier jobs together. What can't be written together is
 * written one by one, so that each fails only for itself. `when` calls back once the writing may begin.
 */
export function gathered<Item>(
  write: (path: string, items: Item[]) => Promise<void>,
  when: (begin: () => void) => void = (begin) => begin(),
): (path: string, item: Item) => Promise<void> {
  const gatherings = new Map<string, Gathering<Item>>();

  async function writeAll(path: string, calls: Gathering<Item>['calls']): Promise<void> {
    try {
      await write(
        path,
        calls.map(({ item }) => item),
      );
      for (const { resolve } of calls) resolve();
    } catch (error) {
      if (calls.length === 1) calls[0]!.reject(error);
      else for (const call of calls) await writeAll(path, [call]);
    }
  }

  return (path, item) => {
    const call = { ...Promise.withResolvers<void>(), item };
    const known = gatherings.get(path);
    if (known && known.job === lastJobAt(path)) known.calls.push(call);
    else {
      const gathering: Gathering<Item> = { calls: [call] };
      gatherings.set(path, gathering);
      gathering.job = enter([path], async () => {
        await new Promise<void>(when);
        if (gatherings.get(path) === gathering) gatherings.delete(path);
        await writeAll(path, gathering.calls);
      }).entry;
    }
    return call.promise;
  };
}
