const LAST_WORD = /[\p{L}\p{M}]+(?:[-\u2010][\p{L}\p{M}]+)*$/u;
const FIRST_WORD = /^\s*([\p{L}\p{M}]+)/u;
/** As in “pre- and post-war”. */
const CONJUNCTION = /^(?:and|und|oder)$/;
const ENDING = /^(?:ness|less|ish|ie)/;

/**
 * What becomes of the hyphen between two lines, given without it, when they are joined. Most only divide a word; that of
 * “well-known” stays. The text `nearby` may have the word in one line.
 */
export function hyphenBetween(line: string, next: string, nearby: string): '' | '-' | '- ' {
  const first = LAST_WORD.exec(line)?.[0] ?? '';
  const second = FIRST_WORD.exec(next)?.[1] ?? '';
  if (CONJUNCTION.test(second)) return '- ';
  // No word is divided after one letter, and one that has a hyphen is divided there.
  const isCompound =
    first.length === 1 || /[-\u2010]/.test(first) || (/^(?:well|self)$/i.test(first) && !ENDING.test(second));
  const whole = () => new RegExp(`(?<![\\p{L}\\p{M}])${first}[-\u2010]${second}(?![\\p{L}\\p{M}])`, 'iu');
  return isCompound || whole().test(nearby) ? '-' : '';
}
