import { hash } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { SemHit } from '@lumivane/core/semantic';
import { idleThread } from '../thread-calls/index.ts';
import type { LastingOptions } from './lasting-index.ts';
import type { LastingData } from './lasting-worker.ts';
import { setOfPath } from './library-index.ts';

/** Milliseconds. */
const AFTER_EDIT = 30_000;

const LASTING_FOLDER = 'words';

/** The index of the library at `root` that outlasts the application, on a thread of its own. It is a cache: nothing here fails. */
export function lastingThread(root: string, cache: string) {
  const folder = join(cache, LASTING_FOLDER);
  const place = join(folder, `${hash('sha256', root).slice(0, 16)}.db`);
  const touched = new Set<string>();
  let isUrgent = false;
  let timer: NodeJS.Timeout | undefined;
  let following: Promise<boolean | undefined> | undefined;
  let isClosed = false;
  let hasFailed = false;

  const thread = idleThread(
    () => {
      mkdirSync(folder, { recursive: true });
      const workerData: LastingData = { root, place, documents: join(cache, 'pdf') };
      return new Worker(new URL('./lasting-worker.ts', import.meta.url), { workerData });
    },
    {},
    (error) => {
      if (error !== undefined) {
        // It would fail each time, as where the runtime lacks what it needs.
        hasFailed = true;
        console.warn('[semantic]', error);
      }
      return new Error('The thread has ended');
    },
  );

  async function ask<Result>(name: string, ...args: unknown[]): Promise<Result | undefined> {
    if (isClosed || hasFailed) return undefined;
    try {
      return await thread.use().calls.call<Result>(name, ...args);
    } catch (error) {
      if (!isClosed) console.warn('[semantic]', (error as Error).message);
      return undefined;
    }
  }

  const isThere = () => existsSync(place);

  function updateTouched(): Promise<boolean | undefined> {
    const done = ask<boolean>('update', isUrgent ? undefined : [...touched], isUrgent);
    touched.clear();
    isUrgent = false;
    return done;
  }

  return {
    isThere,

    /** What was known when the files were last looked at; none while there is no index. */
    search: async (query: string, options: LastingOptions): Promise<SemHit[]> =>
      (isThere() && (await ask<SemHit[]>('search', query, options))) || [],

    /** Looks at all files, and later at those that have changed. True when everything can be found that the library has. */
    async follow(): Promise<boolean> {
      following ??= ask<boolean>('update');
      const isWhole = (await following) === true;
      return touched.size === 0 ? isWhole : isWhole && (await updateTouched()) === true;
    },

    /** Follows these files shortly. What was taken out of the trash leaves no word behind. */
    touch(paths: readonly string[]): void {
      for (const path of paths) {
        const set = setOfPath(path);
        if (set) touched.add(set);
        isUrgent ||= path.startsWith('.trash/');
      }
      clearTimeout(timer);
      timer = setTimeout(() => {
        if (isThere() && (touched.size > 0 || isUrgent)) void updateTouched();
      }, AFTER_EDIT).unref();
    },

    async close(): Promise<void> {
      isClosed = true;
      clearTimeout(timer);
      await thread.end();
    },
  };
}
