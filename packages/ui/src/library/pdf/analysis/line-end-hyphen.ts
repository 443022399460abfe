const LONGEST_WORD = 80;
const LAST_WORD = /[\p{L}\p{M}]+(?:['’\u2010-][\p{L}\p{M}]+)*$/u;
const FIRST_WORD = /^\s*([\p{L}\p{M}]+)/u;
/** As in “pre- and post-war”. */
const CONJUNCTION = /^(?:and|und|oder)$/;
/** Behind one letter no word is divided, nor within “state-of-the-art”; but “decision-making” may be within its last part. */
const UNDIVIDED = /(?:^|[-\u2010])\p{L}\p{M}*$|[-\u2010](?:and|by|of|the|to)$/iu;
const ENDING = /^(?:ness|less|ish|ie)/;

/**
 * What becomes of the hyphen between two lines, given without it, when they are joined. Most only divide a word; that of
 * “well-known” stays. The text `nearby` may have the word in one line.
 */
export function hyphenBetween(line: string, next: string, nearby: string): '' | '-' | '- ' {
  const first = LAST_WORD.exec(line.slice(-LONGEST_WORD))?.[0] ?? '';
  const second = FIRST_WORD.exec(next.slice(0, LONGEST_WORD))?.[1] ?? '';
  if (CONJUNCTION.test(second)) return '- ';
  const isCompound = UNDIVIDED.test(first) || (/^(?:well|self)$/i.test(first) && !ENDING.test(second));
  const whole = () => new RegExp(`(?<![\\p{L}\\p{M}])${first}[-\u2010]${second}(?![\\p{L}\\p{M}])`, 'iu');
  return isCompound || whole().test(nearby) ? '-' : '';
}
