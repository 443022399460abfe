/*
 * What agents know of cards, so that none replaces what others have written since it looked.
 */
import { type Card, cardKey, WORD_FIELDS } from '@lumivane/core/formats';

const WRITTEN = [...WORD_FIELDS, 'tags', 'parts'] as const;
const REPLACED = [...WRITTEN, 'color'] as const;
export type Replaced = (typeof REPLACED)[number];

/** By conversation and card: the card as it was read or written, then as the conversation has proposed it since. */
const known = new Map<string, Map<string, Card[]>>();
/** Stands for all agents. Who hasn't read a card itself is held to what the last of them knew. */
const ANYBODY = '';
/** They may have read cards before this window was open, and must read again what they want to replace. */
const forgetful = new Set<string>();

function note(reader: string, versions: Card[]): void {
  const cards = known.get(reader) ?? new Map<string, Card[]>();
  known.set(reader, cards.set(cardKey(versions[0]!), versions));
}

const versionsOf = (reader: string, card: Card): Card[] | undefined => known.get(reader)?.get(cardKey(card));

/** A field as it is read; of merged parts only their words. */
const wordsIn = ({ parts = [], ...card }: Card, field: Replaced): string =>
  field === 'parts' ? JSON.stringify(parts.map(({ excerpt = '' }) => excerpt)) : String(card[field] ?? '');

const isIn = (versions: Card[], card: Card, field: Replaced): boolean =>
  versions.some((version) => wordsIn(version, field) === wordsIn(card, field));

/** The card with these fields as the reader last knew them. */
const withFormer = (card: Card, former: Card | undefined, fields: readonly Replaced[]): Card => ({
  ...card,
  ...Object.fromEntries(fields.map((field) => [field, former?.[field]])),
});

/** The card as the reader may take it to be, as far as this window knows. */
function heldTo(reader: string, card: Card): Card[] | undefined {
  const others = forgetful.has(reader) ? [withFormer(card, undefined, REPLACED)] : versionsOf(ANYBODY, card);
  return versionsOf(reader, card) ?? others;
}

/** `unread` fields were changed by others, and stay as the reader last knew them. */
export function noteKnownCard(reader: string, card: Card | undefined, unread: readonly Replaced[] = []): void {
  if (!card) return;
  const [former] = heldTo(reader, card) ?? [];
  for (const who of new Set([reader, ANYBODY])) note(who, [withFormer(card, former, unread)]);
}

export const noteProposedCard = (reader: string, before: Card, after: Card): void =>
  note(reader, [...(versionsOf(reader, after) ?? [before]), after]);

/** The fields of a card that have changed since the reader knew it. */
export function newsIn(reader: string, card: Card): Replaced[] {
  const versions = heldTo(reader, card) ?? [card];
  return REPLACED.filter((field) => !isIn(versions, card, field));
}

/** The card without what others wrote since the reader read it, so that a proposal can't overwrite that unseen. */
export function asKnown(reader: string, card: Card): Card {
  const versions = versionsOf(reader, card) ?? [card];
  const unread = WRITTEN.filter((field) => !isIn(versions, card, field));
  return unread.length > 0 ? withFormer(card, versions[0], unread) : card;
}

export const noteForgotten = (reader: string): void => void forgetful.add(reader);

/** All that a conversation knows, by the cards' keys. */
export const knownBy = (reader: string): ReadonlyMap<string, Card[]> => known.get(reader) ?? new Map<string, Card[]>();

/** Goes on with what a conversation knew in another window. All else it must read again before it replaces it. */
export function recallCards(reader: string, cards: Record<string, string>): void {
  noteForgotten(reader);
  for (const versions of Object.values(cards)) note(reader, JSON.parse(versions));
}

export const forgetKnownCards = (reader: string): void => void known.delete(reader);
