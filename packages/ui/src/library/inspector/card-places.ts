/*
 * Works out where a card can be seen, in its source and on maps, and takes the user there.
 * `sourceLink` and `mapsWith` gather what there is to show; the jumps then act on the app store.
 * `mapTitle` names a map for a reader who may have another set open.
 */
import { type Card, cardKey, type MindMap, mapKey } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { baseName, cardsShown, findNode, type Vault, walkMapNodes } from '@lumivane/core/library';
import { nextNonce, useAppStore } from '../../frame/app/index.ts';
import { isNarrow } from '../../kit/appearance/index.ts';
import { anchorPlace } from '../cards/index.ts';

export interface SourceLink {
  name: string;
  /** The page or time; may be empty. */
  place: string;
  /** Absent when the source is no longer there. */
  go?: () => void;
}

/** Where a card was cut from, and the way there. */
export function sourceLink(vault: Vault, card: Card): SourceLink | null {
  // The card's own source wins; `origin` counts only for a card that has none.
  const { set, source, anchor } = card.source === undefined && card.origin ? card.origin : card;
  if (source === undefined) return null;
  const link = { name: baseName(source), place: anchorPlace(anchor) };
  // The name and place are still worth showing when the source has left the set, so only `go` is
  // missing.
  if (!vault.sets.get(set)?.sources.some(({ path }) => path === source)) return link;
  const { jumpTo, jumpToPlace, openSet, openSource } = useAppStore.getState();
  const go = () => {
    // A card with its own source is found by its key. One that has only an origin is led there by
    // the anchor, or just to the source when the anchor is of no known type.
    if (card.source !== undefined) jumpTo(cardKey(card));
    else if (anchor?.type === 'pdf')
      jumpToPlace(set, source, { page: anchor.page, rects: anchor.rects, quote: anchor.quote });
    else if (anchor?.type === 'doc') jumpToPlace(set, source, { section: anchor.section, quote: anchor.quote ?? '' });
    else if (anchor?.type === 'media') jumpToPlace(set, source, { t: anchor.t });
    else {
      openSet(set);
      openSource(source);
    }
  };
  return { ...link, go };
}

/** The maps that show a card; the open one comes first. */
export function mapsWith(vault: Vault, card: string): MindMap[] {
  const { map: open } = useAppStore.getState();
  return vault
    .allMaps()
    .filter((map) => cardsShown(map).has(card))
    .sort((a, b) => Number(mapKey(b) === open) - Number(mapKey(a) === open));
}

/** Opens a map at the node that shows the card. */
export function showInMap(map: MindMap, card: string): void {
  const app = useAppStore.getState();
  if (app.set !== map.set) app.openSet(map.set);
  // Read again, because `openSet` may have changed the state that `app` holds.
  const { node: selected, view } = useAppStore.getState();
  // A card can sit on several nodes: the selected one is kept if it shows the card, else the walk
  // below takes the first it meets.
  let node = selected !== null && findNode(map, selected)?.node.card === card ? selected : undefined;
  walkMapNodes(map, (each) => {
    if (each.card === card) node ??= each.node;
  });
  if (node === undefined) return;
  // From reading or the note, the view changes so that the map is visible: alone on a narrow
  // screen, split otherwise.
  app.patch({
    map: mapKey(map),
    node,
    card,
    reveal: { node, nonce: nextNonce() },
    ...((view === 'read' || view === 'note') && { view: isNarrow() ? 'map' : 'split' }),
    ...(isNarrow() && { inspectorOpen: false }),
  });
}

export const mapTitle = (vault: Vault, map: MindMap, openSet: string | null): string => {
  const title = map.title || tx('未命名脑图');
  // With another set open, the map "Plan" of the set "Book" reads "Book · Plan".
  return map.set === openSet ? title : `${vault.sets.get(map.set)?.meta.name || map.set} · ${title}`;
};
