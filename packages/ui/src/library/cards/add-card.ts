import { type Card, type CardAnchor, cardKey, mapKey, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createCard, createMap, type EditOverlay, findNode } from '@lumivane/core/library';
import { cleanErrorText, editOptimistically, nextNonce, useAppStore } from '../../frame/app/index.ts';
import { addNodeAt, type CardPlace, type MapLookup, newCardPlace, rememberAdded } from './placement.ts';

export interface Excerpt {
  /** Id of the set that holds the source. */
  set: string;
  excerpt?: string;
  color?: string;
  source?: string;
  anchor?: CardAnchor;
  /** A PNG picture. */
  image?: Uint8Array;
}

export interface AddedCard {
  card: string;
  node: string;
}

/** Runs a command that nobody waits for: what goes wrong is said, and it gives null. */
export async function orSay<Result>(work: () => Promise<Result>): Promise<Result | null> {
  try {
    return await work();
  } catch (error) {
    useAppStore.getState().showToast(cleanErrorText(error));
    return null;
  }
}

/** Remembers the new node as the last added one and has the map show it. */
export function revealAdded(map: string, node: string): void {
  rememberAdded(map, node);
  useAppStore.getState().patch({ map, reveal: { node, nonce: nextNonce() } });
}

/** Makes a card of something in a source and hangs it into the map that shows. Null when that failed. */
export const addExcerptCard = ({ set, image, ...fields }: Excerpt): Promise<AddedCard | null> =>
  orSay(async () => {
    const { vault, map: shown, edit } = useAppStore.getState();
    if (!vault) return null;
    const id = newId();
    const path = image && (await vault.writeAsset(set, `${id}.png`, image));
    const [first] = vault.mapsOf(set);
    const known = shown !== null && vault.map(shown) ? shown : first && mapKey(first);
    const added = await edit(image ? tx('框选摘录') : tx('摘录'), (overlay) => {
      const map = known ?? mapKey(createMap(overlay, set, tx('总览')));
      const place = newCardPlace(overlay, map);
      const card = cardKey(createCard(overlay, { ...fields, id, set, kind: 'excerpt', image: path }));
      return { map, card, node: addNodeAt(overlay, map, place, card) };
    });
    revealAdded(added.map, added.node);
    return { card: added.card, node: added.node };
  });

let latest: { node: string; passage: object } | undefined;

/** What a node's title is typed in: for the latest new card that is its making, so that both are one step to undo. */
export const titlePassage = (node: string): object => (latest?.node === node ? latest.passage : {});

/**
 * Makes a topic card and has its title edited, before the next key is pressed. `place` is asked again when the card is
 * written, since others may have moved meanwhile. Gives the new node's id, or null when there is no such map.
 */
export function addTopicCard(map: string, place: (library: MapLookup) => CardPlace, title = ''): string | null {
  const { vault, patch, selectNode } = useAppStore.getState();
  const set = vault?.map(map)?.set;
  if (set === undefined) return null;
  const node = newId();
  latest = { node, passage: {} };
  let card: Card | undefined;
  const make = (overlay: EditOverlay) => {
    const now = overlay.map(map);
    if (now && findNode(now, node)) return;
    card ??= createCard(overlay, { set, kind: 'topic', title });
    overlay.putCard(card);
    const wanted = place(overlay);
    const isGone = 'parent' in wanted && now && !findNode(now, wanted.parent);
    addNodeAt(overlay, map, isGone ? { parent: now.root.node } : wanted, cardKey(card), node);
  };
  editOptimistically(tx('新建卡片'), make, '', latest.passage);
  rememberAdded(map, node);
  patch({ node, card: null, editing: node });
  selectNode(node);
  return node;
}

/** Shows a card in one more map. Gives the new node's id. */
export const addToMap = (map: string, card: string): Promise<string | null> =>
  orSay(async () => {
    const { edit } = useAppStore.getState();
    const node = await edit(tx('放进脑图'), (overlay) => addNodeAt(overlay, map, newCardPlace(overlay, map), card));
    rememberAdded(map, node);
    return node;
  });
