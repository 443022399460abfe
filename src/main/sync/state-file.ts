import { readFile, stat } from 'node:fs/promises';
import type { SyncRun } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import type { SyncState } from '@lumivane/core/sync';
import { inOrder } from '../save/index.ts';

export type StoredState = SyncState & { last?: SyncRun };

function unlessMissing(error: NodeJS.ErrnoException): string {
  if (error.code === 'ENOENT') return '';
  throw error;
}

/**
 * The states of all libraries and remotes, by key. A file that is missing or damaged holds none; one that can't be read
 * just now fails, as all states would be lost with the next change.
 */
export function stateFile(file: string) {
  /** The status is asked for five times a second during a run, and the file holds a record for every library file. */
  let known: { version: string; lasts: Map<string, SyncRun | undefined> } | undefined;

  async function readAll(): Promise<Record<string, StoredState>> {
    const all = parseJson(await readFile(file, 'utf8').catch(unlessMissing));
    if (!isRecord(all)) return {};
    const sound = Object.entries(all).filter(([, state]) => isRecord(state) && isRecord(state.files));
    return Object.fromEntries(sound) as Record<string, StoredState>;
  }

  return {
    read: async (key: string): Promise<StoredState> => (await inOrder([file], readAll))[key] ?? { files: {} },

    /** By key, when something was last left in the library folder. */
    async memories(): Promise<[key: string, time: number | undefined][]> {
      return Object.entries(await inOrder([file], readAll)).map(([key, { memory }]) => [key, memory]);
    },

    async last(key: string): Promise<SyncRun | null> {
      const found = await stat(file).catch(() => null);
      const version = `${found?.ino} ${found?.size} ${found?.mtimeMs}`;
      if (known?.version === version) return known.lasts.get(key) ?? null;
      const all = await readAll().catch(() => null);
      if (!all) return null;
      const lasts = new Map(Object.entries(all).map(([key, { last }]) => [key, last]));
      known = { version, lasts };
      return lasts.get(key) ?? null;
    },

    /** Replaces the key's record, in the file as it is now; undefined removes it. */
    change: (key: string, next: (stored?: StoredState) => StoredState | undefined): Promise<void> =>
      inOrder([file], async ({ save }) => {
        const all = await readAll();
        await save(file, JSON.stringify({ ...all, [key]: next(all[key]) }));
        known = undefined;
      }),
  };
}
