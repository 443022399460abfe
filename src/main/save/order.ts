import { resolve, sep } from 'node:path';

interface Job {
  paths: string[];
  done: Promise<unknown>;
}

interface Gathering<Item> {
  calls: (PromiseWithResolvers<void> & { item: Item })[];
  job?: Job;
  begin(): void;
}

const waiting = new Set<Job>();

const MOST_KEYS = 1000;
const keys = new Map<string, string>();

/** Names that differ only in case or accents' form are one file on some disks. Ends as a folder does. */
function keyOf(path: string): string {
  let key = keys.get(path);
  if (key === undefined) {
    key = resolve(path).normalize('NFC').toLowerCase() + sep;
    if (keys.size === MOST_KEYS) keys.clear();
    keys.set(path, key);
  }
  return key;
}

const touches = (one: string, other: string) =>
  one.length < other.length ? other.startsWith(one) : one.startsWith(other);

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

function enter<T>(given: string[], job: () => Promise<T>): { result: Promise<T>; entry: Job } {
  const own = given.map(keyOf);
  const earlier: Promise<unknown>[] = [];
  for (const { paths, done } of waiting)
    if (paths.some((path) => own.some((key) => touches(path, key)))) earlier.push(done);
  const result = earlier.length > 0 ? Promise.all(earlier).then(job) : job();
  const entry: Job = { paths: own, done: result.then(forget, forget) };
  function forget() {
    waiting.delete(entry);
  }
  waiting.add(entry);
  return { result, entry };
}

/**
 * Writes what is given for a file at once, and what has to wait for earlier jobs together. What can't be written together is
 * written one by one, so that each fails only for itself. An item that `canWait` gives way to all that happens in the same
 * moment, and goes along with the next one that can't.
 */
export function gathered<Item>(
  write: (path: string, items: Item[]) => Promise<void>,
): (path: string, item: Item, canWait?: boolean) => Promise<void> {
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

  function gather(path: string): Gathering<Item> {
    const { promise: begun, resolve: begin } = Promise.withResolvers<void>();
    const gathering: Gathering<Item> = { calls: [], begin };
    gatherings.set(path, gathering);
    gathering.job = enter([path], async () => {
      await begun;
      if (gatherings.get(path) === gathering) gatherings.delete(path);
      await writeAll(path, gathering.calls);
    }).entry;
    return gathering;
  }

  return (path, item, canWait = false) => {
    const call = { ...Promise.withResolvers<void>(), item };
    const known = gatherings.get(path);
    const gathering = known && known.job === lastJobAt(path) ? known : gather(path);
    gathering.calls.push(call);
    if (canWait) setImmediate(gathering.begin);
    else gathering.begin();
    return call.promise;
  };
}
