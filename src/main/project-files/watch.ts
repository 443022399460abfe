/*
 * Watches the folder a conversation works in and reports changed files in batches, as absolute
 * paths. A turn calls the function that createProjectWatches returns and gets back a release;
 * overlapping turns of one conversation share a watch through the map and its holder count.
 * Changes gather in a set until a timer flushes them to the listener of the latest turn.
 */
import { join, resolve } from 'node:path';
import type { Watch } from '../watching/index.ts';
import { skipped } from './skip.ts';

type Listener = (paths: string[]) => void;
type WatchFolder = (root: string, changed: (path: string) => void, failed: () => void) => Watch;

interface ProjectWatch {
  root: string;
  holders: number;
  tell: Listener;
  callback?: Listener;
  stopTimer?: NodeJS.Timeout;
  close(): void;
}

const FLUSH_MS = 300;
/** What a turn wrote last is still on its way when the turn ends. */
const LINGER_MS = 1500;

/** One watch for each conversation, shared by its overlapping turns. */
export function createProjectWatches(watchFolder: WatchFolder) {
  const watches = new Map<string, ProjectWatch>();

  function start(sid: string, root: string, tell: Listener): ProjectWatch {
    const pending = new Set<string>();
    let flushTimer: NodeJS.Timeout | undefined;

    function flush(): void {
      const paths = [...pending].map((path) => join(root, path));
      pending.clear();
      flushTimer = undefined;
      watch.tell(paths);
      try {
        watch.callback?.(paths);
      } catch {
        // The window has its news whatever becomes of the callback.
      }
    }

    function changed(path: string): void {
      if (skipped(path)) return;
      pending.add(path);
      // The first change starts the timer and later ones do not push it back: changes at 0, 100
      // and 290 ms go out together at about 300 ms.
      flushTimer ??= setTimeout(flush, FLUSH_MS).unref();
    }

    function close(): void {
      clearTimeout(flushTimer);
      clearTimeout(watch.stopTimer);
      folder.close();
      if (watches.get(sid) === watch) watches.delete(sid);
    }

    const folder = watchFolder(root, changed, close);
    const watch: ProjectWatch = { root, holders: 0, tell, close };
    watches.set(sid, watch);
    return watch;
  }

  /** Gives the function by which the turn lets go. */
  return function hold(sid: string, folder: string, tell: Listener, callback?: Listener): () => void {
    const root = resolve(folder);
    const running = watches.get(sid);
    // An idle watch in its linger time cannot serve another folder, so it goes now and the next
    // lookup starts a fresh one.
    if (running?.holders === 0 && running.root !== root) running.close();
    let watch: ProjectWatch;
    try {
      watch = watches.get(sid) ?? start(sid, root, tell);
    } catch {
      return () => {};
    }
    clearTimeout(watch.stopTimer);
    Object.assign(watch, { holders: watch.holders + 1, tell, callback: callback ?? watch.callback });
    return () => {
      // A watch that failed has left the map already, and its release must not start a timer.
      if (watches.get(sid) === watch && --watch.holders === 0)
        watch.stopTimer = setTimeout(watch.close, LINGER_MS).unref();
    };
  };
}
