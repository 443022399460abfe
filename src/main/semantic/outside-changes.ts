import { stat } from 'node:fs/promises';
import { SET_FILE } from '@lumivane/core/formats';
import type { LibraryFiles } from './library-files.ts';

/** Milliseconds. Some disks note the time no more exactly. */
const CLOCK_STEP = 2000;
const AT_ONCE = 16;

/**
 * Nothing watches the cards, yet a window that opens reads them as another program has left them. Gives the function
 * that names what has changed since it was last asked, given the sets that are loaded.
 */
export function createOutsideChanges({ list, place }: LibraryFiles) {
  let askedAt = Date.now();

  return async (sets: string[]): Promise<string[]> => {
    const since = askedAt - CLOCK_STEP;
    askedAt = Date.now();
    const isNewer = async (path: string) => ((await stat(place(path)).catch(() => null))?.ctimeMs ?? since) > since;
    const folders = (await list('')).flatMap(({ name, dir }) => (dir ? name : []));
    const changed = sets.filter((set) => !folders.includes(set));
    for (const set of folders) {
      if (!sets.includes(set)) {
        if (await stat(place(`${set}/${SET_FILE}`)).catch(() => null)) changed.push(set);
        continue;
      }
      // A card that came or went changes only its folder.
      if (await isNewer(`${set}/cards`)) changed.push(`${set}/${SET_FILE}`);
      const cards = (await list(`${set}/cards`)).map(({ name }) => `${set}/cards/${name}`);
      for (let from = 0; from < cards.length; from += AT_ONCE) {
        const batch = cards.slice(from, from + AT_ONCE);
        const newer = await Promise.all(batch.map(isNewer));
        changed.push(...batch.filter((_, at) => newer[at]));
      }
    }
    return changed;
  };
}
