import { hash as digest } from 'node:crypto';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { SyncRun } from '@lumivane/core/channels';
import { isRecord, parseJson } from '@lumivane/core/formats';
import {
  type DividedState,
  inParallel,
  isDivided,
  type KeptState,
  keptState,
  type PartFiles,
  type SyncState,
} from '@lumivane/core/sync';
import { flushFolder, inOrder, makeFolder } from '../save/index.ts';

/**
 * Of one library and remote. Earlier versions have all of it here. They take an empty one for none, and then go by what
 * the last run has left in the library folder.
 */
type StoredState = SyncState & { divided?: DividedState; last?: SyncRun };

function unlessMissing(error: NodeJS.ErrnoException): null {
  if (error.code === 'ENOENT') return null;
  throw error;
}

const WRITES_AT_ONCE = 16;

/** The files of a folder that only this process uses. */
function partFiles(folder: string): PartFiles {
  const placeOf = (name: string) => join(folder, `${name}.json`);
  return {
    hash: (text) => digest('sha256', text).slice(0, 32),
    read: (name) => readFile(placeOf(name), 'utf8').catch(unlessMissing),
    async write(texts) {
      if (texts.size === 0) return;
      await makeFolder(folder);
      await inOrder([folder], ({ save }) =>
        inParallel([...texts], WRITES_AT_ONCE, ([name, text]) =>
          save(placeOf(name), text, { mode: null, flushesFolder: false }),
        ),
      );
      await flushFolder(folder);
    },
    async keepOnly(names) {
      const kept = new Set(Array.from(names, (name) => `${name}.json`));
      for (const name of await readdir(folder).catch(() => []))
        if (!kept.has(name)) await rm(join(folder, name), { force: true }).catch(() => {});
    },
  };
}

/**
 * The states of all libraries and remotes, by key. A file that is missing or damaged holds none; one that can't be read
 * just now fails, as all states would be lost with the next change.
 */
export function stateFile(file: string) {
  /** What the status needs of it, five times a second during a run. */
  let shown: { version: string; lasts: Map<string, SyncRun | undefined> } | undefined;

  const folderOf = (key: string) => join(file.replace(/\.json$/, ''), digest('sha256', key).slice(0, 16));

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
    });

  /** `lastRun` is told with each state that is saved. Nothing is saved any more once it is null. */
  function of(key: string, lastRun: () => SyncRun | undefined | null): KeptState {
    return keptState(partFiles(folderOf(key)), {
      async read() {
        const { last: _, divided, ...state } = (await inOrder([file], readAll))[key] ?? { files: {} };
        return isDivided(divided) ? divided : state;
      },
      replace: (divided) =>
        change(key, () => {
          const last = lastRun();
          return last === null ? undefined : { files: {}, divided, last };
        }),
    });
  }

  return {
    of,

    /** Divides all states that an earlier version has left. */
    async takeOver(): Promise<void> {
      for (const [key, { divided, last }] of Object.entries(await inOrder([file], readAll)))
        if (!isDivided(divided)) await of(key, () => last).read([]);
    },

    /** By key, when something was last left in the library folder. */
    async memories(): Promise<[key: string, time: number | undefined][]> {
      const all = Object.entries(await inOrder([file], readAll));
      return all.map(([key, { divided, memory }]) => [key, (divided ?? { memory }).memory]);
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

    noteRun: (key: string, last: SyncRun): Promise<void> => change(key, (stored) => ({ files: {}, ...stored, last })),

    async forget(key: string): Promise<void> {
      await change(key, () => undefined);
      await rm(folderOf(key), { recursive: true, force: true }).catch(console.error);
    },
  };
}

export type StateFile = ReturnType<typeof stateFile>;
