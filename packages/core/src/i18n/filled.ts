import { english } from '#english';
import { type Dictionary, dictionaries, getLang, inChinese, tx } from './translate.ts';

/** Recognises one source text whose placeholders were already filled; its captures are the values of `names`. */
interface FilledKey {
  re: RegExp;
  /** A quick look, since few of thousands fit. */
  begins: string;
  ends: string;
  key: string;
  names: string[];
  /** Whether its own words tell it from what others say. */
  isTelling: boolean;
}

const shortest = 4;
const TELLING = 10;
let built: { tables: Dictionary[]; lang: string; patterns: FilledKey[] } | undefined;

/** Words that a number chooses, as in `{n} {n|card|cards}`. */
const FORMS = /\{\w+\|([^{}]*)\}/;

const WIDE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu;

/**
 * Of a few common words, as in "{a} to {b}", nobody knows whose they are, nor whether they are a name. Few others write
 * curly quotes.
 */
function isTelling(text: string): boolean {
  const count = (signs: RegExp) => text.match(signs)?.length ?? 0;
  return count(/\p{L}/gu) + 2 * count(WIDE) + 3 * count(/[“”]/g) >= TELLING;
}

const escaped = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');

/** A part between placeholders: its text, and after it words of which one stands there. */
const literalOf = (text: string): string =>
  text
    .split(FORMS)
    .map((part, index) => (index % 2 === 0 ? escaped(part) : `(?:${part.split('|').map(escaped).join('|')})`))
    .join('');

function patternOf(key: string): FilledKey | null {
  const pieces = key.split(/\{(\w+)\}/);
  const names = pieces.filter((_, index) => index % 2 === 1);
  const literals = pieces.filter((_, index) => index % 2 === 0);
  if (names.length === 0 || literals.join('').length < shortest) return null;
  const begins = literals[0]!.split(FORMS)[0]!;
  const ends = literals.at(-1)!.split(FORMS).at(-1)!;
  try {
    const re = new RegExp(`^${literals.map(literalOf).join('([\\s\\S]*?)')}$`);
    const words = literals.flatMap((literal) => literal.split(FORMS).map((part) => part.split('|')[0]));
    return { re, begins, ends, key, names, isTelling: isTelling(words.join(' ')) };
  } catch {
    return null;
  }
}

/** Patterns for the current language's source texts with placeholders, so that a text filled in Chinese can still be translated. */
export function filledKeyPatterns(): FilledKey[] {
  const tables = dictionaries();
  if (built?.lang !== getLang() || tables.some((table, at) => table !== built?.tables[at])) {
    const keys = new Set(tables.flatMap(Object.keys));
    const patterns = [...keys].map(patternOf).filter((pattern) => pattern !== null);
    built = { tables, lang: getLang(), patterns };
  }
  return built.patterns;
}

/**
 * The text as `say` gives it, by the pattern that leaves least to its placeholders. A reason often stands at its end,
 * which `retell` is for.
 */
function refilled(
  patterns: readonly FilledKey[],
  text: string,
  retell: (reason: string) => string,
  say = tx,
): string | null {
  const matches = patterns.flatMap(({ re, begins, ends, key, names }) => {
    const values = text.startsWith(begins) && text.endsWith(ends) && re.exec(text)?.slice(1);
    return values ? [{ key, names, values, ends, filled: values.join('').length }] : [];
  });
  const [best] = matches.sort((a, b) => a.filled - b.filled);
  if (!best) return null;
  const { key, names, values, ends } = best;
  const last = ends === '' ? names.length - 1 : -1;
  const told = (value: string, at: number) => (at === last && isTelling(value) ? retell(value) : value);
  const given = names.map((name, at) => [name, told(values[at]!, at)] as const);
  return say(key, Object.fromEntries(given));
}

/** Source texts by what a language says for them. */
interface Spoken {
  own: Dictionary | undefined;
  whole: Map<string, string>;
  patterns: FilledKey[];
}

function spokenIn(own: Dictionary | undefined, texts: [key: string, said: string][]): Spoken {
  const whole = new Map<string, string>();
  const patterns: FilledKey[] = [];
  for (const [key, said] of texts) {
    const pattern = patternOf(said);
    if (pattern) patterns.push({ ...pattern, key });
    else whole.set(said, key);
  }
  return { own, whole, patterns };
}

let spoken: Spoken | undefined;

/** By their English, the source texts; also those that the language's pack names beside the Chinese: see `translated`. */
function spokenEnglish(own: Dictionary | undefined): Spoken {
  const noted = Object.keys(own ?? {}).flatMap((key): [string, string][] => {
    const note = /⟨([^⟨]*)⟩$/.exec(key)?.[1];
    return note ? [[key, note]] : [];
  });
  return spokenIn(own, [...Object.entries(english), ...noted]);
}

let ownWords: Spoken | undefined;

/**
 * The Chinese source of what this program says in its own language, from which each device can tell it in another one;
 * undefined where that is not known, and where it is Chinese already.
 */
export function sourceText(text: string): string | undefined {
  const [own] = dictionaries();
  if (!own) return undefined;
  if (ownWords?.own !== own) ownWords = spokenIn(own, Object.entries({ ...english, ...own }));
  const key = ownWords.whole.get(text);
  if (key !== undefined) return inChinese(key);
  const patterns = ownWords.patterns.filter((pattern) => pattern.isTelling);
  return refilled(patterns, text, (reason) => sourceText(reason) ?? reason, inChinese) ?? undefined;
}

function translatedEnglish(text: string, isOurs: boolean): string {
  if (getLang() === 'en' || getLang() === 'zh') return text;
  const own = dictionaries().find((table) => table !== english);
  if (!spoken || spoken.own !== own) spoken = spokenEnglish(own);
  const key = spoken.whole.get(text);
  if (key !== undefined) return tx(key);
  const patterns = spoken.patterns.filter((pattern) => isOurs || pattern.isTelling);
  return refilled(patterns, text, (reason) => translatedEnglish(reason, false)) ?? text;
}

/**
 * What the music engine says in English, in this page's own language where that is known. Chinese pages have no English
 * texts to find it by.
 */
export const fromEnglish = (text: string): string => translatedEnglish(text, true);

/** A text of a computer that speaks Chinese or English, in this page's own language. Others' words stay as they are. */
export function inOwnLanguage(text: string): string {
  if (getLang() === 'zh') return text;
  if (!/\p{Script=Han}/u.test(text)) return translatedEnglish(text, false);
  const known = refilled(filledKeyPatterns(), text, inOwnLanguage) ?? tx(text);
  return known === text ? translatedEnglish(text, false) : known;
}

/** A failure with what each device needs to tell it in its own language. */
export function withSource<Failure extends { message: string }>(failure: Failure): Failure & { source?: string } {
  const source = sourceText(failure.message);
  return source === undefined ? failure : { ...failure, source };
}

/** What a computer says in its own language, in this page's own; `source` is the Chinese that its `sourceText` gives. */
export function retold(text: string, source: unknown): string {
  if (typeof source !== 'string') return text;
  const own = inOwnLanguage(source);
  return getLang() === 'zh' || own !== source ? own : text;
}
