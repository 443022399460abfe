/*
 * Translates between what the reading mode shows and the text kept in its history. `current`
 * builds a place from the app store, `exists` looks it up in the vault, and `go` opens the set
 * first and then the source.
 */
import { useAppStore } from '../app/index.ts';
import type { NavSource } from './sources.ts';

/**
 * Needs its own check before `parse`, which would split it into an empty set and an empty source.
 */
const SHELF = '\n';
const app = useAppStore.getState;

const placeOf = (set: string, source: string | null): string => (source === null ? set : `${set}\n${source}`);

/**
 * Splits at the first line break: 'a\nsources/2.md' gives set 'a' and source 'sources/2.md', while
 * 'a' alone gives a null source.
 */
function parse(place: string): { set: string; source: string | null } {
  const at = place.indexOf('\n');
  return at < 0 ? { set: place, source: null } : { set: place.slice(0, at), source: place.slice(at + 1) };
}

/** The shelf, and every open set with its source. */
export const readingPlaces: NavSource = {
  current() {
    const { mode, screen, set, source } = app();
    if (mode !== 'reading') return null;
    if (screen === 'library') return SHELF;
    return set === null ? null : placeOf(set, source);
  },

  exists(place) {
    const { mode, vault } = app();
    if (place === SHELF) return mode === 'reading';
    const { set, source } = parse(place);
    const entry = vault?.sets.get(set);
    return entry !== undefined && (source === null || entry.sources.some(({ path }) => path === source));
  },

  go(place) {
    // `view` is read before anything opens, so that it can be put back afterwards.
    const { mode, screen, set: open, view, goLibrary, openSet, openSource, patch } = app();
    if (place === SHELF) {
      if (mode === 'reading') goLibrary();
      return;
    }
    const { set, source } = parse(place);
    const stays = screen === 'set' && open === set;
    if (!stays) openSet(set);
    // Reads the source anew, as `openSet` may have changed it.
    if (source === null || source === app().source) return;
    openSource(source);
    // Only a move between sources must bring the reader into view.
    if (!stays) patch({ view });
  },

  subscribe: (listener) =>
    useAppStore.subscribe((now, before) => {
      const moved = (['screen', 'set', 'source', 'mode', 'rev'] as const).some((field) => now[field] !== before[field]);
      if (moved) listener();
    }),
};
