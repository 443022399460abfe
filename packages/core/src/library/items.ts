import {
  type Card,
  type CardHead,
  cardHead,
  cardPath,
  cardToMarkdown,
  contentsOfCard,
  isUnreadableLib,
  LIB_FILE,
  type MindMap,
  mapPath,
  mapToJson,
  parseCard,
  parseMapJson,
  parseSetMeta,
  rewriteCard,
} from '../formats/index.ts';
import { withPresentSources } from './citations.ts';
import type { LibraryState } from './library-state.ts';
import { cardsShown, withNodesOf } from './map-tree.ts';
import { baseName, parentOf, setOf } from './paths.ts';
import { isGone, writeOver } from './reading.ts';
import { setFilePath } from './set-meta.ts';

export type Item = Card | MindMap;

/** The words of a card, or the cards of a map: what nobody may delete who has not seen it. */
export const contentsOf = (item: Item): string[] => ('root' in item ? [...cardsShown(item)] : contentsOfCard(item));

/** A card or map by the file it lies in. */
export interface ItemRef {
  kind: 'card' | 'map';
  set: string;
  id: string;
  key: string;
  path: string;
}

/** Not the hidden files that systems and editors put beside their own. */
const FILE = /^([^/]+)\/(?:cards\/([^/.][^/]*)\.md|maps\/([^/.][^/]*)\.map\.json)$/;

/** The card or map that a library path holds; undefined for any other file. */
export function itemAt(path: string): ItemRef | undefined {
  const [, set, card, map] = FILE.exec(path) ?? [];
  const id = card ?? map;
  if (set === undefined || id === undefined) return undefined;
  return { kind: card === undefined ? 'map' : 'card', set, id, key: `${set}/${id}`, path };
}

export function itemOf(kind: 'card' | 'map', key: string): ItemRef {
  const set = setOf(key);
  const id = key.slice(set.length + 1);
  return { kind, set, id, key, path: (kind === 'card' ? cardPath : mapPath)({ set, id }) };
}

export const itemsLike = (vault: LibraryState, { kind }: ItemRef): Map<string, Item> =>
  (kind === 'card' ? vault.cards : vault.maps) as Map<string, Item>;

export const textOf = ({ kind }: ItemRef, item: Item): string =>
  kind === 'card' ? cardToMarkdown(item as Card) : mapToJson(item as MindMap);

const asWritten = ({ kind, set }: ItemRef, text: string): Item | null =>
  kind === 'card' ? parseCard(text, set) : parseMapJson(text, set);

/** The file's name decides, so that a copied file is an item of its own. */
const named = ({ id }: ItemRef, item: Item | null): Item | null => (item && item.id !== id ? { ...item, id } : item);

const parse = (ref: ItemRef, text: string): Item | null => named(ref, asWritten(ref, text));

/** The card in the text of its file. */
export function cardIn(path: string, text: string): Card | null {
  const ref = itemAt(path);
  return ref?.kind === 'card' ? (parse(ref, text) as Card | null) : null;
}

/** What is known of the card in the text of its file; null where that holds no card of the file's name. */
export function headIn(path: string, text: string): CardHead | null {
  const ref = itemAt(path);
  const card = ref?.kind === 'card' ? parseCard(text, ref.set) : null;
  return card?.id === ref?.id ? card && cardHead(card) : null;
}

/** Whether a text is of no use as the set file, card or map that its path stands for. */
export function isUnreadableFile(path: string, text: string): boolean {
  const ref = itemAt(path);
  if (ref) return !parse(ref, text);
  if (path === LIB_FILE) return isUnreadableLib(text);
  return path === setFilePath(parentOf(path)) && !parseSetMeta(text, '');
}

/** The item as views show it, which may lag behind what was just read. */
export const shownItem = (vault: LibraryState, ref: ItemRef): Item | undefined =>
  vault.shownBefore.has(ref.path) ? vault.shownBefore.get(ref.path) : itemsLike(vault, ref).get(ref.key);

