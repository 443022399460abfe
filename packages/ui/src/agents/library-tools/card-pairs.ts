/*
 * Which pairs of neighbouring letters each card has. To read a large library's texts takes longer than all else in a
 * search, and most cards without a word needn't be read: they lack one of its pairs.
 */
import { type Card, WORD_FIELDS } from '@lumivane/core/formats';

/** The pairs of a card are a Bloom filter of so many bits. */
const BITS = 2048;
/** Milliseconds for which the page is held up at once. */
const AT_ONCE = 3;

/** Cards never change in place. */
const known = new WeakMap<Card, Uint32Array>();
/** How many of the known cards have each bit. */
const counts = new Uint32Array(BITS);
let total = 0;
let learning: Promise<void> | undefined;

/** Where a search looks for its words. It has looked at the title before. */
const fields = [...WORD_FIELDS.filter((field) => field !== 'title'), 'title'] as const;

/** Whether any text that is searched for words passes the test. */
export const someText = (card: Card, test: (text: string) => boolean): boolean =>
  fields.some((field) => test(card[field] ?? '')) ||
  card.tags.some((tag) => test(tag)) ||
  (card.parts?.some(({ excerpt }) => test(excerpt ?? '')) ?? false);

/** The same for all letters that a search without regard to case takes for one another. */
function fold(letter: number): number {
  if (letter < 0x80) return letter | 0x20;
  // Chinese and Japanese have no case.
  return letter >= 0x2e80 && letter < 0xa640 ? letter : 0;
}

const has = (pairs: Uint32Array, bit: number): boolean => ((pairs[bit >>> 5]! >>> bit) & 1) === 1;

/** Adds the pairs of a text, and gives the bits that are new. */
function addPairs(pairs: Uint32Array, text: string): number[] {
  const added: number[] = [];
  let before = fold(text.charCodeAt(0));
  for (let at = 1; at < text.length; at++) {
    const letter = fold(text.charCodeAt(at));
    const bit = Math.imul((before << 16) | letter, 0x9e3779b1) >>> 21;
    before = letter;
    if (has(pairs, bit)) continue;
    pairs[bit >>> 5]! |= 1 << bit;
    added.push(bit);
  }
  return added;
}

/** The parts of a word between letters that a text may hold as several, such as accented ones. */
const wholeLetters = (word: string): string[] =>
  Array.from(word.normalize('NFC'), (letter) => (letter.normalize('NFD') === letter ? letter : ' '))
    .join('')
    .split(' ');

/** Gives a quick test that only cards without one of the words fail. Cards that are not known yet pass. */
export function mayHold(words: readonly string[]): (card: Card) => boolean {
  const pairs = new Uint32Array(BITS / 32);
  // What most cards have rules out too few to be worth a look.
  const rare = words
    .flatMap(wholeLetters)
    .flatMap((part) => addPairs(pairs, part))
    .filter((bit) => counts[bit]! < total / 2)
    .sort((one, other) => counts[one]! - counts[other]!);
  if (rare.length === 0) return () => true;
  return (card) => {
    const found = known.get(card);
    return !found || rare.every((bit) => has(found, bit));
  };
}

async function learn(cards: Iterable<Card>): Promise<void> {
  let until = 0;
  for (const card of cards) {
    if (performance.now() >= until) {
      await new Promise((done) => setTimeout(done));
      until = performance.now() + AT_ONCE;
    }
    if (known.has(card)) continue;
    const pairs = new Uint32Array(BITS / 32);
    someText(card, (text) => {
      for (const bit of addPairs(pairs, text)) counts[bit]!++;
      return false;
    });
    known.set(card, pairs);
    total++;
  }
}

/** Gets to know the cards little by little, for the searches to come. */
export function learnPairs(cards: Iterable<Card>): Promise<void> {
  learning ??= learn(cards).finally(() => {
    learning = undefined;
  });
  return learning;
}
