import { english } from '#english';
import { type Dictionary, dictionaries, getLang, tx } from './translate.ts';

/** Recognises one source text whose placeholders were already filled; its captures are the values of `names`. */
interface FilledKey {
  re: RegExp;
  key: string;
  names: string[];
}

const shortest = 4;
let built: { tables: Dictionary[]; lang: string; patterns: FilledKey[] } | undefined;

function patternOf(key: string): FilledKey | null {
  const pieces = key.split(/\{(\w+)\}/);
  const names = pieces.filter((_, index) => index % 2 === 1);
  const literals = pieces.filter((_, index) => index % 2 === 0);
  if (names.length === 0 || literals.join('').length < shortest) return null;
  const escaped = literals.map((text) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&'));
  try {
    return { re: new RegExp(`^${escaped.join('([\\s\\S]*?)')}$`), key, names };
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

/** The text in the current language by the pattern that leaves least to its placeholders. */
function refilled(patterns: readonly FilledKey[], text: string): string | null {
  const matches = patterns.flatMap(({ re, key, names }) => {
    const values = re.exec(text)?.slice(1);
    return values ? [{ key, names, values, filled: values.join('').length }] : [];
  });
  const [best] = matches.sort((a, b) => a.filled - b.filled);
  return best ? tx(best.key, Object.fromEntries(best.names.map((name, at) => [name, best.values[at] ?? '']))) : null;
}

let spoken: { own: Dictionary | undefined; whole: Map<string, string>; patterns: FilledKey[] } | undefined;

/** By their English, the source texts; also those that the language's pack names beside the Chinese: see `translated`. */
function spokenEnglish(own: Dictionary | undefined) {
  const whole = new Map<string, string>();
  const patterns: FilledKey[] = [];
  const add = (said: string, key: string) => {
    const pattern = patternOf(said);
    if (pattern) patterns.push({ ...pattern, key });
    else whole.set(said, key);
  };
  for (const [key, said] of Object.entries(english)) add(said, key);
  for (const key of Object.keys(own ?? {})) {
    const note = /⟨([^⟨]*)⟩$/.exec(key)?.[1];
    if (note) add(note, key);
  }
  return { own, whole, patterns };
}

/**
 * What an engine or another computer says in English, in this page's own language where that is known. Chinese pages
 * have no English texts to find it by.
 */
export function fromEnglish(text: string): string {
  if (getLang() === 'en' || getLang() === 'zh') return text;
  const own = dictionaries().find((table) => table !== english);
  if (!spoken || spoken.own !== own) spoken = spokenEnglish(own);
  const key = spoken.whole.get(text);
  return key === undefined ? (refilled(spoken.patterns, text) ?? text) : tx(key);
}

/** A text of a computer that speaks Chinese or English, in this page's own language. */
export function inOwnLanguage(text: string): string {
  if (getLang() === 'zh') return text;
  if (!/\p{Script=Han}/u.test(text)) return fromEnglish(text);
  const known = refilled(filledKeyPatterns(), text) ?? tx(text);
  return known === text ? fromEnglish(text) : known;
}