/** What the engine knows to lie in the item's file. */
export function knownText(vault: LibraryState, ref: ItemRef): string | undefined {
  const item = itemsLike(vault, ref).get(ref.key);
  return vault.files.mapDisk.get(ref.key) ?? (item && (vault.files.foreignCards.get(ref.path) ?? textOf(ref, item)));
}

/** The card with its sources where they are by now: others may have renamed them while it was written. */
export function withSourcesNow(vault: LibraryState, { kind, set }: ItemRef, item: Item): Item {
  const entry = kind === 'card' && vault.sets.get(set);
  return (entry && withPresentSources(item as Card, entry, vault.sets.values())) || item;
}

/** Has the set's cards cite its sources where others have put them. Their files follow when they are next written. */
export function citeSourcesNow(vault: LibraryState, set: string): void {
  for (const [key, card] of vault.cards) {
    if (card.set !== set) continue;
    const ref = itemOf('card', key);
    const now = withSourcesNow(vault, ref, card) as Card;
    if (now === card) continue;
    vault.files.foreignCards.set(ref.path, knownText(vault, ref)!);
    vault.cards.set(key, now);
  }
  // Of the others only the heads are here, which no file needs to match.
  for (const [key, head] of vault.heads.of(set))
    vault.heads.set(key, withSourcesNow(vault, itemOf('card', key), head as Card) as CardHead);
}

/** What another program has written in the card's file, or in the one that the card leaves for this new one. */
function foreignText(vault: LibraryState, ref: ItemRef): string | undefined {
  if (ref.kind === 'map') return undefined;
  const former = vault.cards.has(ref.key) ? undefined : vault.whereabouts.otherKey(ref.key);
  const isLeaving = former !== undefined && vault.cards.has(former);
  const there = isLeaving ? vault.files.foreignCards.get(itemOf('card', former).path) : undefined;
  return there ?? vault.files.foreignCards.get(ref.path);
}

/** What to write for the item: in place of what another program has written, as little as possible is changed. */
export function textToWrite(vault: LibraryState, ref: ItemRef, item: Item): string {
  const file = foreignText(vault, ref);
  return file === undefined ? textOf(ref, item) : rewriteCard(file, item as Card);
}

/** Whether there is such a card or map, also one whose text is not in memory. */
export const isKnown = (vault: LibraryState, ref: ItemRef): boolean =>
  itemsLike(vault, ref).has(ref.key) || (ref.kind === 'card' && vault.heads.has(ref.key));

function take(vault: LibraryState, ref: ItemRef, item: Item): void {
  itemsLike(vault, ref).set(ref.key, item);
  if (ref.kind === 'card') vault.heads.delete(ref.key);
  vault.files.buried.delete(ref.path);
}

/** Lets go of the card's text, which its file holds. */
export function letTextGo(vault: LibraryState, key: string): void {
  const card = vault.cards.get(key);
  if (!card) return;
  vault.heads.set(key, cardHead(card));
  vault.cards.delete(key);
  vault.files.foreignCards.delete(cardPath(card));
}

/** Takes in what is known of a card that is not here yet; false where it has to be read whole. */
export const readHead = (vault: LibraryState, ref: ItemRef): Promise<boolean> =>
  vault.turns.take(ref.path, async () => {
    const head = await vault.readHead(ref.path);
    if (!head || vault.cards.has(ref.key) || vault.files.buried.has(ref.path) || !vault.sets.has(ref.set)) return false;
    vault.heads.set(ref.key, withSourcesNow(vault, ref, head as Card) as CardHead);
    vault.noteReadable(ref.path, true);
    vault.touch(ref.key);
    return true;
  });

/** Takes in an item that is written, or about to be, with the text of its file. */
export function noteWritten(vault: LibraryState, ref: ItemRef, item: Item, text: string): void {
  if (ref.kind === 'map' && vault.mergeOnWrite) vault.files.mapDisk.set(ref.key, text);
  if (foreignText(vault, ref) !== undefined) vault.files.foreignCards.set(ref.path, text);
  take(vault, ref, item);
}

