/** Alternatives of a pattern, separated by line breaks or commas; blanks inside an entry stay. */
export const either = (...lists: string[]): string =>
  lists
    .flatMap((list) => list.split(/[,\n]/))
    .map((entry) => entry.trim())
    .filter(Boolean)
    .join('|');

/** A match may not go on in a letter or digit on either side. */
export const wholeWords = (words: string): RegExp =>
  new RegExp(`(?<![\\p{L}\\p{N}])(?:${words})(?![\\p{L}\\p{N}])`, 'iu');
export const anywhere = (words: string): RegExp => new RegExp(words, 'iu');
export const exactly = (words: string): RegExp => new RegExp(`^(?:${words})$`, 'iu');

/** What nobody sees, and what would keep a word from being recognised. */
const INVISIBLE = /\p{Cf}|\u034f|[\u115f\u1160\u3164]|[\ufe00-\ufe0f]/gu;

/** A label without its access key, its odd blanks and its invisible characters. */
export const normLabel = (label = ''): string =>
  label
    .replace(INVISIBLE, '')
    .normalize('NFKC')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/\s*\(&?[a-z\d]\)$/i, '')
    .replace(/&(?=\S)/g, '')
    .trim();

/** Without a count behind it. */
export const withoutBrackets = (label: string): string => label.replace(/\s*[([（][^()[\]（）]*[)\]）]\s*$/, '').trim();
