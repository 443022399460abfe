import { readFile, stat } from 'node:fs/promises';
import type { SyncRun } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import type { SyncState } from '@lumivane/core/sync';
import { inOrder } from '../save/index.ts';

/** Milliseconds. */
const KEPT = 60_000;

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
  /** As it was last read or saved. It holds a record for every library file, and a run asks for it several times. */
  let known: { version: string; all: Record<string, StoredState> } | undefined;
  /** What the status needs of it, five times a second during a run. */
  let shown: { version: string; lasts: Map<string, SyncRun | undefined> } | undefined;
  let forgetting: NodeJS.Timeout | undefined;

  async function versionNow(): Promise<string> {
    const found = await stat(file).catch(() => null);
    return `${found?.ino} ${found?.size} ${found?.mtimeMs}`;
  }

  function keep(version: string, all: Record<string, StoredState>): void {
    known = { version, all };
    clearTimeout(forgetting);
    forgetting = setTimeout(() => {
      known = undefined;
    }, KEPT).unref();
  }

  async function readAll(): Promise<Record<string, StoredState>> {
    const version = await versionNow();
    if (known?.version === version) return known.all;
    const all = parseJson(await readFile(file, 'utf8').catch(unlessMissing));
    const states = Object.entries(isRecord(all) ? all : {});
    const sound = states.filter(([, state]) => isRecord(state) && isRecord(state.files));
    keep(version, Object.fromEntries(sound) as Record<string, StoredState>);
    return known!.all;
  }

  return {
    read: async (key: string): Promise<StoredState> => (await inOrder([file], readAll))[key] ?? { files: {} },

    /** By key, when something was last left in the library folder. */
    async memories(): Promise<[key: string, time: number | undefined][]> {
      return Object.entries(await inOrder([file], readAll)).map(([key, { memory }]) => [key, memory]);
    },

    async last(key: string): Promise<SyncRun | null> {
      const version = await versionNow();
      if (shown?.version !== version) {
        const all = await readAll().catch(() => null);
        if (!all) return null;
        shown = { version, lasts: new Map(Object.entries(all).map(([key, { last }]) => [key, last])) };
      }
      return shown.lasts.get(key) ?? null;
    },

    /** Replaces the key's record, in the file as it is now; undefined removes it. */
    change: (key: string, next: (stored?: StoredState) => StoredState | undefined): Promise<void> =>
      inOrder([file], async ({ save }) => {
        const { [key]: stored, ...others } = await readAll();
        const state = next(stored);
        const all = { ...others, ...(state && { [key]: state }) };
        await save(file, JSON.stringify(all));
        keep(await versionNow(), all);
      }),
  };
}
