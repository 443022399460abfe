import {
  type Card,
  type CardPart,
  cardKey,
  type MapNode,
  type MindMap,
  newId,
  textsOfCard,
  wordsOf,
} from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { quoteOf, withSourceOf } from './citations.ts';
import { VaultError } from './errors.ts';
import { cardsShown, changeNodes, findNode, removeNodes } from './map-tree.ts';
import { addChildNode, needMap } from './node-edits.ts';
import type { EditOverlay } from './overlay.ts';

export type CardFields = Pick<Card, 'set' | 'kind'> & Partial<Omit<Card, 'origin' | 'created' | 'updated' | 'extra'>>;

/** Makes a card and puts it into the overlay. */
export function createCard(overlay: EditOverlay, fields: CardFields): Card {
  const { id, set, kind, color, source, anchor, image, parts, relation, rel, attrs, links } = fields;
  const card: Card = {
    id: id ?? newId(),
    set,
    kind,
    ...given(wordsOf(fields)),
    note: fields.note ?? '',
    ...given({ color }),
    tags: fields.tags ?? [],
    ...given({ source, anchor, image, rel, attrs }),
    ...(parts?.length && { parts }),
    ...(relation && { relation }),
    ...(links?.length && { links }),
    created: now(),
  };
  overlay.putCard(card);
  return card;
}

/** Makes a map whose root shows a new topic card, with the map's title unless another is given. */
export function createMap(overlay: EditOverlay, set: string, title: string, rootTitle = title): MindMap {
  const card = createCard(overlay, { set, kind: 'topic', title: rootTitle });
  const map: MindMap = { id: newId(), set, title, root: { node: newId(), card: cardKey(card), children: [] } };
  overlay.putMap(map);
  return map;
}

/** Renames a map, and its top card when that has the same name. */
export function retitleMap(overlay: EditOverlay, key: string, title: string): void {
  const map = needMap(overlay, key);
  const card = overlay.card(map.root.card);
  if (card && card.title === map.title) overlay.putCard({ ...card, title, updated: now() });
  overlay.putMap({ ...map, title });
}

/** Removes a node with its subtree, and the cards that no map shows any more. */
export function deleteNode(overlay: EditOverlay, mapKey: string, nodeId: string): void {
  const map = needMap(overlay, mapKey);
  const found = findNode(map, nodeId);
  if (!found || found.node === map.root) throw new VaultError(tx('根节点不能删除'));
  const cards = new Set<string>();
  const note = (node: MapNode) => {
    cards.add(node.card);
    node.children.forEach(note);
  };
  note(found.node);
  overlay.putMap(removeNodes(map, new Set([nodeId])));
  dropUnshown(overlay, cards);
}

/** Folds the node's card into its parent's card and lifts its children into its place; returns the parent's id. */
export function mergeIntoParent(overlay: EditOverlay, mapKey: string, nodeId: string): string {
  const map = needMap(overlay, mapKey);
  const found = findNode(map, nodeId);
  if (!found?.parent) {
    throw new VaultError(
      found && found.node !== map.root ? tx('独立卡片没有上级：拖到某张卡片上就能连上') : tx('根节点不能合并'),
    );
  }
  const { node, parent, index } = found;
  const into = needCard(overlay, parent.card);
  const from = needCard(overlay, node.card);
  if (parent.card === node.card) throw new VaultError(tx('不能和自己合并'));
  if (from.set !== into.set && needsItsSet(from))
    throw new VaultError(tx('这张卡片的图片或原文在另一个集合里，合并后就找不到了；可以把它挂在下面'));
  overlay.putCard(joinCards(into, from));
  overlay.putMap(
    changeNodes(map, (at) =>
      at.node === parent.node ? { ...at, children: at.children.toSpliced(index, 1, ...node.children) } : at,
    ),
  );
  dropUnshown(overlay, new Set([node.card]));
  return parent.node;
}