/**
 * Takes in what the item's file holds now and gives its text, null when there is none. Belongs into the path's turn,
 * so that nothing older than the engine's own last write comes back; or it is a card that `isNew` to the engine.
 */
export async function look(vault: LibraryState, ref: ItemRef, isNew = false): Promise<string | null> {
  const text = await vault.readText(ref.path);
  if (isNew && vault.cards.has(ref.key)) return text;
  const written = text === null || knownText(vault, ref) === text ? undefined : asWritten(ref, text);
  const item = written && named(ref, written);
  const found = item && withSourcesNow(vault, ref, item);
  if (found && ref.kind === 'map') await lookAtMovedCards(vault, vault.maps.get(ref.key), found as MindMap);
  vault.noteReadable(ref.path, found !== null);
  if (text === null || !found || !vault.sets.has(ref.set)) return text;
  vault.files.copyOf.delete(ref.path);
  if (item !== written) vault.files.copyOf.set(ref.path, itemOf(ref.kind, `${ref.set}/${written.id}`).path);
  const items = itemsLike(vault, ref);
  const known = items.get(ref.key);
  // The first look at all cards leaves it open who wrote them; the first write finds out.
  const isReading = !vault.isRead() || (ref.kind === 'card' && vault.heads.has(ref.key));
  const own = known || !isReading ? textOf(ref, found) : undefined;
  if (!known || textOf(ref, known) !== own) {
    if (known || !isReading) vault.keepShown(ref.path, known);
    const head = ref.kind === 'card' ? vault.heads.get(ref.key) : undefined;
    take(vault, ref, found);
    if (head && JSON.stringify(cardHead(found as Card)) === JSON.stringify(head)) vault.touchText(ref.key);
    else vault.touch(ref.key);
  }
  if (ref.kind === 'map' && vault.mergeOnWrite) vault.files.mapDisk.set(ref.key, text);
  if (ref.kind === 'card' && own !== undefined && own !== text) vault.files.foreignCards.set(ref.path, text);
  else vault.files.foreignCards.delete(ref.path);
  return text;
}

export const isShown = (vault: LibraryState, card: string): boolean =>
  [...vault.maps.values()].some((map) => cardsShown(map).has(card));

/** Nobody will put what was deleted to use again. */
export const letGo = (vault: LibraryState, ref: ItemRef): unknown => vault.files.buried.delete(ref.path);

/** It is a file of its own, whatever id stands in it. */
export const noteOwnFile = (vault: LibraryState, ref: ItemRef): unknown => vault.files.copyOf.delete(ref.path);

export function forget(vault: LibraryState, ref: ItemRef): void {
  const items = itemsLike(vault, ref);
  const item = items.get(ref.key);
  if (item) vault.files.buried.set(ref.path, item);
  items.delete(ref.key);
  if (ref.kind === 'card') vault.heads.delete(ref.key);
  vault.files.mapDisk.delete(ref.key);
  vault.files.copyOf.delete(ref.path);
}

/** Follows a change that was made elsewhere to the item's file. */
export function reloadItem(vault: LibraryState, ref: ItemRef): Promise<void> {
  return vault.turns.take(ref.path, async () => {
    vault.noteMissed(ref.path, false);
    const before = vault.maps.get(ref.key);
    const text = await look(vault, ref);
    if (text !== null) {
      if (!before) return;
      return keepWritten(vault, ref, before, text);
    }
    const known = itemsLike(vault, ref).get(ref.key) ?? vault.files.buried.get(ref.path);
    if (!(await isGone(vault.fs, ref.path))) {
      vault.noteMissed(ref.path);
      vault.noteReadable(ref.path, known !== undefined || isKnown(vault, ref));
    } else if (known && ref.kind === 'card' && (await isStillShown(vault, ref.key))) await putBack(vault, ref, known);
    else if (isKnown(vault, ref)) {
      forget(vault, ref);
      vault.touch(ref.key);
    }
  });
}

