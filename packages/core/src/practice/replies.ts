/*
 * Turns the model's replies into grades and practice items, trusting nothing about their form.
 * Text is first stripped of its fence and parsed, if need be from the outermost brackets only. A
 * grade that can't be read throws, whereas a bad entry in a list is dropped and the rest kept.
 * Fragments and questions share `itemsOfKind`, which checks type and origin before the reader of
 * each kind adds its own fields.
 */
import { type Card, cardKey, isRecord, type JsonRecord, parseJson } from '../formats/index.ts';
import { tx } from '../i18n/index.ts';
import { repairJsonEscapes } from '../math/index.ts';
import { isPicked, rightOption } from './answers.ts';
import type { Grade, Passage, PracticeItem } from './records.ts';

const FRAGMENT_TYPES = ['insight', 'story', 'contrast', 'pitfall', 'puzzle'] as const;
const QUESTION_TYPES = ['judge', 'choice', 'fill', 'short'] as const;

const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
/**
 * Entries that aren't strings become empty and are filtered out with the blank ones.
 */
const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(textOf).filter(Boolean) : []);
/**
 * Spreading the string cuts by code points, so a character made of two UTF-16 units is never
 * split.
 */
export const cut = (text: string, length: number): string =>
  text.length <= length ? text : [...text].slice(0, length).join('');

