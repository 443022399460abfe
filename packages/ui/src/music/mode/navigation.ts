/*
 * Maps song paths to entries that can be opened, and remembers which songs are gone. The maps and
 * listeners belong to the module, so what a read list or one navigation learns reaches all
 * navigations. A path counts as existing until a list or a failed opening says otherwise.
 */
import type { MusicProjectEntry } from '@lumivane/core/channels';

/** What opens songs; the session, outside of tests. */
export interface ProjectOpener {
  current(): MusicProjectEntry | null;
  open(entry: MusicProjectEntry): Promise<unknown>;
  /** Whether the last opening failed. */
  failed(): boolean;
  subscribe(listener: () => void): () => void;
}

const known = new Map<string, MusicProjectEntry>();
const missing = new Set<string>();
const listeners = new Set<() => void>();

const tell = () => {
  // Goes over a copy, since a listener may subscribe or unsubscribe while it is told.
  for (const listener of [...listeners]) listener();
};

/** Learns titles and what is gone from a read list. */
export function noteProjects(entries: readonly MusicProjectEntry[]): void {
  for (const entry of entries) {
    known.set(entry.path, entry);
    if (entry.missing) missing.add(entry.path);
    else missing.delete(entry.path);
  }
  queueMicrotask(tell);
}

/**
 * An unknown path still gets an entry, titled by its file name: "/songs/a.tessik.json" becomes
 * "a".
 */
const entryOf = (path: string): MusicProjectEntry =>
  known.get(path) ?? {
    path,
    title: path.replace(/^.*[/\\]/, '').replace(/\.tessik\.json$/i, ''),
    opened: Date.now(),
    external: true,
    missing: false,
  };

/** How conversations reach their songs by path. */
export function projectNavigation(opener: ProjectOpener) {
  return {
    current(): string | null {
      const entry = opener.current();
      if (!entry) return null;
      known.set(entry.path, entry);
      if (missing.delete(entry.path)) queueMicrotask(tell);
      return entry.path;
    },
    exists: (path: string): boolean => !missing.has(path),
    titleOf: (path: string): string => entryOf(path).title,
    async go(path: string): Promise<void> {
      await opener.open(entryOf(path));
      // Only a failed opening that didn't leave this song current marks it as missing.
      if (opener.current()?.path === path || !opener.failed()) return;
      missing.add(path);
      tell();
    },
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      const end = opener.subscribe(listener);
      return () => {
        listeners.delete(listener);
        end();
      };
    },
  };
}
