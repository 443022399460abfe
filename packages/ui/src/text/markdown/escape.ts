/** Signs that would begin markup within a line. Those that can't, as in `snake_case`, `a * b` or `[1]`, stay readable. */
const inlineMarkup = new RegExp(
  [
    '[`$]',
    // Beyond a private sign may come a formula that the caller puts in later.
    /\\(?=[!-/:-@[-`{-~\ue000-\uf8ff]|$)/.source,
    /(?<! )\*|\*(?! )/.source,
    /(?<![a-z\d])_|_(?![a-z\d])/.source,
    // An escaped opening bracket would begin a formula, so links are broken at their end.
    /\](?=[(:\]])/.source,
    /<(?=[a-z/!?]|[^\s<]*@)/.source,
    /&(?=#?\w+;)/.source,
    /~(?=~)|(?<=~)~/.source,
    /(?<==)(?:(?<! =)=|=(?! ))/.source,
  ].join('|'),
  'gim',
);

/** Headings, quotes, list items, rules and the line below a table's head. */
const blockMarkup = /^(?=#{1,6}(?:\s|$)|>|[-+*](?:\s|$)|[-=|: ]+$|=\\=)/gm;
const listNumber = /^\d{1,9}(?=[.)](?:\s|$))/gm;
/** An address is shown as it is written, backslashes too, unless it stops being one. */
const escapedAddress = /(?:https?|ftp)(?=:\/\/\S*[\\\ue000-\uf8ff])|www(?=\.\S*[\\\ue000-\uf8ff])/gi;

/** Markdown whose lines begin no heading, list or other block. Its lines must not be indented. */
export const escapeBlocks = (text: string): string => text.replace(blockMarkup, '\\').replace(listNumber, '$&\\');

/** The markdown that shows a plain text as it is. Its lines must not be indented. */
export const escapeMarkdown = (text: string): string =>
  escapeBlocks(text.replace(inlineMarkup, '\\$&')).replace(escapedAddress, '$&\\');
