import { changedPaths, type Fingerprints, HEAD_KEY } from '../fingerprints/index.ts';

/** A path as the project's fingerprints name it: relative to the root when it lies below it. */
export function relPath(path: string, root = ''): string {
  const base = root.replaceAll('\\', '/').replace(/\/+$/, '');
  const written = path.replaceAll('\\', '/');
  const joined = base && !/^([a-z]:)?\//i.test(written) ? `${base}/${written}` : written;
  const segments: string[] = [];
  for (const segment of joined.split('/')) {
    if (segment === '..' && segments.length > 0 && segments.at(-1) !== '..') segments.pop();
    else if (segment && segment !== '.') segments.push(segment);
  }
  const resolved = (joined.startsWith('/') ? '/' : '') + segments.join('/');
  return base && resolved.startsWith(`${base}/`) ? resolved.slice(base.length + 1) : resolved;
}

async function unlessAborted(waited: Promise<unknown>, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted();
  const aborted = Promise.withResolvers<void>();
  const onAbort = () => aborted.resolve();
  signal?.addEventListener('abort', onAbort);
  await Promise.race([waited, aborted.promise]);
  signal?.removeEventListener('abort', onAbort);
  signal?.throwIfAborted();
}

export type ShellGuard = ReturnType<typeof createShellGuard>;

/**
 * Tells which files each command changed in a folder that several agents share. Commands run one at a time between two
 * snapshots, and what other agents write meanwhile with their file tools is left out.
 */
export function createShellGuard(
  snapshot: (since?: string) => Promise<Fingerprints | null>,
  key = (path: string) => path,
) {
  const writes = new Map<string, { path: string; agent: string }>();
  /** While a command runs: who has written each path. */
  let writers: Map<string, Set<string>> | undefined;
  let queue: Promise<unknown> = Promise.resolve();

  function record(id: string): void {
    const write = writes.get(id);
    if (write) writers?.set(key(write.path), new Set(writers.get(key(write.path))).add(write.agent));
  }
  const take = (since?: string) => snapshot(since).catch(() => null);

  async function compare<T>(
    agent: string,
    fn: () => Promise<T>,
    report: (paths: string[]) => void,
    signal?: AbortSignal,
  ) {
    const written = new Map<string, Set<string>>();
    writers = written;
    for (const id of writes.keys()) record(id);
    let before: Fingerprints | null = null;
    try {
      const taken = await take();
      signal?.throwIfAborted();
      before = taken;
      return await fn();
    } finally {
      const after = before && (await take(before[HEAD_KEY]));
      writers = undefined;
      const isOwn = (path: string) => [...(written.get(key(path)) ?? [])].every((writer) => writer === agent);
      if (before && after) report(changedPaths(before, after).filter(isOwn));
    }
  }

  return {
    writeStart(id: string, path: string, agent: string): void {
      writes.set(id, { path, agent });
      record(id);
    },
    writeEnd(id: string): void {
      record(id);
      writes.delete(id);
    },
    /** `report` is not called when a snapshot fails. */
    run<T>(agent: string, fn: () => Promise<T>, report: (paths: string[]) => void, signal?: AbortSignal): Promise<T> {
      const earlier = queue;
      const result = unlessAborted(earlier, signal).then(() => compare(agent, fn, report, signal));
      queue = Promise.allSettled([earlier, result]).then(() => {});
      return result;
    },
  };
}