/**
 * Another window may have put cards into another set, under their ids. They are here before the map shows them there, or
 * whoever writes in one would lose it from sight for a moment, and the cursor with it.
 */
async function lookAtMovedCards(vault: LibraryState, before: MindMap | undefined, now: MindMap): Promise<void> {
  if (!before) return;
  const [was, is] = [cardsShown(before), cardsShown(now)];
  const left = new Map([...was.difference(is)].map((key) => [baseName(key), key]));
  for (const key of left.size > 0 ? is.difference(was) : []) {
    const former = left.get(baseName(key));
    if (former === undefined) continue;
    // One that can't be read is tried again when its own change is heard of.
    if (!vault.cards.has(key)) await look(vault, itemOf('card', key), true).catch(() => {});
    vault.whereabouts.noteCard(former, key);
  }
}

/** A card stays where it was while somebody writes in it here, or the words would have no place. */
async function keepWritten(vault: LibraryState, ref: ItemRef, before: MindMap, text: string): Promise<void> {
  const now = vault.maps.get(ref.key);
  if (!now || now === before || vault.beingWritten.size === 0) return;
  const shown = new Set(vault.allMaps().flatMap((map) => [...cardsShown(map)]));
  const lost = cardsShown(before).intersection(vault.beingWritten).difference(shown);
  for (const key of lost) if (shown.has(vault.whereabouts.otherKey(key) ?? '')) lost.delete(key);
  const whole = withNodesOf(before, now, ({ card }) => lost.has(card));
  if (whole === now) return;
  vault.maps.set(ref.key, whole);
  const written = await writeOver(vault.fs, ref.path, textOf(ref, whole), text).catch(() => false);
  if (!written) vault.noteMissed(ref.path);
  else if (vault.mergeOnWrite) vault.files.mapDisk.set(ref.key, textOf(ref, whole));
}

/**
 * A card leaves the disk after the maps that showed it. When one still does, somebody hung it there while it was
 * deleted elsewhere.
 */
async function isStillShown(vault: LibraryState, card: string): Promise<boolean> {
  for (const [key, map] of [...vault.maps]) if (cardsShown(map).has(card)) await reloadItem(vault, itemOf('map', key));
  // Maps may show cards of other sets, and those may be gone as a whole.
  return isShown(vault, card) && !(await isGone(vault.fs, setFilePath(itemOf('card', card).set)));
}

/** Where a card is whose file is gone, if another window has put it into another set. */
export async function newHomeOf(vault: LibraryState, card: string): Promise<string | undefined> {
  // The maps tell.
  await isStillShown(vault, card);
  const now = vault.whereabouts.otherKey(card);
  return now !== undefined && vault.cards.has(now) ? now : undefined;
}

async function putBack(vault: LibraryState, ref: ItemRef, item: Item): Promise<void> {
  const text = textToWrite(vault, ref, item);
  noteWritten(vault, ref, item, text);
  const written = await writeOver(vault.fs, ref.path, text, null).catch(() => false);
  // Somebody else may have been quicker.
  if (!written) vault.noteMissed(ref.path);
}

/** Brings back the cards that the map shows although they were deleted, and gives them; `doubtful` ones may be. */
export async function reviveShown(vault: LibraryState, map: MindMap, doubtful?: ReadonlySet<string>): Promise<Card[]> {
  const revived: Card[] = [];
  for (const key of cardsShown(map)) {
    const ref = itemOf('card', key);
    if ((!vault.files.buried.has(ref.path) && !doubtful?.has(key)) || !itemAt(ref.path)) continue;
    const wasKnown = isKnown(vault, ref);
    await reloadItem(vault, ref);
    const card = vault.cards.get(key);
    if (card && !wasKnown) revived.push(card);
  }
  return revived;
}
