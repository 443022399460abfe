/*
 * Searches cards by words, set, tag and source, and hands searches of the notes on to
 * searchNotesText. The card search narrows by the cheap conditions first, then sorts what is left
 * into title matches and other matches, so that title matches lead the answer.
 */
import type { Card } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { foldName } from '@lumivane/core/library';
import type { SearchMode } from '@lumivane/core/semantic';
import { searchNotesText } from '../../../library/search/index.ts';
import { learnPairs, mayHold, someText } from '../card-pairs.ts';
import { type Args, library, setName } from '../library.ts';
import { givenSet } from '../lookups.ts';
import { cardBrief } from '../texts.ts';
import { countArg, cut, firstOf, lines, textArg } from '../wording.ts';

const DEFAULT_LIMIT = 20;
const MOST_RESULTS = 200;
const BEFORE = 40;
const PASSAGE = 160;

/**
 * Zero, negative numbers and words give no count and fall back to 20; 500 is held to 200.
 */
const limitOf = ({ limit }: Args): number => Math.min(countArg(limit) ?? DEFAULT_LIMIT, MOST_RESULTS);

/** Gives a test for texts that hold the word. Some systems write accents and Korean syllables in parts. */
function holds(word: string): (text: string) => boolean {
  const forms = new Set([word.normalize('NFC'), word.normalize('NFD')]);
  // Signs with a meaning in patterns are escaped, so c++ is searched as written. Without the g
  // flag the pattern keeps no position between texts, which lets one test serve many cards.
  const pattern = new RegExp(Array.from(forms, (form) => form.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&')).join('|'), 'i');
  return (text) => pattern.test(text);
}

/** The text around a place in it. */
export function passage(text: string, at: number): string {
  const from = Math.max(0, at - BEFORE);
  // A match at 100 starts the passage at 60 with a mark before it; one at 30 starts at 0 without.
  // Twice the length is taken because cut folds runs of spaces, and toWellFormed mends a character
  // that the slice split in half.
  return (from > 0 ? '…' : '') + cut(text.slice(from, from + 2 * PASSAGE).toWellFormed(), PASSAGE);
}

const inSet = (set: string): string => mt(`（集合 ${setName(set)}）`, ` (collection ${setName(set)})`);

function cardLine(card: Card, withSet: boolean): string {
  const text = cardBrief(card) || cut(card.note ?? '', 70);
  return `- card:${card.id} ${text}${card.tags.map((tag) => ` #${tag}`).join('')}${withSet ? inSet(card.set) : ''}`;
}

/** The cards that meet all conditions: `query`, `set`, `tag` and `source`. */
export function findCardsText(args: Args): string {
  const set = givenSet(args.set);
  const asked = textArg(args.query).split(/\s+/).filter(Boolean);
  const words = asked.map(holds);
  const mayBeFound = mayHold(asked);
  const tag = foldName(textArg(args.tag).replace(/^#/, ''));
  const source = textArg(args.source) ? holds(textArg(args.source)) : undefined;
  const inTitle: Card[] = [];
  const elsewhere: Card[] = [];
  const cards = asked.length > 0 ? library().cards.values() : (library().known.allCards() as Card[]);
  for (const card of cards) {
    if (set !== undefined && card.set !== set) continue;
    if (tag && !card.tags.some((one) => foldName(one) === tag)) continue;
    if (source && ![card, ...(card.parts ?? [])].some((piece) => source(piece.source ?? ''))) continue;
    if (!mayBeFound(card)) continue;
    // Without a query there are no words, so every is true and the cards keep their order in this
    // one list.
    if (words.every((word) => word(card.title ?? ''))) inTitle.push(card);
    else if (words.every((word) => someText(card, word))) elsewhere.push(card);
  }
  // Not awaited: the answer does not wait for the learning.
  if (asked.length > 0) void learnPairs(library().cards.values());
  const found = inTitle.concat(elsewhere);
  if (found.length === 0)
    return mt(
      '没有符合条件的卡片。可以少写几个词，或用 app_search_notes。',
      'No card matches. Try fewer words, or app_search_notes.',
    );

  // The full count goes to firstOf below: with 35 found and a limit of 20, it adds that 15 more
  // are not listed.
  const listed = found.slice(0, limitOf(args)).map((card) => cardLine(card, set === undefined));
  return lines(
    mt(`找到 ${found.length} 张卡片：`, `${found.length} card(s) found:`),
    ...firstOf(listed, MOST_RESULTS, found.length),
  );
}

const MODES: SearchMode[] = ['hybrid', 'semantic', 'keyword'];

export async function searchNotes(args: Args): Promise<string> {
  const query = textArg(args.query);
  if (!query) throw new Error(tx('查询为空'));
  // A missing limit or an unknown mode is passed as undefined, which leaves the choice to
  // searchNotesText.
  return searchNotesText(query, {
    set: givenSet(args.set),
    k: Number.isFinite(Number(args.limit ?? Number.NaN)) ? Number(args.limit) : undefined,
    mode: MODES.find((mode) => mode === args.mode),
  });
}
