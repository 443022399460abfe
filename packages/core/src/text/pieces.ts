import { LANGS } from '../i18n/index.ts';

/** A stretch of text that says something only as a whole, such as a date, a telephone number or a formula. */
export interface Piece {
  from: number;
  to: number;
  /** Where it begins without the country's code, which stands before both versions. */
  head: number;
  /** Two versions can be told apart only where each is written out. */
  isWhole: boolean;
  /** It is a line of code. */
  isLine?: true;
}

export const UNSPACED = ['Han', 'Hira', 'Kana', 'Thai', 'Lao', 'Khmer', 'Mymr']
  .map((name) => `\\p{sc=${name}}`)
  .join('');
export const NUMERALS = '〇零一二两三四五六七八九十百千万亿';

const INSIDE = '(?:[^\\n]|\\n(?!\\s*\\n)){1,2000}?';
const ENVIRONMENTS = '(?:equation|align|alignat|gather|multline|eqnarray|flalign|displaymath|math)\\*?';
const MARKED = new RegExp(
  [
    '^ {0,3}(?<fence>`{3,9}|~{3,9})[^\\n]*\\n(?<code>(?:[^\\n]*\\n)*?) {0,3}\\k<fence>',
    '(?<!`)(?<tick>`{1,9})(?!`)[^\\n]{1,500}?(?<!`)\\k<tick>(?!`)',
    `\\$\\$${INSIDE}\\$\\$`,
    `\\\\\\[${INSIDE}\\\\\\]`,
    `\\\\\\(${INSIDE}\\\\\\)`,
    `\\\\begin\\{(?<name>${ENVIRONMENTS})\\}${INSIDE}\\\\end\\{\\k<name>\\}`,
    '(?<![\\\\$])\\$(?![\\s$])[^$\\n]{0,500}?(?<![\\s\\\\])\\$(?![\\d$])',
  ].join('|'),
  'gmu',
);

