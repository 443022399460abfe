import { sideHunks } from './merge-lines.ts';
import { NUMERALS, type Piece, piecesOf, UNSPACED } from './pieces.ts';

export interface Change {
  from: number;
  to: number;
  insert: string;
}

const isHalf = (text: string, at: number): boolean => {
  const code = text.charCodeAt(at);
  return code >= 0xdc00 && code < 0xe000;
};

/** The one stretch in which two texts differ. It never parts a character. */
function difference(before: string, after: string): Change {
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before[from] === after[from]) from++;
  if (isHalf(before, from) || isHalf(after, from)) from--;
  let tail = 0;
  while (tail < shorter - from && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  if (tail > 0 && isHalf(before, before.length - tail)) tail--;
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) };
}

const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? [];

const SIGN = `(?:[${NUMERALS}]|(?![${UNSPACED}])[\\p{L}\\p{M}\\p{N}])`;
const THOUSANDS = `(?<=\\p{Nd})[ \\u00a0\\u202f]\\p{Nd}{3}(?!${SIGN})`;
/** A word or number with all that belongs to it, such as `don't`, `9:30`, `-1,500.00`, `€5`, `10%`, `三百` and addresses. */
const WORD = `https?://[^\\s<>()"]+|(?:[-+−]?\\p{Sc}?(?=\\p{Nd}))?${SIGN}+(?:[.:'’/@_–-]${SIGN}+|(?<=\\p{Nd}),(?=\\p{Nd})${SIGN}+|${THOUSANDS})*%?`;
const PICTURE = '\\p{Extended_Pictographic}[\\p{M}\\p{Emoji_Modifier}]*';
/** A flag, or pictures that are joined to one. */
const EMOJI = `\\p{RI}{2}|${PICTURE}(?:\\u200d${PICTURE})*`;
const makePatterns = () => ({
  words: new RegExp(WORD, 'gu'),
  /** Words, and what stands between them. */
  tokens: new RegExp(`${WORD}|(?:(?![${NUMERALS}])[${UNSPACED}])+|${EMOJI}|[\\s\\S]`, 'gu'),
  isUnspaced: new RegExp(`^(?![${NUMERALS}])[${UNSPACED}]`, 'u'),
});
let made: ReturnType<typeof makePatterns> | undefined;
/** Every window loads this module as it opens, and these would hold that up. */
const patterns = () => {
  made ??= makePatterns();
  return made;
};
let segmenter: Intl.Segmenter | undefined;

function wordsOf(text: string): string[] {
  const { tokens, isUnspaced } = patterns();
  return (text.match(tokens) ?? []).flatMap((token) => {
    if (token.length < 2 || !isUnspaced.test(token)) return token;
    segmenter ??= new Intl.Segmenter('zh', { granularity: 'word' });
    return Array.from(segmenter.segment(token), ({ segment }) => segment);
  });
}

/** With fewer characters between them, two replacements are one rewritten passage. */
const APART = 8;

/** The stretches in which two texts differ: found among their lines, then among the words of those. */
function differences(before: string, after: string, offset = 0, units = [linesOf, wordsOf]): Change[] {
  const [split, ...finer] = units;
  if (!split) return [{ from: offset, to: offset + before.length, insert: after }];
  const tokens = split(before);
  const starts = [0];
  for (const token of tokens) starts.push((starts.at(-1) as number) + token.length);
  const changes: Change[] = [];
  for (const { start, end, lines } of sideHunks(tokens, split(after))) {
    const [from, to, last] = [starts[start] as number, starts[end] as number, changes.at(-1)];
    const between = last && before.slice(last.to, from);
    const isOnePassage = last && between !== undefined && between.length < APART && last.from < last.to && from < to;
    if (isOnePassage) Object.assign(last, { to, insert: last.insert + between + lines.join('') });
    else changes.push({ from, to, insert: lines.join('') });
  }
  return changes.flatMap(({ from, to, insert }) => differences(before.slice(from, to), insert, offset + from, finer));
}

/** What makes one text of the other, in the smallest stretches, so that a cursor between them stays where it is. */
export const textChanges = (before: string, after: string): Change[] =>
  differences(before, after).map(({ from, to, insert }) => {
    const change = difference(before.slice(from, to), insert);
    return { from: from + change.from, to: from + change.to, insert: change.insert };
  });

