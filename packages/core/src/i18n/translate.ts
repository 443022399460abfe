import { english } from './en/index.ts';

export const LANGS = [
  { id: 'zh', name: '简体中文', bcp47: 'zh-CN' },
  { id: 'en', name: 'English', bcp47: 'en' },
] as const;

export type Lang = (typeof LANGS)[number]['id'];

let current: Lang = 'zh';

export const getLang = (): Lang => current;

export function setLang(lang: Lang): void {
  current = lang;
}

/** The Chinese source text in the interface language, with `{name}` placeholders filled from the record. */
export function tx(source: string, values?: Record<string, string | number>): string {
  const text = current === 'zh' ? source : Object.hasOwn(english, source) ? (english[source] as string) : source;
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (whole, name) => (Object.hasOwn(values, name) ? String(values[name]) : whole));
}

/** Picks between an inline Chinese text and its English twin. */
export const mt = (chinese: string, other: string): string => (current === 'zh' ? chinese : other);

/** The text with macOS shortcut glyphs written as key names. */
export const glyphShortcuts = (text: string): string => text;
