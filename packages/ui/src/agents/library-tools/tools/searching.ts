import type { Card } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { decodeText } from '@lumivane/core/text';
import { type Args, library, setName, setOf } from '../library.ts';
import { givenSet } from '../lookups.ts';
import { cardBrief } from '../texts.ts';
import { countArg, cut, firstOf, lines, requiredArg, textArg } from '../wording.ts';

const DEFAULT_LIMIT = 20;
const MOST_RESULTS = 200;
const FILES_AT_ONCE = 16;
const BEFORE = 40;
const PASSAGE = 160;

const limitOf = ({ limit }: Args): number => Math.min(countArg(limit) ?? DEFAULT_LIMIT, MOST_RESULTS);

const pattern = (word: string): RegExp => new RegExp(word.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&'), 'i');

const holds = (card: Card, word: RegExp): boolean =>
  word.test(card.title ?? '') ||
  word.test(card.excerpt ?? '') ||
  word.test(card.note) ||
  card.tags.some((tag) => word.test(tag)) ||
  (card.parts?.some(({ excerpt }) => word.test(excerpt ?? '')) ?? false);

const bodyOf = ({ excerpt, parts = [], note, tags }: Card): string =>
  lines(excerpt, ...parts.map((part) => part.excerpt), note, tags.map((tag) => `#${tag}`).join(' '));

/** The text around a place in it. */
export function passage(text: string, at: number): string {
  const from = Math.max(0, at - BEFORE);
  return (from > 0 ? '…' : '') + cut(text.slice(from, from + 2 * PASSAGE).toWellFormed(), PASSAGE);
}

const inSet = (set: string): string => mt(`（集合 ${setName(set)}）`, ` (collection ${setName(set)})`);

function cardLine(card: Card, withSet: boolean): string {
  const text = cardBrief(card) || cut(card.note, 70);
  return `- card:${card.id} ${text}${card.tags.map((tag) => ` #${tag}`).join('')}${withSet ? inSet(card.set) : ''}`;
}

/** The cards that meet all conditions: `query`, `set`, `tag` and `source`. */
export function findCardsText(args: Args): string {
  const set = givenSet(args.set);
  const words = textArg(args.query).split(/\s+/).filter(Boolean).map(pattern);
  const tag = textArg(args.tag).replace(/^#/, '').toLowerCase();
  const source = textArg(args.source) ? pattern(textArg(args.source)) : undefined;
  const found: Card[] = [];
  for (const card of library().cards.values()) {
    if (set !== undefined && card.set !== set) continue;
    if (tag && !card.tags.some((one) => one.toLowerCase() === tag)) continue;
    if (source && ![card, ...(card.parts ?? [])].some((piece) => source.test(piece.source ?? ''))) continue;
    if (words.every((word) => holds(card, word))) found.push(card);
  }
  if (found.length === 0)
    return mt(
      '没有符合条件的卡片。可以少写几个词，或用 app_search_notes。',
      'No card matches. Try fewer words, or app_search_notes.',
    );

  const inTitle = ({ title = '' }: Card) => words.every((word) => word.test(title));
  const shown = [...found.filter(inTitle), ...found.filter((card) => !inTitle(card))].slice(0, limitOf(args));
  const listed = shown.map((card) => cardLine(card, set === undefined));
  return lines(
    mt(`找到 ${found.length} 张卡片：`, `${found.length} card(s) found:`),
    ...firstOf(listed, MOST_RESULTS, found.length),
  );
}

/** The words of a query. Chinese has no blanks between them, so its phrases also count by their words. */
function wordsOf(query: string): string[] {
  const phrases = query.split(/\s+/);
  const segments = [...new Intl.Segmenter('zh', { granularity: 'word' }).segment(query)];
  const inner = segments
    .filter(({ isWordLike, segment }) => isWordLike && segment.length > 1)
    .map(({ segment }) => segment);
  return [...new Set([...phrases, ...inner].map((word) => word.toLowerCase()))];
}

interface Hit {
  /** For each word 2 when the title holds it, 1 when only the text does, else 0. */
  weights: number[];
  line(): string;
}

function match(words: RegExp[], title: string, body: string, heading: () => string): Hit[] {
  const places = words.map((word) => body.search(word));
  const weights = words.map((word, at) => (word.test(title) ? 2 : Number(places[at] !== -1)));
  if (!weights.some(Boolean)) return [];
  const first = places.find((place) => place !== -1);
  const text = first === undefined ? '' : `\n  ${passage(body, first)}`;
  return [{ weights, line: () => heading() + text }];
}

async function sourceHits(source: SourceEntry, words: RegExp[]): Promise<Hit[]> {
  const { set, path, name, kind } = source;
  const isText = kind === 'md' || kind === 'text';
  const bytes =
    isText &&
    (await library()
      .readSource(set, path)
      .catch(() => null));
  return match(words, name, bytes ? decodeText(bytes) : '', () => mt('- 原文 ', '- source ') + name + inSet(set));
}

export async function searchNotes(args: Args): Promise<string> {
  const vault = library();
  const set = givenSet(args.set);
  const words = wordsOf(requiredArg(args.query, 'query')).map(pattern);
  const cards = vault.allCards().filter((card) => set === undefined || card.set === set);
  const sources = (set === undefined ? [...vault.sets.values()] : [setOf(set)]).flatMap((one) => one.sources);

  const hits = cards
    .filter((card) => words.some((word) => holds(card, word)))
    .flatMap((card) => match(words, card.title ?? '', bodyOf(card), () => cardLine(card, true)));
  for (let at = 0; at < sources.length; at += FILES_AT_ONCE) {
    const batch = sources.slice(at, at + FILES_AT_ONCE).map((source) => sourceHits(source, words));
    hits.push(...(await Promise.all(batch)).flat());
  }
  if (hits.length === 0)
    return mt(
      '没有找到。搜索是按词匹配的：试试别的说法或另一种语言。',
      'Nothing found. The search matches words: try other wordings, or another language.',
    );

  // Inverse document frequency: a rare word says more than a common one.
  const total = cards.length + sources.length;
  const rarity = words.map((_, at) => Math.log(1 + total / (1 + hits.filter(({ weights }) => weights[at]).length)));
  const ranked = hits
    .map((hit) => ({ hit, score: hit.weights.reduce((sum, weight, at) => sum + weight * rarity[at]!, 0) }))
    .sort((a, b) => b.score - a.score)
    .slice(0, limitOf(args));
  return lines(
    mt(`找到 ${hits.length} 条，最相关的在前：`, `${hits.length} result(s), best first:`),
    ...firstOf(
      ranked.map(({ hit }) => hit.line()),
      MOST_RESULTS,
      hits.length,
    ),
  );
}