/** The base from `from` to `to` with the changes made. */
function changed(base: string, changes: readonly Change[], from: number, to: number): string {
  let [text, at] = ['', from];
  for (const change of changes) [text, at] = [text + base.slice(at, change.from) + change.insert, change.to];
  return text + base.slice(at, to);
}

/** Whether a text goes on with what the other has: its lines, or within one line its words. Then it has both. */
function holds(text: string, other: string): boolean {
  if (other === '') return true;
  const isOfLines = text.includes('\n') || other.includes('\n');
  const [whole, part] = [text, other].map((one) =>
    isOfLines ? one.replace(/^\n+|\n+$/g, '').split('\n') : wordsOf(one),
  ) as [string[], string[]];
  const startsAt = (start: number) => part.every((item, at) => whole[start + at] === item);
  const starts = whole.slice(0, Math.max(0, whole.length - part.length + 1));
  return isOfLines ? starts.some((_, start) => startsAt(start)) : startsAt(0);
}

const LONGEST_WORD = 100;

/** Groups of digits that go on with one of the same length read as one number. */
const LAST_GROUP = /\p{Nd}[ \u00a0\u202f-](\p{Nd}{2,})$/u;
const FIRST_GROUP = /^(\p{Nd}{2,})[ \u00a0\u202f-]\p{Nd}/u;

/** What to put between two texts, so that no word or number runs from one into the other. */
function gapBetween(text: string, next: string, wanted = ''): string {
  const start = next.slice(0, LONGEST_WORD);
  const [last, first] = [LAST_GROUP.exec(text.slice(-LONGEST_WORD)), FIRST_GROUP.exec(start)];
  if (wanted !== '\n' && last && last[1]?.length === first?.[1]?.length) return ' / ';
  // Behind a blank, three digits still read as thousands.
  const gap = [wanted, ' '].find((gap) => {
    const end = text.slice(-LONGEST_WORD) + gap;
    const words = (end + start).matchAll(patterns().words);
    return !words.some(({ 0: word, index }) => index < end.length && index + word.length > end.length);
  });
  return gap ?? ' / ';
}

const ENDS_APART = /[\s\u3000-\u303f\uff00-\uff0f\uff1a-\uff20]$/;
const STARTS_APART = /^[\s\u3000-\u303f\uff00-\uff0f\uff1a-\uff20]/;

/** Both versions of a passage, one after the other. */
function sideBySide(first: string, second: string, areLines: boolean): string {
  if (holds(first, second)) return first;
  if (holds(second, first)) return second;
  const areApart = ENDS_APART.test(first) || STARTS_APART.test(second);
  return first + (areApart ? gapBetween(first, second) : gapBetween(first, second, areLines ? '\n' : ' ')) + second;
}

/** What joins a number and the word or number beside it into one quantity or formula, such as `10 mg` or `3*4`. */
const JOINS = /^[ \u00a0\u202f]?[-+−*×/÷^]?[ \u00a0\u202f]?$/;
const STARTS_WITH_NUMBER = /^[-+−]?\p{Sc}?\p{Nd}/u;

/** Whether two sides have each replaced one half of a quantity: put together, they would say what nobody wrote. */
function isOneQuantity(base: string, first: Change, second: Change): boolean {
  const isReplaced = [first, second].every(({ from, to, insert }) => from < to && insert.trim() !== '');
  return (
    isReplaced &&
    JOINS.test(base.slice(first.to, second.from)) &&
    STARTS_WITH_NUMBER.test(base.slice(first.from, first.to))
  );
}

interface Group {
  from: number;
  to: number;
  members: (Change & { side: number })[];
  isLine?: boolean;
}

/** So far from a piece something may be written that goes on with it. */
const NEAR = 3;

const withoutBlanks = (text: string) => text.replace(/\s+/g, '');
const shapeOf = (text: string) =>
  text
    .replace(/^[\s/]+|[\s/]+$/g, '')
    .replace(/\p{L}+/gu, 'a')
    .replace(/\p{Nd}+/gu, '0');

/** In a longer text it is not looked for what goes on with a piece. */
const LONGEST_CHANGE = 1000;

