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
  /** When the application's change was made, by the disk's clock; null where nothing is left. */
  left: Promise<number | null>;
}

interface Ports {
  start: Start;
  toLibraryPath(path: string): string;
  /** When the file or folder was changed last, by the disk's clock; null where there is none. */
  changedAt(root: string, path: string): Promise<number | null>;
}

function foldersAbove(path: string): string[] {
  const folder = parentOf(path);
  return folder === '' ? [] : [folder, ...foldersAbove(folder)];
}

/**
 * Notices changes of set sources that other programs make. Cards and maps are left out: only the application and sync
 * write them, and a window may hold unsaved edits.
 */
export function createSourceWatch({ start, toLibraryPath, changedAt }: Ports) {
  /** What the application has written, moved or removed, folders with all that they held. */
  const own = new Map<string, Mark>();
  /** Folders that it may have made for that. */
  const made = new Map<string, number>();
  let watched: { root: string; watch: Watch } | null = null;
  let pending = new Set<string>();
  let timer: NodeJS.Timeout | undefined;

  /** Whether the path is as the application has left it. Another program may have come right after. */
  async function isOwn(root: string, path: string): Promise<boolean> {
    const since = Date.now() - OWN_MS;
    const marks = [path, ...foldersAbove(path)].flatMap((each) => own.get(each) ?? []).filter(({ at }) => at > since);
    const isMade = (made.get(path) ?? 0) > since;
    if (!isMade && marks.length === 0) return false;
    const now = await changedAt(root, path);
    if (isMade && now !== null) return true;
    const left = await Promise.all(marks.map((mark) => mark.left));
    return left.some((then) => (now === null || then === null ? now === then : now <= then));
  }

  function stop(): void {
    watched?.watch.close();
    watched = null;
    clearTimeout(timer);
    timer = undefined;
    pending = new Set();
  }

  return {
    /** Keeps what the application itself has just changed out of the reports; `isMade` for folders that it only makes. */
    markOwn(paths: string[], isMade = false): void {
      if (!watched) return;
      const { root } = watched;
      const now = Date.now();
      for (const path of paths) {
        if (path.includes('/') && !isSource(path)) continue;
        if (!isMade) own.set(path, { at: now, left: changedAt(root, path) });
        for (const folder of [...(isMade ? [path] : []), ...foldersAbove(path)]) made.set(folder, now);
      }
      if (own.size > 2000) for (const [path, { at }] of own) if (now - at > OWN_MS) own.delete(path);
      if (made.size > 2000) for (const [path, at] of made) if (now - at > OWN_MS) made.delete(path);
    },

    /** Follows one library; another root takes its place. */
    watchSources(root: string, changed: (paths: string[]) => void): void {
      if (watched?.root === root) return;
      stop();
      const flush = async () => {
        const paths = [...pending];
        pending = new Set();
        timer = undefined;
        const areOwn = await Promise.all(paths.map((path) => isOwn(root, path)));
        const others = paths.filter((_, at) => !areOwn[at]);
        if (others.length > 0 && watched?.root === root) changed(others);
      };
      const note = (name: string) => {
        const path = toLibraryPath(name);
        if (!isSource(path)) return;
        pending.add(path);
        timer ??= setTimeout(flush, batchAfter);
      };
      watched = { root, watch: start(root, note, stop) };
    },
  };
}
