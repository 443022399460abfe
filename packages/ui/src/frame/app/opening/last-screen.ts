/*
 * Keeps where the last visit stood as a stored preference, and works out from it which source and
 * map a set opens at. Stored data goes through a check that replaces unusable fields one by one,
 * so readers get a complete record. The place lookup reads this record and the vault anew on each
 * call.
 */
import { mapKey } from '@lumivane/core/formats';
import type { SourceEntry, Vault } from '@lumivane/core/library';
import { preference } from '../../../kit/preferences/index.ts';
import type { ReadingView, Screen } from '../app-state.ts';

/** Where the last visit stood. */
interface LastScreen {
  screen: Screen;
  set: string | null;
  source: string | null;
  map: string | null;
  view: ReadingView;
}

const VIEWS: readonly unknown[] = ['read', 'split', 'map', 'note'] satisfies ReadingView[];
const isReadingView = (value: unknown): value is ReadingView => VIEWS.includes(value);

const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

export const lastScreen = preference<LastScreen>(
  'last-screen',
  { screen: 'library', set: null, source: null, map: null, view: 'split' },
  (stored) => {
    if (typeof stored !== 'object' || stored === null) return undefined;
    const record = stored as Record<string, unknown>;
    // `{ screen: 'set', set: 7, view: 'map' }` comes out with set null but screen 'set', so
    // callers have to check both.
    return {
      screen: record.screen === 'set' ? 'set' : 'library',
      set: textOrNull(record.set),
      source: textOrNull(record.source),
      map: textOrNull(record.map),
      view: isReadingView(record.view) ? record.view : 'split',
    };
  },
);

/** The source and map to show when a set opens: those of the last visit while they exist, else the first ones in the user's order. */
export function lastPlaceIn(vault: Vault | null, set: string): { source: string | null; map: string | null } {
  const entry = vault?.sets.get(set);
  if (!vault || !entry) return { source: null, map: null };
  const last = lastScreen.get();
  // Sources that the order doesn't name go last, in their former sequence, since the sort is
  // stable: order [b, a] with sources a, b, c gives places 1, 0, 2, hence b, a, c.
  const order = new Map(entry.meta.sourceOrder?.map((name, at) => [name, at]));
  const placeOf = ({ name }: SourceEntry) => order.get(name) ?? order.size;
  const sources = entry.sources.toSorted((a, b) => placeOf(a) - placeOf(b)).map(({ path }) => path);
  const maps = vault.mapsOf(set).map(mapKey);
  const kept = (list: string[], value: string | null) =>
    last.set === set && value !== null && list.includes(value) ? value : (list[0] ?? null);
  return { source: kept(sources, last.source), map: kept(maps, last.map) };
}
