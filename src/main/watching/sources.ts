import { isAnnotationPath, parentOf } from '@lumivane/core/library';
import type { Watch } from './directory.ts';

type Start = (root: string, changed: (path: string) => void, failed: () => void) => Watch;

const OWN_MS = 3000;
const batchAfter = 400;

/** Folders that can lead to a set's sources. */
export const sourceFolders = /^[^/.][^/]*(?:\/sources(?:\/[^/.][^/]*)*)?$/;

function isSource(path: string): boolean {
  const segments = (isAnnotationPath(path) ? parentOf(path) : path).split('/');
  return segments[1] === 'sources' && !segments.some((segment) => segment.startsWith('.'));
}

interface Mark {
  at: number;
  /** Whether what lies in the folder is the application's doing too. */
  withContents: boolean;
}

/**
 * Notices changes of set sources that other programs make. Cards and maps are left out: only the application and sync
 * write them, and a window may hold unsaved edits.
 */
export function createSourceWatch(start: Start, toLibraryPath: (path: string) => string) {
  const own = new Map<string, Mark>();
  let watched: { root: string; watch: Watch } | null = null;
  let pending = new Set<string>();
  let timer: NodeJS.Timeout | undefined;

  /** Also what lies in a folder that was just moved, and a folder that was just made for something written. */
  function isOwn(path: string): boolean {
    const since = Date.now() - OWN_MS;
    for (const [marked, { at, withContents }] of own) {
      if (at <= since) continue;
      if (marked === path || marked.startsWith(`${path}/`)) return true;
      if (withContents && path.startsWith(`${marked}/`)) return true;
    }
    return false;
  }

  function stop(): void {
    watched?.watch.close();
    watched = null;
    clearTimeout(timer);
    timer = undefined;
    pending = new Set();
  }

  return {
    /**
     * Keeps what the application itself is writing out of the reports. Into a folder that is only made, others may copy
     * their files at once: those are not its `withContents`.
     */
    markOwn(paths: string[], withContents = true): void {
      const now = Date.now();
      for (const path of paths) own.set(path, { at: now, withContents });
      if (own.size > 2000) for (const [path, { at }] of own) if (now - at > OWN_MS) own.delete(path);
    },

    /** Follows one library; another root takes its place. */
    watchSources(root: string, changed: (paths: string[]) => void): void {
      if (watched?.root === root) return;
      stop();
      const flush = () => {
        const paths = [...pending].filter((path) => !isOwn(path));
        pending = new Set();
        timer = undefined;
        if (paths.length > 0) changed(paths);
      };
      const note = (name: string) => {
        const path = toLibraryPath(name);
        if (!isSource(path) || isOwn(path)) return;
        pending.add(path);
        timer ??= setTimeout(flush, batchAfter);
      };
      watched = { root, watch: start(root, note, stop) };
    },
  };
}