/** Whether a change makes something else of a piece, also by writing on at one of its ends. */
function alters(base: string, piece: Piece, change: Change): boolean {
  const [from, to] = [Math.min(change.from, piece.from), Math.max(change.to, piece.to)];
  const [former, version] = [base.slice(from, to), changed(base, [change], from, to)];
  if (withoutBlanks(former) === withoutBlanks(version)) return false;
  if (version.length > LONGEST_CHANGE) return change.from < piece.to && change.to > piece.from;
  const text = base.slice(piece.from, piece.to);
  if (piece.isLine) return !version.split('\n').includes(text);
  return !piecesOf(version).some((one) => {
    const found = version.slice(one.from, one.to);
    // Another one may stand beside it, such as the version that a former merge has put there.
    return found === text || (found.includes(text) && shapeOf(found.replace(text, '')) === shapeOf(text));
  });
}

/** The sides that alter a piece in their own way. */
function sidesAltering(base: string, piece: Piece, { members }: Group): number[] {
  const isShared = (one: Change) =>
    members.some((two) => two !== one && two.from === one.from && two.to === one.to && two.insert === one.insert);
  return members.filter((change) => !isShared(change) && alters(base, piece, change)).map(({ side }) => side);
}

/** Joins what both sides have changed in one piece: put together, that would say what nobody wrote. */
function joinInPieces(base: string, groups: Group[]): void {
  let next = 0;
  for (const piece of piecesOf(base)) {
    while (groups[next] && groups[next]!.to < piece.from - NEAR) next++;
    let end = next;
    while (groups[end] && groups[end]!.from <= piece.to + NEAR) end++;
    const near = groups.slice(next, end);
    if (new Set(near.flatMap(({ members }) => members.map(({ side }) => side))).size < 2) continue;
    const sides = near.map((group) => sidesAltering(base, piece, group));
    const isApart = sides.filter(({ length }) => length > 0).length > 1;
    if (new Set(sides.flat()).size < 2 || !(isApart || piece.isWhole)) continue;
    const isPart = ({ from, to }: Group, at: number) => sides[at]!.length > 0 || (from < piece.to && to > piece.from);
    const [first, last] = [near.findIndex(isPart), near.findLastIndex(isPart)];
    const parts = near.slice(first, last + 1);
    const { from } = parts[0]!;
    groups.splice(next + first, parts.length, {
      from: Math.min(from, from < piece.head ? piece.from : piece.head),
      to: Math.max(piece.to, ...parts.map(({ to }) => to)),
      members: parts.flatMap(({ members }) => members),
      isLine: piece.isLine,
    });
  }
}

/**
 * Three-way merge of what two sides made of a text at the same time. Nothing that either has written gets lost: where
 * both changed the same words, both versions stand side by side. No word or number is put together from both.
 */
export function mergeTexts(base: string, mine: string, theirs: string): string {
  if (theirs === base || theirs === mine) return mine;
  if (mine === base) return theirs;
  const changes = [mine, theirs]
    .flatMap((text, side) => differences(base, text).map((change) => ({ ...change, side })))
    .sort((a, b) => a.from - b.from || a.to - b.to);
  const groups: Group[] = [];
  for (const change of changes) {
    const last = groups.at(-1);
    const before = last?.members.at(-1);
    const isPart = before && before.side !== change.side && isOneQuantity(base, before, change);
    if (last && (change.from < last.to || change.to === last.from || isPart)) {
      last.to = Math.max(last.to, change.to);
      last.members.push(change);
    } else groups.push({ from: change.from, to: change.to, members: [change] });
  }
  joinInPieces(base, groups);
  const merged: string[] = [];
  let end = '';
  let at = 0;
  function add(text: string): void {
    const apart = gapBetween(end, text) + text;
    merged.push(apart);
    end = (end + apart.slice(-LONGEST_WORD)).slice(-LONGEST_WORD);
  }
  for (const { from, to, members, isLine } of groups) {
    add(base.slice(at, from));
    const [own = '', other = ''] = [0, 1].map((side) => {
      const changes = members.filter((change) => change.side === side);
      return changes.length > 0 ? changed(base, changes, from, to) : '';
    });
    const areLines = (from === 0 || base[from - 1] === '\n') && (to === base.length || base[to] === '\n');
    add(sideBySide(own, other, isLine || (areLines && [base, own, other].some((text) => text.includes('\n')))));
    at = to;
  }
  add(base.slice(at));
  return merged.join('');
}