/** Makes a card of its own from one part of a node's card, as the node's first child; returns the new node's id. */
export function splitPart(overlay: EditOverlay, mapKey: string, nodeId: string, partIndex: number): string {
  const found = findNode(needMap(overlay, mapKey), nodeId);
  if (!found) throw new VaultError(tx('节点不存在：{nodeId}', { nodeId }));
  const card = needCard(overlay, found.node.card);
  const part = card.parts?.[partIndex];
  if (!part) throw new VaultError(tx('这一段不存在'));
  const { parts = [], ...rest } = card;
  const left = parts.toSpliced(partIndex, 1);
  overlay.putCard({ ...rest, ...(left.length > 0 && { parts: left }), updated: now() });
  const { excerpt, image, anchor } = part;
  const made = createCard(overlay, { set: card.set, kind: 'excerpt', color: card.color, excerpt, image, anchor });
  overlay.putCard(withSourceOf(made, part));
  return addChildNode(overlay, mapKey, nodeId, cardKey(made), 0);
}

const now = () => new Date().toISOString();

function needCard(overlay: EditOverlay, card: string): Card {
  const found = overlay.card(card);
  if (!found) throw new VaultError(tx('卡片不存在：{card}', { card }));
  return found;
}

/** Only the fields that hold something. */
const given = <Fields extends object>(fields: Fields): Partial<Fields> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>;

const hasPiece = (card: Card) => Boolean(card.excerpt || card.image || card.anchor);

const OWN_PICTURE = /(?:\]\(\s*<?|\bsrc\s*=\s*["']?)(?:\.{1,2}\/)*(?:assets|sources)\//;

/** Whether the card names files, which it does by their paths inside its own set. */
const needsItsSet = (card: Card): boolean =>
  textsOfCard(card).some((text) => OWN_PICTURE.test(text)) ||
  [card, ...(card.parts ?? [])].some(({ image, source }) => image || source);

function joinCards(into: Card, from: Card): Card {
  const { excerpt, image, source, anchor } = from;
  const piece: CardPart = { excerpt, image, source, anchor, sourceId: quoteOf(from).sourceId };
  const pieces = [...(hasPiece(from) ? [piece] : []), ...(from.parts ?? [])];
  const own = hasPiece(into) ? undefined : pieces.shift();
  const parts = [...(into.parts ?? []), ...pieces.map(given)];
  // A title that finds no place of its own would be lost with the card.
  const lostTitle = into.title && from.title !== into.title ? from.title : undefined;
  const { parts: _, ...kept } = into;
  return {
    ...(own?.source ? withSourceOf(kept, own) : kept),
    ...(own && given({ excerpt: own.excerpt, image: own.image, anchor: own.anchor })),
    ...given({
      title: into.title || from.title,
      color: into.color || from.color,
      origin: into.origin ?? (into.source ? undefined : from.origin),
    }),
    ...(parts.length > 0 && { parts }),
    note: [into.note, lostTitle, from.note].filter(Boolean).join('\n\n'),
    tags: [...new Set([...into.tags, ...from.tags])],
    updated: now(),
  };
}

/** Deletes those of the cards that no map shows, and the links to them. */
function dropUnshown(overlay: EditOverlay, cards: ReadonlySet<string>): void {
  const maps = overlay.allMaps();
  const dropped = new Set([...cards].filter((key) => !maps.some((map) => cardsShown(map).has(key))));
  for (const key of dropped) overlay.deleteCard(key);
  if (dropped.size > 0) dropLinks(overlay, dropped);
}

/** Takes the links to these cards away, and those of the kinds that they describe. */
export function dropLinks(overlay: EditOverlay, cards: ReadonlySet<string>): void {
  for (const card of overlay.cardsLinkedTo(cards)) {
    const { links = [], ...rest } = card;
    const kept = links.filter((link) => !cards.has(link.to) && !cards.has(link.v));
    overlay.putCard({ ...rest, ...(kept.length > 0 && { links: kept }) });
  }
}
