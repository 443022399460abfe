import { type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { SET_FILE } from '@lumivane/core/formats';
import type { LibraryFiles } from './library-files.ts';

/** Milliseconds. Some disks note the time no more exactly. */
const CLOCK_STEP = 2000;
/** Milliseconds for which nobody else gets a turn. */
const SLICE = 5;
const AT_ONCE = 16;

function statNow(place: string): Stats | undefined {
  try {
    return statSync(place);
  } catch {
    return undefined;
  }
}

/** Looks at many files, directly, which takes a third of the time, unless the disk is so slow that it holds up others. */
async function lookAt(places: readonly string[], seen: (at: number, found: Stats | undefined) => void): Promise<void> {
  let at = 0;
  let isQuick = true;
  while (isQuick && at < places.length) {
    const [first, until] = [at, performance.now() + SLICE];
    for (; at < places.length && performance.now() < until; at++) seen(at, statNow(places[at]!));
    isQuick = at - first > 1;
    await nextTurn();
  }
  while (at < places.length) {
    const batch = places.slice(at, at + AT_ONCE);
    const found = await Promise.all(batch.map((place) => stat(place).catch(() => undefined)));
    for (const one of found) seen(at++, one);
  }
}

/**
 * Nothing watches the cards, yet a window that opens reads them as another program has left them. Gives the function
 * that names what has changed since it was last asked, given the sets that are loaded.
 */
export function createOutsideChanges({ list, place }: LibraryFiles) {
  let askedAt = Date.now();

  return async (sets: string[]): Promise<string[]> => {
    const since = askedAt - CLOCK_STEP;
    askedAt = Date.now();
    const folders = (await list('')).flatMap(({ name, dir }) => (dir ? name : []));
    const changed = sets.filter((set) => !folders.includes(set));
    for (const set of folders) {
      if (!sets.includes(set)) {
        if (await stat(place(`${set}/${SET_FILE}`)).catch(() => null)) changed.push(set);
        continue;
      }
      // A card that came or went changes only its folder.
      const folder = await stat(place(`${set}/cards`)).catch(() => null);
      if (folder && folder.ctimeMs > since) changed.push(`${set}/${SET_FILE}`);
      const cards = (await list(`${set}/cards`)).map(({ name }) => `${set}/cards/${name}`);
      await lookAt(cards.map(place), (at, found) => {
        if (found && found.ctimeMs > since) changed.push(cards[at]!);
      });
    }
    return changed;
  };
}
