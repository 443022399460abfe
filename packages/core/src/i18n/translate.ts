import { english } from '#english';
import { LANGS, type Lang } from './languages.ts';
import { pluralForm } from './plural.ts';

/** Chinese source text to translated text. */
export type Dictionary = Readonly<Record<string, string>>;

let current: Lang = 'zh';
let firstLaunch = false;
const packs = new Map<Lang, Dictionary>();

export const getLang = (): Lang => current;

export function setLang(lang: Lang): void {
  current = lang;
}

/** The current language as a tag for dates, fonts and whatever else asks for one, such as `zh-CN`. */
export const langTag = (): string => LANGS.find(({ id }) => id === current)?.bcp47 ?? current;

/** The languages in which web pages are asked for, as a browser lists them. */
export const webLanguages = (): string =>
  [...new Set([current === 'en' ? 'en-US' : langTag(), current, 'en'])].join(',');

/** How a time of day is written: some languages put a zero before a single hour, as in "09:05". */
export function clockStyle() {
  const parts = new Intl.DateTimeFormat(langTag(), { timeStyle: 'short' }).formatToParts(new Date(2000, 0, 1, 9, 5));
  const isPadded = parts.some(({ type, value }) => type === 'hour' && value.length === 2);
  return { hour: isPadded ? '2-digit' : 'numeric', minute: '2-digit' } as const;
}

/** True in a page until its very first language has been settled. */
export const isFirstLaunch = (): boolean => firstLaunch;

export function setFirstLaunch(on: boolean): void {
  firstLaunch = on;
}

/** The entries of a downloaded pack; throws when the text is not a record of texts. */
export function parsePack(json: string): Dictionary {
  const entries: unknown = JSON.parse(json);
  if (typeof entries !== 'object' || entries === null || Array.isArray(entries)) throw new Error('Not a language pack');
  if (!Object.values(entries).every((text) => typeof text === 'string')) throw new Error('Not a language pack');
  return entries as Dictionary;
}

/** Gives a language its downloaded texts, or takes them away. */
export function setPack(lang: Lang, pack: Dictionary | null): void {
  if (pack) packs.set(lang, pack);
  else packs.delete(lang);
}

/** The tables that `tx` looks in, one after the other; Chinese needs none. */
export function dictionaries(): Dictionary[] {
  if (current === 'zh') return [];
  const own = packs.get(current);
  return own ? [own, english] : [english];
}

/** Without the note that tells apart what Chinese writes alike: `摇摆⟨音乐⟩` is the swing of music. */
const plain = (source: string): string => (source.endsWith('⟩') ? source.replace(/⟨[^⟨]*$/, '') : source);

/** A text with the language that it is in. */
function lookUp(source: string): [text: string, lang: Lang] {
  if (current === 'zh') return [plain(source), 'zh'];
  const own = packs.get(current);
  if (own && Object.hasOwn(own, source)) return [own[source] as string, current];
  return Object.hasOwn(english, source) ? [english[source] as string, 'en'] : [plain(source), 'zh'];
}

type Values = Readonly<Record<string, string | number>>;

const PLACEHOLDER = /\{(\w+)(?:\|([^{}|]*(?:\|[^{}|]*)+))?\}/g;

/**
 * The Chinese source text in the interface language, with `{name}` placeholders filled from the record. A text that
 * a language pack lacks comes in English. A translation picks a word by number: `{n} {n|card|cards}`.
 */
export const tx = (source: string, values?: Values): string => filled(lookUp(source), values);

/** The same in Chinese, whatever the interface speaks. */
export const inChinese = (source: string, values?: Values): string => filled([plain(source), 'zh'], values);

function filled([text, lang]: [string, Lang], values?: Values): string {
  if (!values) return text;
  return text.replace(PLACEHOLDER, (whole, name, forms?: string) => {
    if (!Object.hasOwn(values, name)) return whole;
    const value = String(values[name]);
    return forms === undefined ? value : pluralForm(lang, forms.split('|'), value);
  });
}

/**
 * A text that came in Chinese and English, such as an engine's. A language pack may know it too, under the Chinese text
 * with the English one as its note: `延迟⟨Delay⟩`.
 */
export function translated({ zh, en }: { zh: string; en: string }): string {
  if (current === 'zh') return zh;
  const own = packs.get(current);
  const source = `${zh}⟨${en}⟩`;
  return own && Object.hasOwn(own, source) ? (own[source] as string) : en;
}

/** Picks between an inline Chinese text and its English twin. */
export const mt = (chinese: string, other: string): string => (current === 'zh' ? chinese : other);
