import { below } from './paths.ts';
import type { Place, Places } from './places.ts';

/** Where the application keeps data of its own among a person's files. */
export interface GuardedArea {
  root: string;
  /** Folders of the library itself, beside its hidden entries. */
  top: string[];
  /** Folders of each set, beside its hidden entries. */
  inSets: string[];
}

export const libraryGuard = (root: string): GuardedArea => ({
  root,
  top: ['agents', 'skills', 'workflows'],
  inSets: ['cards', 'maps', 'assets', 'practice'],
});

export function isGuarded(area: GuardedArea, place: Place, places: Places): boolean {
  const root = places.locate(area.root)[0]?.real;
  const relative = root === undefined ? null : below(root, place.real);
  if (!relative) return false;
  const names = relative.toLowerCase().split('/');
  if (names.some((name) => name.startsWith('.')) || area.top.includes(names[0])) return true;
  return names.length > 1 ? area.inSets.includes(names[1]) : (places.list(place.real)?.includes('.set.json') ?? false);
}
