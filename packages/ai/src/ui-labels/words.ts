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

/** A label without its access key and its odd blanks. */
export const normLabel = (label = ''): string =>
  label
    .normalize('NFKC')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/\s*\(&?[a-z\d]\)$/i, '')
    .replace(/&(?=\S)/g, '')
    .trim();

/** Without a count behind it. */
export const withoutBrackets = (label: string): string => label.replace(/\s*[([（][^()[\]（）]*[)\]）]\s*$/, '').trim();
