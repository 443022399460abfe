import { hash as digest } from 'node:crypto';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { SyncRun } from '@lumivane/core/channels';
import { inParallel, type KeptState, keptState, type PartFiles } from '@lumivane/core/sync';
import { flushFolder, inOrder, makeFolder } from '../save/index.ts';
import type { RunStates } from './runs.ts';

/** Where the parts of one library's state lie, beside the file that names them. */
export const partsFolder = (file: string, key: string): string =>
  join(file.replace(/\.json$/, ''), digest('sha256', key).slice(0, 16));

export function unlessMissing(error: NodeJS.ErrnoException): null {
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
 * What runs under this key have reached. `lastRun` is told with each state that is saved; once it is null, the state is
 * forgotten in place of being saved.
 */
export const keptUnder = (states: RunStates, key: string, lastRun: () => SyncRun | undefined | null): KeptState =>
  keptState(partFiles(partsFolder(states.file, key)), {
    read: () => states.read(key),
    replace(divided) {
      const last = lastRun();
      return last === null ? states.forget(key) : states.replace(key, divided, last);
    },
  });

/** Divides all states that an earlier version has left. */
export async function takeOver(states: RunStates): Promise<void> {
  for (const [key, last] of await states.undivided()) await keptUnder(states, key, () => last).read([]);
}
