import type { Local } from './local.ts';
import { needsBase } from './merge.ts';
import type { Entry } from './plan.ts';
import type { FileRecord, SyncState } from './state.ts';

/** An import may bring thousands of files. Who goes on writing does so in what was written last. */
const MOST = 100;
/** What was written while the last run went on is older than its end. */
const LONG_RUN = 60_000;

/**
 * A run that is cut off may have sent a file and not recorded it. What was edited therefore gets a mark first, by which the
 * next run doesn't take it for somebody else's version. The marks lie among the agreed versions. One holds until the file's
 * next record, or, where it has none yet, until the library folder's next `memory`.
 */
export function sentVersions({ hash, digest, bases }: Local, { time = 0, memory }: SyncState) {
  /** What may have been sent of files without a record. */
  const unrecorded = new Map<string, string>();

  function markOf(path: string, version: string, since: FileRecord | number) {
    const bytes = new TextEncoder().encode(`sent ${JSON.stringify([path, version, since])}`);
    return [digest(bytes), bytes] as const;
  }

  return {
    async note(entries: readonly Entry[]): Promise<void> {
      const edited = entries
        .filter(({ key, local }) => local?.changed && local.stat.mtime > time - LONG_RUN && needsBase(key))
        .sort((one, other) => other.local!.stat.mtime - one.local!.stat.mtime)
        .slice(0, MOST);
      if (edited.length === 0) return;
      await Promise.all(
        edited.map(async ({ key, local, record }) => {
          const version = await hash(local!.path);
          const since = record ?? memory;
          if (version && since) bases.add(...markOf(key, version, since));
          if (version && !record) unrecorded.set(key, version);
        }),
      );
      await bases.flush();
    },

    /** For a run that fails and leaves another memory, by which these marks would end. */
    noteAgain(records: ReadonlyMap<string, FileRecord>, next: number): void {
      for (const [key, version] of unrecorded) if (!records.has(key)) bases.add(...markOf(key, version, next));
    },

    /** Not where a power cut or a backup has brought an older text back, from which the sent one was made. */
    async has({ key, record, local, remote }: Entry, version: string): Promise<boolean> {
      const since = record ?? memory;
      if (!since || local!.stat.mtime < remote!.stat.mtime) return false;
      return (await bases.get(markOf(key, version, since)[0])) !== null;
    },
  };
}
