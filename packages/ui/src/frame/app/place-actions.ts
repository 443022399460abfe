/*
 * Makes the store's actions that move the window between sets, sources, cards and map nodes, and
 * that show toasts. Helpers work out the fields for a set, a source and the sidebar, and the
 * actions merge these, so one move reaches subscribers as one change. Requests to scroll or reveal
 * something carry a rising number, which tells a repeated request from the one before.
 */
import { tx } from '@lumivane/core/i18n';
import { baseName, citesNamesake } from '@lumivane/core/library';
import { isNarrow } from '../../kit/appearance/index.ts';
import type { AppActions, AppFields, AppState } from './app-state.ts';
import { findCardNode, nodeCard } from './map-lookup.ts';
import { lastPlaceIn } from './opening/last-screen.ts';

type Places = Pick<
  AppActions,
  | 'openSet'
  | 'openSource'
  | 'goLibrary'
  | 'selectCard'
  | 'selectNode'
  | 'focusCard'
  | 'jumpTo'
  | 'jumpToPlace'
  | 'showToast'
>;

let requests = 0;
/** Distinct for every request of this page, and rising. */
export const nextNonce = (): number => {
  // Keeps rising within one millisecond and when the clock is set back: calls at 5000, 5000 and
  // 4000 give 5000, 5001 and 5002.
  requests = Math.max(requests + 1, Date.now());
  return requests;
};

/** Sources of which the user knows that they have taken the place of others. */
const told = new Set<string>();

const noSelection = {
  node: null,
  card: null,
  editing: null,
  reveal: null,
  multi: [],
  tagFilter: null,
  colorFilter: [],
  navTarget: null,
} satisfies Partial<AppFields>;

/**
 * Leaves screen, view and page as they are, so whoever spreads this has to set the screen too.
 */
export const nowhere = { ...noSelection, set: null, source: null, map: null } satisfies Partial<AppFields>;

/** The view in which the source shows as well. */
const withReader = (view: AppFields['view']): AppFields['view'] =>
  view === 'read' || view === 'split' ? view : isNarrow() ? 'read' : 'split';

export function placeActions(set: (fields: Partial<AppState>) => void, get: () => AppState): Places {
  /** The fields that open a set, keeping what is open when it is the open one already. */
  const opening = (id: string): Partial<AppFields> => {
    const { vault, set: open } = get();
    // Selection, source and page stay, so returning from the library screen finds the set as it
    // was left.
    if (open === id) return { screen: 'set' };
    const { source, map } = lastPlaceIn(vault, id);
    return { ...noSelection, screen: 'set', set: id, source, map, page: 1, pageCount: 0 };
  };
  const showing = (source: string): Partial<AppFields> => {
    const now = get();
    return now.source === source ? {} : { source, page: 1, pageCount: 0 };
  };

  // In the narrow layout the sidebar lies over what was just chosen in it.
  const uncovered = (): Partial<AppFields> => (isNarrow() ? { sidebarOpen: false } : {});

  return {
    openSet: (id) => set({ ...opening(id), ...uncovered() }),
    openSource: (source) => set({ ...showing(source), ...uncovered(), view: withReader(get().view) }),
    goLibrary: () => set({ screen: 'library' }),

    selectNode: (node) => set({ node, card: node === null ? null : nodeCard(get(), node) }),
    selectCard: (card) => {
      const place = card === null ? null : findCardNode(get(), card);
      // Selecting never switches maps: a card whose node lies on another map is selected without a
      // node. `focusCard` does switch, and reveals the node.
      set({ card, node: place && place.map === get().map ? place.node : null });
    },
    focusCard: (card) => {
      const place = findCardNode(get(), card);
      if (!place) return set({ card, node: null });
      set({ card, node: place.node, map: place.map, reveal: { node: place.node, nonce: nextNonce() } });
    },
    jumpTo: (key) => {
      const { vault } = get();
      const card = vault?.known.card(key);
      if (!vault || !card) return;
      const entry = vault.sets.get(card.set);
      const file = `${card.set}/${card.source}`;
      // Has to be worked out before the file is added to `told`, since both the target and the
      // toast depend on it. The key includes the set, so equal names in two sets are told
      // separately.
      const isNews = entry !== undefined && !told.has(file) && citesNamesake(card, entry);
      set({
        ...opening(card.set),
        ...(card.source !== undefined && { ...showing(card.source), view: withReader(get().view) }),
        navTarget: { nonce: nextNonce(), card: key, isTold: isNews },
      });
      if (!isNews) return;
      told.add(file);
      const name = baseName(card.source!);
      get().showToast(
        tx(
          '这张卡片摘自另一份「{name}」，那一份已经不在这里了，现在打开的是后来同名的一份。原来那份要是还在「设置 → 书库 → 回收库」里，给这份改个名就能放回去',
          { name },
        ),
      );
    },
    jumpToPlace: (id, source, place) => {
      set({
        ...opening(id),
        ...showing(source),
        view: withReader(get().view),
        navTarget: { nonce: nextNonce(), source, ...place },
      });
    },

    showToast: (text, undo) => set({ toast: { text, nonce: nextNonce(), ...(undo && { undo }) } }),
  };
}
