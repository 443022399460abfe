import { readFile, rm, stat } from 'node:fs/promises';
import type { SyncRun } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { type DividedState, isDivided, type SyncState } from '@lumivane/core/sync';
import { inOrder } from '../save/index.ts';
import { partsFolder, unlessMissing } from './kept-states.ts';

/**
 * Of one library and remote. Earlier versions have all of it here. They take an empty one for none, and then go by what
 * the last run has left in the library folder.
 */
type StoredState = SyncState & { divided?: DividedState; last?: SyncRun };

/**
 * The states of all libraries and remotes, by key. A file that is missing or damaged holds none; one that can't be read
 * just now fails, as all states would be lost with the next change.
 */
export function stateFile(file: string) {
  /** What the status needs of it, five times a second during a run. */
  let shown: { version: string; lasts: Map<string, SyncRun | undefined> } | undefined;
  /** Last runs that the disk has not taken: a full one must not leave an earlier success in their place. */
  const untaken = new Map<string, SyncRun>();

  async function versionNow(): Promise<string> {
    const found = await stat(file).catch(() => null);
    return `${found?.ino} ${found?.size} ${found?.mtimeMs}`;
  }

  async function readAll(): Promise<Record<string, StoredState>> {
    const all = parseJson((await readFile(file, 'utf8').catch(unlessMissing)) ?? '');
    const states = Object.entries(isRecord(all) ? all : {});
    const sound = states.filter(([, state]) => isRecord(state) && isRecord(state.files));
    return Object.fromEntries(sound) as Record<string, StoredState>;
  }

  /** Replaces the key's record, in the file as it is now; undefined removes it. */
  const change = (key: string, next: (stored?: StoredState) => StoredState | undefined): Promise<void> =>
    inOrder([file], async ({ save }) => {
      const { [key]: stored, ...others } = await readAll();
      const state = next(stored);
      await save(file, JSON.stringify({ ...others, ...(state && { [key]: state }) }));
      untaken.delete(key);
    });

  return {
    file,

    async read(key: string): Promise<DividedState | SyncState | undefined> {
      const stored = (await inOrder([file], readAll))[key];
      const { last: _, divided, ...state } = stored ?? {};
      return isDivided(divided) ? divided : stored && (state as SyncState);
    },

    replace: (key: string, divided: DividedState, last?: SyncRun): Promise<void> =>
      change(key, () => ({ files: {}, divided, last })),

    /** What an earlier version has left, with its last run. */
    async undivided(): Promise<[key: string, last?: SyncRun][]> {
      const found = Object.entries(await inOrder([file], readAll)).filter(([, { divided }]) => !isDivided(divided));
      return found.map(([key, { last }]) => [key, last]);
    },

    /** By key, when something was last left in the library folder. */
    async memories(): Promise<[key: string, time: number | undefined][]> {
      const all = Object.entries(await inOrder([file], readAll));
      return all.map(([key, { divided, memory }]) => [key, (divided ?? { memory }).memory]);
    },

    async last(key: string): Promise<SyncRun | null> {
      if (untaken.has(key)) return untaken.get(key)!;
      const version = await versionNow();
      if (shown?.version !== version) {
        const all = await readAll().catch(() => null);
        if (!all) return null;
        shown = { version, lasts: new Map(Object.entries(all).map(([key, { last }]) => [key, last])) };
      }
      return shown.lasts.get(key) ?? null;
    },

    noteRun(key: string, last: SyncRun): Promise<void> {
      untaken.set(key, last);
      return change(key, (stored) => ({ files: {}, ...stored, last }));
    },

    async forget(key: string): Promise<void> {
      await change(key, () => undefined);
      await rm(partsFolder(file, key), { recursive: true, force: true }).catch(console.error);
    },
  };
}

export type StateFile = ReturnType<typeof stateFile>;