const unfenced = (reply: string): string =>
  reply
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/```$/, '');
const parse = (text: string): unknown => parseJson(repairJsonEscapes(text));
/**
 * Takes everything from the first opening to the last closing bracket, which drops a sentence
 * before or after the JSON. Without a closing bracket the slice is empty.
 */
const between = (text: string, open: string, close: string): unknown =>
  parse(text.slice(Math.max(0, text.indexOf(open)), text.lastIndexOf(close) + 1));

export function parseJsonArray(reply: string): unknown[] {
  const text = unfenced(reply);
  const whole = parse(text);
  // An array wrapped in an object is found as well: `{"note":"x","items":[1],"more":[2]}` gives
  // `[1]`, the first array among the values.
  const list = (isRecord(whole) ? Object.values(whole) : [whole]).find(Array.isArray) ?? between(text, '[', ']');
  if (!Array.isArray(list)) throw new Error(tx('模型没有返回合法的 JSON'));
  return list;
}

const noGrade = () => new Error(tx('批改结果不是合法的 JSON'));

function gradeRecord(reply: string): JsonRecord {
  const text = unfenced(reply);
  // Both readings are tried in turn, since a whole reply may parse to something that isn't a
  // record.
  const found = [parse(text), between(text, '{', '}')].find(isRecord);
  if (!found) throw noGrade();
  return found;
}

export function parseGrade(reply: string): Grade {
  const given = gradeRecord(reply);
  const verdict = given.verdict === 'correct' || given.verdict === 'partial' ? given.verdict : 'wrong';
  // A model that gives 60 of 100 points, or 6 of 10, would otherwise give full marks.
  const isShare = typeof given.score === 'number' && given.score < 2;
  // A score of 1.4 still passes as a share and is cut to 1 below; 60 gives way to the value of the
  // verdict. Negative scores end at 0.
  const score = isShare ? (given.score as number) : { correct: 1, partial: 0.5, wrong: 0 }[verdict];
  const category = textOf(given.category);
  return {
    verdict,
    score: Math.min(1, Math.max(0, score)),
    ...(category && { category }),
    feedback: textOf(given.feedback) || tx('（没有讲解）'),
  };
}

/** The answer to `fillSamePrompt`. */
export function parseSame(reply: string): boolean {
  const { same } = gradeRecord(reply);
  // The string "true" or a "maybe" is no verdict, so it throws instead of counting as a no.
  if (typeof same !== 'boolean') throw noGrade();
  return same;
}

export function quoteItemsFrom(entries: readonly unknown[], offered: readonly Card[], model: string): PracticeItem[] {
  const unused = new Map(offered.map((card) => [cardKey(card), card]));
  const created = new Date().toISOString();
  return entries.filter(isRecord).flatMap((entry): PracticeItem | [] => {
    const key = textOf(entry.card);
    const card = unused.get(key);
    if (!card) return [];
    // The card is used up before its entry is checked, so a later entry for it is ignored even if
    // this one turns out too short.
    unused.delete(key);
    // The id comes from the card, so making the quote again gives the same id.
    const common = { id: `quote-${card.id}`, kind: 'fragment' as const, type: 'quote', cards: [key], model, created };
    const skip = textOf(entry.skip);
    // A refusal still yields an item, with an empty prompt and the reason as its topic, so it
    // stays on record that the card was dealt with.
    if (skip) return { ...common, topic: cut(skip, 30), prompt: '', skip: true };
    const prompt = textOf(entry.prompt);
    if (prompt.length < 10) return [];
    const quote = cut(textOf(entry.quote), 240);
    const topic = cut(textOf(entry.topic), 20) || card.title || tx('原文');
    return { ...common, topic, prompt, ...(quote && { quote }) };
  });
}

/** How the prompt and the reply name the offered passage at an index. */
export const passageName = (index: number): string => `S${index + 1}`;

/** What an entry is made from; nothing when it names neither a known card nor an offered passage. */
function originOf(entry: JsonRecord, known: ReadonlySet<string>, passages: readonly Passage[]) {
  // Unknown and repeated keys go, but the order stays, so the first known card becomes the main
  // one.
  const cards = [...new Set(textsOf(entry.cards))].filter((key) => known.has(key));
  const passage = passages.find((_, index) => passageName(index) === textOf(entry.source));
  // A valid passage is enough by itself, and `cards` may then be empty; without one, at least one
  // known card is needed.
  if (!passage) return cards.length > 0 ? { cards } : undefined;
  return { cards, source: { path: passage.path, unit: passage.unit, label: passage.label } };
}

export type ItemsFrom = (
  entries: readonly unknown[],
  knownCards: ReadonlySet<string>,
  model: string,
  makeId: () => string,
  passages: readonly Passage[],
) => PracticeItem[];

/** `read` gives an entry's own fields, or nothing when it is unusable. */
function itemsOfKind(
  kind: PracticeItem['kind'],
  types: readonly string[],
  read: (entry: JsonRecord, item: Pick<PracticeItem, 'type' | 'prompt'>) => Partial<PracticeItem> | undefined,
): ItemsFrom {
  return (entries, known, model, makeId, passages) => {
    const created = new Date().toISOString();
    return entries.filter(isRecord).flatMap((entry) => {
      const item = { type: textOf(entry.type), prompt: textOf(entry.prompt) };
      const origin = originOf(entry, known, passages);
      // The chain stops at the first failure, so `read` sees only entries with a known type and
      // origin. An empty object from `read` still counts as usable.
      const own = origin && types.includes(item.type) && read(entry, item);
      if (!own) return [];
      return {
        id: makeId(),
        kind,
        topic: textOf(entry.topic) || tx('卡片'),
        ...item,
        ...origin,
        ...own,
        model,
        created,
      };
    });
  };
}

export const fragmentItemsFrom = itemsOfKind('fragment', FRAGMENT_TYPES, (entry, { prompt }) => {
  // Hook and quote are optional extras, but a text under 20 characters drops the whole fragment.
  if (prompt.length < 20) return undefined;
  const hook = cut(textOf(entry.hook), 40);
  const quote = cut(textOf(entry.quote), 240);
  return { ...(hook && { hook }), ...(quote && { quote }) };
});

/** A question without an answer that can be checked is left out. */
export const questionItemsFrom = itemsOfKind('question', QUESTION_TYPES, (entry, item) => {
  if (!item.prompt) return undefined;
  const explain = textOf(entry.explain);
  const hints = textsOf(entry.hints).slice(0, 3);
  // A missing or unknown tier falls back to the middle one.
  const tier = entry.tier === 'Q' || entry.tier === 'Z' ? entry.tier : 'P';
  const common = { tier, ...(explain && { explain }), ...(hints.length > 0 && { hints }) } as const;
  if (!isPicked(item)) {
    // A number becomes a string before the test for emptiness, so an answer of 0 is kept as "0".
    const answer = typeof entry.answer === 'number' ? String(entry.answer) : textOf(entry.answer);
    return answer ? { ...common, answer } : undefined;
  }
  if (item.type === 'judge') {
    // 1 could mean "true" as well as the second option.
    if (/^\d$/.test(String(entry.answer))) return undefined;
    // Index 0 stands for true, so "False" gives index 1 and is stored as `false`.
    const right = rightOption({ ...item, answer: entry.answer });
    return right === undefined ? undefined : { ...common, answer: right === 0 };
  }
  const options = Array.isArray(entry.options) ? entry.options.map((option) => String(option).trim()) : [];
  const answer = rightOption({ ...item, options, answer: entry.answer });
  // Needs two to eight options and no blank one. Blanks aren't filtered out beforehand, because
  // that would shift the index the answer refers to.
  const usable = answer !== undefined && options.length >= 2 && options.length <= 8 && options.every(Boolean);
  return usable ? { ...common, options, answer } : undefined;
});