const APART = `\\s${UNSPACED}\\u3000-\\u303f\\uff00-\\uffef()\\[\\]{}<>|"“”„«»`;
const ATOMS = new RegExp(
  `[${NUMERALS}]+|(?:(?![${NUMERALS}])[${UNSPACED}])+|(?:[^${APART}]|\\([^${APART}]*\\)|（[^${APART}]*）)+`,
  'gu',
);
/** Also such as `DE89`, `H2O` and `c^2`. */
const NUMBER = new RegExp(
  `^(?:[^\\p{L}\\p{N}]{0,3}|\\p{Lu}\\p{L}{0,2})\\p{Nd}|^[${NUMERALS}]|^[\\p{L}\\p{N}()]+[=+×÷^≤≥≈≠±][^\\s=+]`,
  'u',
);
const SIGN = /^[^\p{L}\p{N}]+$/u;
const JOINS_TERMS = /^[=+×÷·^≤≥≈≠±→←↔⇌⇒]+$/u;
/** What may stand between two atoms of one piece. */
const CLOSE = /^[ \u00a0\u202f<>：～－／．]{0,3}$/;
const ENDS_CLAUSE = /[,.;:!?]$/;
const LIST_SIGN = /^\d{1,3}[.)]$/;
/** Or a formula without blanks. */
const IS_ADDRESS = /[\p{Nd}/@=\\_^#&~%+]/u;
const COUNTRY = /^\+\d{1,3}$/;
/** What follows a number in Chinese and Japanese and belongs to it. */
const COUNTED = /^[日号號分秒点點元角歳岁]/;
const SHORT = 3;
/** What runs on for longer is a series, in which each number stands for itself. */
const LONGEST = 80;

const plain = (word: string) => word.toLowerCase().replace(/[^\p{L}\p{M}]+$/u, '');
let dateWords: Set<string> | undefined;

/** The names of months and weekdays in the languages of the interface. */
function isOfDate(word: string): boolean {
  if (!/^\p{L}/u.test(word)) return false;
  if (!dateWords) {
    dateWords = new Set();
    const days = Array.from({ length: 12 }, (_, n) => Date.UTC(2026, n, n + 1));
    for (const { bcp47 } of LANGS)
      for (const length of ['long', 'short'] as const)
        for (const shape of [{ month: length }, { month: length, day: 'numeric' }, { weekday: length }] as const) {
          const format = new Intl.DateTimeFormat(bcp47, { ...shape, timeZone: 'UTC' });
          for (const { type, value } of days.flatMap((day) => format.formatToParts(day)))
            if (type === 'month' || type === 'weekday') dateWords.add(plain(value));
        }
  }
  return dateWords.has(plain(word));
}

interface Atom {
  text: string;
  from: number;
  to: number;
  kind: 'value' | 'sign' | 'word';
  isDate: boolean;
}

function atomsOf(text: string): Atom[] {
  return Array.from(text.matchAll(ATOMS), ({ 0: atom, index }) => {
    const isDate = isOfDate(atom);
    const kind = isDate || NUMBER.test(atom) ? 'value' : SIGN.test(atom) ? 'sign' : 'word';
    return { text: atom, from: index, to: index + atom.length, kind, isDate };
  });
}

/** Numbers and dates with what joins them, terms between signs, and addresses. */
function addValues(text: string, offset: number, pieces: Piece[]): void {
  const atoms = atomsOf(text);
  const isClose = (at: number) =>
    at >= 0 && at + 1 < atoms.length && CLOSE.test(text.slice(atoms[at]!.to, atoms[at + 1]!.from));
  for (const [at, { text: sign }] of atoms.entries())
    if (JOINS_TERMS.test(sign) && isClose(at - 1) && isClose(at))
      for (const term of [atoms[at - 1]!, atoms[at + 1]!]) if (term.kind === 'word') term.kind = 'value';

  /** The next value of the same piece. */
  function follower(at: number): number | undefined {
    if (!isClose(at)) return;
    const [own, next, third, fourth] = atoms.slice(at, at + 4) as [Atom, Atom, Atom?, Atom?];
    if (next.kind === 'value') {
      const isListed = LIST_SIGN.test(own.text) && !next.isDate && !/\.$/.test(next.text);
      return isListed && /(?:^|\n)[ \t>]*$/.test(text.slice(Math.max(0, own.from - 20), own.from)) ? undefined : at + 1;
    }
    if (!third || !isClose(at + 1)) return;
    if (next.kind === 'sign' && third.kind === 'value') return at + 2;
    if (ENDS_CLAUSE.test(own.text) || ENDS_CLAUSE.test(next.text)) return;
    const isShort = next.text.length <= SHORT;
    if (third.kind === 'value') {
      const isSpaced = own.to < next.from && next.to < third.from;
      return isShort || (isSpaced && !own.isDate && !third.isDate) ? at + 2 : undefined;
    }
    const isThere = isShort && third.text.length <= SHORT && fourth?.kind === 'value' && isClose(at + 2);
    return isThere ? at + 3 : undefined;
  }

  for (let at = 0; at < atoms.length; at++) {
    const first = at;
    if (atoms[at]!.kind === 'value') for (let next = follower(at); next; next = follower(at)) at = next;
    const run = atoms.slice(first, at + 1);
    const [start, end] = [run[0]!, run.at(-1)!];
    if (start.kind !== 'value' && !IS_ADDRESS.test(start.text)) continue;
    const after = atoms[at + 1];
    const isCounted = run.length > 1 && after?.from === end.to && COUNTED.test(after.text);
    const from = start.from + /^[*_~]*/.exec(start.text)![0].length;
    const to = isCounted ? after.from + 1 : end.to - /(?<![*_~.,;:!?'’])[*_~.,;:!?'’]*$/.exec(end.text)![0].length;
    if (to <= from || (run.length > 1 && to - from > LONGEST)) continue;
    const head = run.length > 2 && COUNTRY.test(start.text) ? run[1]!.from : from;
    // Of an equation one side says enough.
    const isWhole = run.every(({ text }) => text !== '=');
    pieces.push({ from: offset + from, to: offset + to, head: offset + head, isWhole });
  }
}

/** In order, and none within another. */
export function piecesOf(text: string): Piece[] {
  const pieces: Piece[] = [];
  let at = 0;
  for (const { 0: marked, index, groups } of text.matchAll(MARKED)) {
    addValues(text.slice(at, index), at, pieces);
    at = index + marked.length;
    if (groups?.code === undefined) {
      pieces.push({ from: index, to: at, head: index, isWhole: true });
      continue;
    }
    let from = text.indexOf('\n', index) + 1;
    for (const line of groups.code.split('\n')) {
      if (line.trim()) pieces.push({ from, to: from + line.length, head: from, isWhole: true, isLine: true });
      from += line.length + 1;
    }
  }
  addValues(text.slice(at), at, pieces);
  return pieces;
}
