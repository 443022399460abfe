import { type Card, type CardAnchor, cardKey, mapKey, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createCard, createMap, type EditOverlay, findNode, Passage } from '@lumivane/core/library';
import { awaitChange, cleanErrorText, editOptimistically, nextNonce, useAppStore } from '../../frame/app/index.ts';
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

/**
 * Makes a card of something in a source and hangs it into the map that shows, which shows it at once. Null when that
 * failed.
 */
export const addExcerptCard = (excerpt: Excerpt): Promise<AddedCard | null> =>
  awaitChange(orSay(() => addExcerpt(excerpt)));

async function addExcerpt({ set, image, ...fields }: Excerpt): Promise<AddedCard | null> {
  const { vault } = useAppStore.getState();
  if (!vault) return null;
  await vault.read(set);
  const { map: shown, edit } = useAppStore.getState();
  const id = newId();
  const path = image && (await vault.writeAsset(set, `${id}.png`, image));
  const label = image ? tx('框选摘录') : tx('摘录');
  const make = (overlay: EditOverlay) => createCard(overlay, { ...fields, id, set, kind: 'excerpt', image: path });
  const [first] = vault.mapsOf(set);
  const known = shown !== null && vault.map(shown) ? shown : first && mapKey(first);
  if (!known) {
    const added = await edit(label, (overlay) => {
      const map = mapKey(createMap(overlay, set, tx('总览')));
      const card = cardKey(make(overlay));
      return { map, card, node: addNodeAt(overlay, map, newCardPlace(overlay, map), card) };
    });
    revealAdded(added.map, added.node);
    return { card: added.card, node: added.node };
  }
  const node = hangAtOnce(label, known, newCardPlace(vault, known), make);
  revealAdded(known, node);
  return { card: `${set}/${id}`, node };
}

let latest: { node: string; passage: Passage } | undefined;

/** What a node's title is typed in: for the latest new card that is its making, so that both are one step to undo. */
export const titlePassage = (node: string): Passage => (latest?.node === node ? latest.passage : new Passage());

/** Makes a card and hangs it into a map. Where its place has gone meanwhile, it hangs below the map's top. */
function hangAtOnce(
  label: string,
  map: string,
  place: CardPlace | ((library: MapLookup) => CardPlace),
  make: (overlay: EditOverlay) => Card,
  { node, passage }: { node: string; passage?: Passage } = { node: newId() },
): string {
  let card: Card | undefined;
  const hang = (overlay: EditOverlay) => {
    const now = overlay.map(map);
    if (now && findNode(now, node)) return;
    card ??= make(overlay);
    overlay.putCard(card);
    const wanted = typeof place === 'function' ? place(overlay) : place;
    const isGone = 'parent' in wanted && now && !findNode(now, wanted.parent);
    addNodeAt(overlay, map, isGone ? { parent: now.root.node } : wanted, cardKey(card), node);
  };
  editOptimistically(label, hang, '', passage);
  return node;
}

/**
 * Makes a topic card and has its title edited, before the next key is pressed. `place` is asked again when the card is
 * written, since others may have moved meanwhile. Gives the new node's id, or null when there is no such map.
 */
export function addTopicCard(map: string, place: (library: MapLookup) => CardPlace, title = ''): string | null {
  const { vault, patch, selectNode } = useAppStore.getState();
  const set = vault?.map(map)?.set;
  if (set === undefined) return null;
  const node = newId();
  latest = { node, passage: new Passage() };
  const make = (overlay: EditOverlay) => createCard(overlay, { set, kind: 'topic', title });
  hangAtOnce(tx('新建卡片'), map, place, make, latest);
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
