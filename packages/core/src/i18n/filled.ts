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
  /** For each of them, whether a text of its own may stand there: nothing follows it on its line. */
  isOpen: boolean[];
  /** A Chinese word or less, which tells something only where the text is known to be ours. */
  isShort: boolean;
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
  const own = literals.join('');
  if (names.length === 0 || own.length + 2 * (own.match(WIDE)?.length ?? 0) < shortest) return null;
  const begins = literals[0]!.split(FORMS)[0]!;
  const ends = literals.at(-1)!.split(FORMS).at(-1)!;
  try {
    const re = new RegExp(`^${literals.map(literalOf).join('([\\s\\S]*?)')}$`);
    const words = literals.flatMap((literal) => literal.split(FORMS).map((part) => part.split('|')[0]));
    const isOpen = literals.slice(1).map((next) => next === '' || next.startsWith('\n'));
    const isShort = own.length < shortest;
    return { re, begins, ends, key, names, isOpen, isShort, isTelling: isTelling(words.join(' ')) };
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
 * The text as `say` gives it, by the pattern that leaves least to its placeholders. A reason often stands at the end of
 * its line, which `retell` is for.
 */
function refilled(
  patterns: readonly FilledKey[],
  text: string,
  retell: (reason: string) => string,
  say = tx,
): string | null {
  const near = patterns.filter(({ begins, ends }) => text.startsWith(begins) && text.endsWith(ends));
  const matches = near.flatMap(({ re, key, names, isOpen }) => {
    const values = re.exec(text)?.slice(1);
    return values ? [{ key, names, values, isOpen, filled: values.join('').length }] : [];
  });
  const [best] = matches.sort((a, b) => a.filled - b.filled);
  if (!best) return null;
  const { key, names, values, isOpen } = best;
  const told = (value: string, at: number) => (isOpen[at] && isTelling(value) ? retell(value) : value);
  const given = names.map((name, at) => [name, told(values[at]!, at)] as const);
  return say(key, Object.fromEntries(given));
}

/** Source texts by what a language says for them. */
interface Spoken {
  own: Dictionary | undefined;
  whole: Map<string, string>;
  patterns: FilledKey[];
  telling: FilledKey[];
}

function spokenIn(own: Dictionary | undefined, texts: [key: string, said: string][]): Spoken {
  const whole = new Map<string, string>();
  const patterns: FilledKey[] = [];
  for (const [key, said] of texts) {
    const pattern = patternOf(said);
    if (pattern) patterns.push({ ...pattern, key });
    else whole.set(said, key);
  }
  return { own, whole, patterns, telling: patterns.filter((pattern) => pattern.isTelling) };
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
 * undefined where that is not known, and where it is Chinese already. `isOurs`: nobody else has written it.
 */
export function sourceText(text: string, isOurs = false): string | undefined {
  const [own] = dictionaries();
  if (!own) return undefined;
  if (ownWords?.own !== own) ownWords = spokenIn(own, Object.entries({ ...english, ...own }));
  const key = ownWords.whole.get(text);
  if (key !== undefined) return inChinese(key);
  const patterns = isOurs ? ownWords.patterns : ownWords.telling;
  return (
    refilled(patterns, text, (reason) => sourceOfParts(reason, QUOTING.test(reason)) ?? reason, inChinese) ?? undefined
  );
}

/** Longer ones are data, which nobody has to look through for words. */
const MOST_LINES = 100;

type SayPart = (part: string, isOurs: boolean) => string | undefined;

/**
 * Says what `say` knows of a text: the longest part from each line on, else that line, or what stands there between
 * dots. Undefined where it knows nothing.
 */
function byParts(text: string, isOurs: boolean, say: SayPart): string | undefined {
  const whole = say(text, isOurs);
  if (whole !== undefined) return whole;
  const lines = text.split('\n');
  if (lines.length > MOST_LINES) return undefined;
  const told: string[] = [];
  for (const [at, line] of lines.entries()) {
    const rest = at > 0 && at < lines.length - 1 ? say(lines.slice(at).join('\n'), false) : undefined;
    if (rest !== undefined) return [...told, rest].join('\n');
    told.push(lineByParts(line, isOurs, say, lines.length === 1));
  }
  const result = told.join('\n');
  return result === text ? undefined : result;
}

/** What is done to something that is named, as in: Tap “Send”. */
const QUOTING = /^[^:：\n“„«「]+[“„«「]/;

/** The number of a step, and the mark of one that may not be undone. */
const STEP = /^(?:⚠ )?(?:\d+\. )?/;

/** `isKnown`: the line as a whole says nothing. */
function lineByParts(line: string, isOurs: boolean, say: SayPart, isKnown: boolean): string {
  const [mark] = STEP.exec(line)!;
  const step = line.slice(mark.length);
  const told = isKnown && mark === '' ? undefined : say(step, isOurs || mark !== '');
  if (told !== undefined) return mark + told;
  const parts = step.split(' · ');
  return parts.length === 1 ? line : mark + parts.map((part) => say(part, isOurs) ?? part).join(' · ');
}

/** As `sourceText`, for what is put together from several texts. Unless all `isOurs`, it may hold others' words too. */
export const sourceOfParts = (text: string, isOurs = false): string | undefined =>
  byParts(text, isOurs, (part, mayGuess) => (mayGuess || isTelling(part) ? sourceText(part, mayGuess) : undefined));

function translatedEnglish(text: string, isOurs: boolean): string {
  if (getLang() === 'en' || getLang() === 'zh') return text;
  const own = dictionaries().find((table) => table !== english);
  if (!spoken || spoken.own !== own) spoken = spokenEnglish(own);
  const key = spoken.whole.get(text);
  if (key !== undefined) return tx(key);
  const patterns = isOurs ? spoken.patterns : spoken.telling;
  return refilled(patterns, text, (reason) => translatedEnglish(reason, false)) ?? text;
}

/**
 * What the music engine says in English, in this page's own language where that is known. Chinese pages have no English
 * texts to find it by.
 */
export const fromEnglish = (text: string): string => translatedEnglish(text, true);

/** By what a computer says in its own language, the Chinese source. */
const heard = new Map<string, string>();
const MOST_HEARD = 20_000;

/** Notes what a computer has told of its texts, for `inOwnLanguage`. */
export function hearSources(sources: Readonly<Record<string, string>>): void {
  for (const [text, source] of Object.entries(sources)) {
    heard.delete(text);
    heard.set(text, source);
  }
  for (const oldest of heard.keys()) {
    if (heard.size <= MOST_HEARD) break;
    heard.delete(oldest);
  }
}

function toldHere(said: string, isOurs: boolean): string {
  const text = heard.get(said) ?? said;
  if (getLang() === 'zh') return text;
  if (!/\p{Script=Han}/u.test(text)) return translatedEnglish(text, isOurs);
  const patterns = filledKeyPatterns().filter(({ isShort }) => isOurs || !isShort);
  const known = refilled(patterns, text, (reason) => partsInOwnLanguage(reason, QUOTING.test(reason))) ?? tx(text);
  return known === text ? translatedEnglish(text, isOurs) : known;
}

const HAN = /\p{Script=Han}/u;

/** What a computer has said, where only its Chinese source is known here. */
const unlessChinese = (said: string, own: string): string =>
  getLang() !== 'zh' && getLang() !== 'ja' && HAN.test(own) && !HAN.test(said) ? said : own;

/** A computer's text in this page's own language, where that is known. Others' words stay as they are. */
export const inOwnLanguage = (said: string): string => unlessChinese(said, toldHere(said, false));

/** The same for what is put together from several texts. Unless all `isOurs`, it may hold others' words too. */
export function partsInOwnLanguage(said: string, isOurs = false): string {
  const text = heard.get(said) ?? said;
  if (getLang() === 'zh') return text;
  const say = (part: string, mayGuess: boolean) => {
    // Others' words are the same in the source.
    const isSource = !said.includes(part);
    const own =
      mayGuess || isSource || isTelling(part) ? toldHere(part, mayGuess || (isSource && !/\n/.test(part))) : part;
    return own === part ? undefined : own;
  };
  return unlessChinese(said, byParts(text, isOurs, say) ?? text);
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
