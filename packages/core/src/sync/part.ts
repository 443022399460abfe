import { parseMapJson } from '../formats/index.ts';
import { cardsShown } from '../library/index.ts';
import type { Local } from './local.ts';
import { isMap } from './merge.ts';
import { setOf } from './namesakes.ts';
import { CONFLICTS, isConfined, keyOf } from './paths.ts';
import type { SyncState } from './state.ts';

/** Only a run over the whole library can tell what was found: a missing file may have been deleted, or have moved. */
export class NeedsWholeRun extends Error {}

const topOf = (path: string) => path.slice(0, Math.max(0, path.indexOf('/')));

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

/** What a state says of some of the library's folders, and the way back into what it says of all. */
export function dividedState(state: SyncState, folders: readonly string[]) {
  const names = new Set(folders.map(keyOf));
  const isInside = (path: string) => names.has(topOf(path));
  const split = <Value>(all: Readonly<Record<string, Value>> = {}) => {
    const parts = Object.groupBy(Object.entries(all), ([path]) => (isInside(path) ? 'part' : 'rest'));
    return { part: Object.fromEntries(parts.part ?? []), rest: Object.fromEntries(parts.rest ?? []) };
  };
  const { own = [], versions = [], moving } = state.origins ?? {};
  const refused = state.refused ?? [];
  const [files, homeless, renamed, moves] = [
    split(state.files),
    split(state.homeless),
    split(state.renamed),
    split(moving),
  ];
  const isOutside = (path: string) => !isInside(path);
  const listed = (paths: string[]) => (paths.length > 0 ? paths : undefined);
  const named = <Value>(all: Record<string, Value>) => (Object.keys(all).length > 0 ? all : undefined);
  return {
    part: {
      ...state,
      files: files.part,
      homeless: named(homeless.part),
      renamed: named(renamed.part),
      refused: listed(refused.filter(isInside)),
      origins: { own: own.filter(isInside), versions: versions.filter(isInside), moving: moves.part },
    } satisfies SyncState,

    join: (part: SyncState): SyncState => ({
      ...part,
      files: { ...files.rest, ...part.files },
      homeless: named({ ...homeless.rest, ...part.homeless }),
      renamed: named({ ...renamed.rest, ...part.renamed }),
      refused: listed([...refused.filter(isOutside), ...(part.refused ?? [])]),
      origins: {
        own: listed([...own.filter(isOutside), ...(part.origins?.own ?? [])]),
        versions: listed([...versions.filter(isOutside), ...(part.origins?.versions ?? [])]),
        moving: named({ ...moves.rest, ...part.origins?.moving }),
      },
    }),
  };
}
