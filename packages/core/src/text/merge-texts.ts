import { sideHunks } from './merge-lines.ts';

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

const LINES = /[^\n]*\n|[^\n]+/g;
/** Words, and single characters where a script has no blanks between its words. */
const WORDS = /[\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Greek}\p{N}]+|[\s\S]/gu;
/** With fewer characters between them, two replacements are one rewritten passage. */
const APART = 8;

/** The stretches in which two texts differ: found among their lines, then among the words of those. */
function differences(before: string, after: string, offset = 0, units = [LINES, WORDS]): Change[] {
  const [unit, ...finer] = units;
  if (!unit) {
    const { from, to, insert } = difference(before, after);
    return [{ from: offset + from, to: offset + to, insert }];
  }
  const tokens = before.match(unit) ?? [];
  const starts = [0];
  for (const token of tokens) starts.push((starts.at(-1) as number) + token.length);
  const changes: Change[] = [];
  for (const { start, end, lines } of sideHunks(tokens, after.match(unit) ?? [])) {
    const [from, to, last] = [starts[start] as number, starts[end] as number, changes.at(-1)];
    const between = last && before.slice(last.to, from);
    const isOnePassage = last && between !== undefined && between.length < APART && last.from < last.to && from < to;
    if (isOnePassage) Object.assign(last, { to, insert: last.insert + between + lines.join('') });
    else changes.push({ from, to, insert: lines.join('') });
  }
  return changes.flatMap(({ from, to, insert }) => differences(before.slice(from, to), insert, offset + from, finer));
}

/** What makes one text of the other, in the smallest stretches, so that a cursor between them stays where it is. */
export const textChanges = (before: string, after: string): Change[] => differences(before, after);

/** The base from `from` to `to` with the changes made. */
function changed(base: string, changes: readonly Change[], from: number, to: number): string {
  let [text, at] = ['', from];
  for (const change of changes) [text, at] = [text + base.slice(at, change.from) + change.insert, change.to];
  return text + base.slice(at, to);
}

/**
 * Three-way merge of what two sides made of a text at the same time. Nothing that either has written gets lost: where
 * both changed the same words, both versions stand.
 */
export function mergeTexts(base: string, mine: string, theirs: string): string {
  if (theirs === base || theirs === mine) return mine;
  if (mine === base) return theirs;
  const changes = [mine, theirs]
    .flatMap((text, side) => differences(base, text).map((change) => ({ ...change, side })))
    .sort((a, b) => a.from - b.from || a.to - b.to);
  const groups: { from: number; to: number; members: typeof changes }[] = [];
  for (const change of changes) {
    const last = groups.at(-1);
    if (last && (change.from < last.to || change.to === last.from)) {
      last.to = Math.max(last.to, change.to);
      last.members.push(change);
    } else groups.push({ from: change.from, to: change.to, members: [change] });
  }
  const merged = groups.map(({ from, to, members }) => {
    const [a = '', b = ''] = [0, 1].map((side) => {
      const own = members.filter((change) => change.side === side);
      return own.length > 0 ? changed(base, own, from, to) : '';
    });
    return { from, to, insert: a.includes(b) ? a : b.includes(a) ? b : a + b };
  });
  return changed(base, merged, 0, base.length);
}
