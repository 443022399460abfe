import { isDeepStrictEqual } from 'node:util';
import {
  expandKey,
  LIB_FILE,
  type MapNode,
  mapToJson,
  parseCard,
  parseJson,
  parseMapJson,
  recordOf,
  SET_FILE,
} from '@lumivane/core/formats';
import { cardsShown, MOVES_FILE, mergeMap3, setOf, walkMapNodes, withNodesOf } from '@lumivane/core/library';
import { mergeSyncedFile } from '@lumivane/core/sync';

const CARD = /^([^/]+)\/cards\/([^/]+)\.md$/;
const MAP = /^[^/]+\/maps\/[^/]+\.map\.json$/;

/** A source, or a picture of cards. */
export const isDocument = (rel: string): boolean => /^[^/]+\/(?:sources|assets)\//.test(rel);
export const isMap = (rel: string): boolean => MAP.test(rel);
export const isSetFile = (rel: string): boolean => rel.endsWith(`/${SET_FILE}`);
/** By which the library finishes moves that were cut off. It means nothing to people. */
export const isJournal = (rel: string): boolean => rel.endsWith(`/${MOVES_FILE}`);
/** Many cards share these files, so that changes of both sides must stay. */
export const isShared = (rel: string): boolean => isMap(rel) || isSetFile(rel) || rel === LIB_FILE;

/** The card's key, by its file. */
export function cardAt(rel: string): string | null {
  const [, set, id] = CARD.exec(rel) ?? [];
  return set ? `${set}/${id}` : null;
}

/** Whether a card stands as it was made. */
export function isUnedited(bytes: Uint8Array): boolean {
  const card = parseCard(Buffer.from(bytes).toString(), '');
  return card !== null && (card.updated ?? card.created) === card.created;
}

/** The cards to which a card has links, and those that tell of what kind they are. Null when nobody can tell. */
export function linksIn(rel: string, bytes: Buffer): string[] | null {
  // Few cards have any, and to parse one takes long.
  if (!bytes.includes('links')) return [];
  const card = parseCard(bytes.toString(), setOf(rel));
  return card && (card.links?.flatMap(({ to, v }) => [to, v]) ?? []);
}

/** The source from which a card was cut before it was copied to another collection, or an empty text. */
export function originIn(rel: string, text: string): string {
  const origin = text.includes('origin') ? parseCard(text, setOf(rel))?.origin : undefined;
  return origin ? `${origin.set}/${origin.source}` : '';
}

const mapIn = (rel: string, bytes: Uint8Array) => parseMapJson(Buffer.from(bytes).toString(), setOf(rel));

const NAMED = /"card"\s*:\s*"([^"]+)"/g;

/** The cards on a map; of a damaged one, those that its text still names. */
export function cardsIn(rel: string, bytes: Uint8Array): { cards: ReadonlySet<string>; isWhole: boolean } {
  const map = mapIn(rel, bytes);
  if (map) return { cards: cardsShown(map), isWhole: true };
  const named = Buffer.from(bytes).toString().matchAll(NAMED);
  return { cards: new Set(Array.from(named, ([, card]) => expandKey(card!, setOf(rel)))), isWhole: false };
}

/** One content with what either side changed since `base`; the first's where both changed the same. */
export function mergedRecord(
  rel: string,
  first: Uint8Array,
  second: Uint8Array,
  base: Uint8Array,
): { data: Uint8Array; whole: boolean } | null {
  const merged = mergeSyncedFile(rel, first, second, false, base);
  if (merged === null || merged instanceof Uint8Array) return merged && { data: merged, whole: true };
  return isMap(rel) ? { data: merged.data, whole: false } : null;
}

/** The map with places for these cards where the present one has them. */
export function withPlaces(rel: string, map: Uint8Array, present: Uint8Array, cards: ReadonlySet<string>): Uint8Array {
  const [next, now] = [mapIn(rel, map), mapIn(rel, present)];
  if (!next || !now) return map;
  const whole = withNodesOf(now, next, ({ card }) => cards.has(card));
  return whole === next ? map : Buffer.from(mapToJson(whole));
}

/** The map without these cards, which leave their places to what hangs below them. Its centre stays. */
export function withoutCards(
  rel: string,
  bytes: Uint8Array,
  cards: ReadonlySet<string>,
): { data: Uint8Array; centre: string } | null {
  const map = mapIn(rel, bytes);
  if (!map) return null;
  const gone: MapNode[] = [];
  walkMapNodes(map, (node) => {
    if (node !== map.root && cards.has(node.card)) gone.push({ ...node, children: [] });
  });
  const centre = map.root.card;
  if (gone.length === 0) return { data: bytes, centre };
  const bare = { ...map, root: { ...map.root, children: [] }, floats: [] };
  const rest = mergeMap3({ ...bare, root: { ...bare.root, children: gone } }, bare, map);
  return { data: Buffer.from(mapToJson(rest)), centre };
}

/** Whether a map differs in nothing but how it shows these cards. */
export function isOnlyArranged(rel: string, one: Uint8Array, other: Uint8Array, cards: ReadonlySet<string>): boolean {
  const [first, second] = [one, other].map((bytes) => withoutCards(rel, bytes, cards)?.data);
  return !!first && !!second && Buffer.compare(first, second) === 0;
}

/** Whether a collection's file differs in nothing but when it was last looked at. */
export function isOnlyOpened(one: Uint8Array, other: Uint8Array): boolean {
  const [first, second] = [one, other].map((bytes) => recordOf(parseJson(Buffer.from(bytes).toString())));
  return isDeepStrictEqual({ ...first, opened: '' }, { ...second, opened: '' });
}
