import { mapKey } from '@lumivane/core/formats';
import { findNode } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import { preference } from '../../../kit/preferences/index.ts';
import { type OpenOptions, openPaneTab, type PaneTab } from '../../pane-tabs/index.ts';

export const lastViewedMap = preference<{ set: string; map: string | null } | null>('pane-last-map', null, (stored) => {
  const { set, map } = (stored ?? {}) as Record<string, unknown>;
  return typeof set === 'string' ? { set, map: typeof map === 'string' ? map : null } : undefined;
});

/** A set's only map goes by the set's name. */
export function mapName(key: string | undefined): string | undefined {
  const { vault } = useAppStore.getState();
  const map = vault?.map(key ?? '');
  if (!vault || !map) return undefined;
  return (vault.mapsOf(map.set).length > 1 && map.title) || vault.sets.get(map.set)?.meta.name;
}

/** Opens a map by its key or by the id of one of its nodes; for any other target the user chooses. */
export function openMapInPane(target?: string, options: OpenOptions = {}): PaneTab | undefined {
  const { vault } = useAppStore.getState();
  // Of the two, only a map's key has the name of its set.
  if (target?.includes('/')) return openPaneTab({ kind: 'nodes', arg: target, ...options });
  const holder = target ? vault?.allMaps().find((map) => findNode(map, target)) : undefined;
  return openPaneTab({ kind: 'nodes', ...(holder && { arg: mapKey(holder), target }), ...options });
}

/** Makes a map the window's current one, by default the set's first. */
export function showMapInLibrary(set: string, key?: string | null): void {
  const { vault, set: open, patch } = useAppStore.getState();
  if (!vault) return;
  const map = key ?? vault.mapsOf(set).map(mapKey)[0] ?? null;
  lastViewedMap.set({ set, map });
  const source = vault.sets.get(set)?.sources[0]?.path ?? null;
  patch({
    map,
    node: null,
    card: null,
    multi: [],
    ...(set !== open && { set, source, page: 1, pageCount: 0, navTarget: null, tagFilter: null, colorFilter: [] }),
  });
}
