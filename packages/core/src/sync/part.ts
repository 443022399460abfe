import { parseMapJson } from '../formats/index.ts';
import { cardsShown, setOf } from '../library/index.ts';
import type { Local } from './local.ts';
import { isMap } from './merge.ts';
import { CONFLICTS, isConfined, keyOf, topOf } from './paths.ts';
import type { SyncState } from './state.ts';

/** Only a run over the whole library can tell what was found: a missing file may have been deleted, or have moved. */
export class NeedsWholeRun extends Error {}

/** What a run over these folders looks at: other devices' conflict copies tell what has become of this one's words. */
export const withConflicts = (folders: readonly string[]): string[] => [...new Set([...folders, CONFLICTS])];

/** Whether one may be a new collection. Another device may have begun one whose name is the same on this disk. */
export function mayBeNew({ files }: SyncState, folders: readonly string[]): boolean {
  const known = new Set(Object.keys(files).map(topOf));
  return folders.some((folder) => !folder.startsWith('.') && !known.has(keyOf(folder)));
}

/** Whether one of these files is a map that shows cards of other sets which have yet to come. */
export async function lacksCards(local: Pick<Local, 'read' | 'isGone'>, paths: Iterable<string>): Promise<boolean> {
  for (const path of new Set(paths)) {
    const bytes = isMap(path) ? await local.read(path) : null;
    const map = bytes && parseMapJson(new TextDecoder().decode(bytes), setOf(path));
    for (const card of map ? cardsShown(map) : []) {
      const file = card.replace('/', '/cards/').concat('.md');
      if (setOf(card) !== setOf(path) && isConfined(file) && (await local.isGone(file))) return true;
    }
  }
  return false;
}
