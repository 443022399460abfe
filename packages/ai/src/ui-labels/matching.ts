/** Splits a list that is written with commas and line breaks. Its entries are parts of regular expressions. */
const entries = (list: string) =>
  list
    .split(/[,\n]/)
    .map((entry) => entry.trim())
    .filter(Boolean)
    .join('|');

/** For languages that separate words: none of the entries may be a part of a longer word. */
export const wholeWords = (list: string): RegExp =>
  new RegExp(`(?<![\\p{L}\\p{N}])(?:${entries(list)})(?![\\p{L}\\p{N}])`, 'iu');

export const anywhere = (list: string): RegExp => new RegExp(entries(list), 'iu');

export const wholeLabel = (list: string): RegExp => new RegExp(`^(?:${entries(list)})$`, 'iu');

export const every = ({ source }: RegExp): RegExp => new RegExp(source, 'giu');

/** What a label says, without the marks of its access key. */
export const normLabel = (label = ''): string =>
  label
    .normalize('NFKC')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/\s*\(&?[a-z\d]\)$/i, '')
    .replace(/&(?=\S)/g, '')
    .trim();
