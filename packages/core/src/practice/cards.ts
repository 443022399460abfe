/*
 * Chooses the cards that practice should turn to next and judges whether their excerpts can be
 * shown as they are. weakestCards ranks by how many items a card has already, then by its place in
 * the prerequisite order. cardQuoteItem builds an item straight from a card, but only if
 * excerptUsable lets the excerpt through.
 */
import { type Card, cardKey } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import type { PrereqGraph } from './prerequisites.ts';
import type { PracticeItem } from './records.ts';

/** The cards that most need new items of a kind, those without any first. */
export function weakestCards(
  cards: readonly Card[],
  items: readonly PracticeItem[],
  graph: PrereqGraph,
  kind: PracticeItem['kind'],
  n: number,
): Card[] {
  const counts = new Map<string, number>();
  for (const item of items) {
    if (item.kind !== kind || item.type === 'quote') continue;
    // An item about several cards counts once for each of them.
    for (const card of item.cards) counts.set(card, (counts.get(card) ?? 0) + 1);
  }
  const places = new Map(graph.order.map((card, place) => [card, place]));
  return cards
    .filter((card) => card.excerpt || card.note || card.title)
    .map((card) => {
      const key = cardKey(card);
      // Cards that the graph doesn't place come after all placed ones with the same count.
      return { card, count: counts.get(key) ?? 0, place: places.get(key) ?? graph.order.length };
    })
    .sort((a, b) => a.count - b.count || a.place - b.place)
    .slice(0, n)
    .map(({ card }) => card);
}

const BOOK_TITLE = /^《[^》]{1,40}》$/u;
const HEADING = new RegExp(
  [
    '第\\s*[一二三四五六七八九十百千\\d]+\\s*[章节篇部卷回讲课]',
    '(?:chapter|section)\\s+\\d',
    'part\\s+(?:[ivx]+|\\d+)\\b',
    'appendix\\b',
    '附录',
    '§\\s*\\d',
    '\\d+(?:\\.\\d+)+\\s',
    '[一二三四五六七八九十]+[、．.]',
  ]
    .map((start) => `^${start}`)
    .join('|'),
  'iu',
);
const PUNCTUATION = /[。！？.!?；;：:，,]/;

/** Whether an excerpt says enough to be asked about: no heading, title or loose formula text. */
export function excerptUsable(card: Pick<Card, 'excerpt'>): boolean {
  const excerpt = card.excerpt ?? '';
  const text = excerpt
    .replace(/[*_`#>\\]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  // Headings are recognised by their start, so the length limit spares a full paragraph that
  // merely begins with "Chapter 3".
  if (!text || BOOK_TITLE.test(text) || (text.length < 40 && HEADING.test(text))) return false;
  if (/\$[^$]+\$/.test(excerpt)) return true;
  const letters = text.match(/\p{L}/gu)?.length ?? 0;
  // Short text needs punctuation to pass as a sentence: "光合作用" is refused, "水是极性分子。" is accepted.
  return letters >= text.length / 2 && (text.length >= 14 || PUNCTUATION.test(text));
}

/** A fragment that shows a card's own excerpt, if that is worth showing. */
export function cardQuoteItem(card: Card): PracticeItem | undefined {
  if (!card.excerpt || !excerptUsable(card)) return undefined;
  return {
    id: `quote-${card.id}`,
    kind: 'fragment',
    type: 'quote',
    topic: card.title || tx('原文'),
    prompt: card.excerpt,
    cards: [cardKey(card)],
    model: 'card',
    created: card.created,
  };
}
