interface Change {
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

/**
 * Brings together what two sides made of a text at the same time. Nothing that either has written gets lost: where both
 * changed the same words, both versions stand.
 */
export function mergeTexts(base: string, mine: string, theirs: string): string {
  if (theirs === base || theirs === mine) return mine;
  if (mine === base) return theirs;
  const changes = [difference(base, mine), difference(base, theirs)] as const;
  const [first, second] = changes.toSorted((a, b) => a.from - b.from || a.to - b.to) as [Change, Change];
  const start = base.slice(0, first.from);
  if (first.to <= second.from && first.from < second.to) {
    return start + first.insert + base.slice(first.to, second.from) + second.insert + base.slice(second.to);
  }
  const to = Math.max(first.to, second.to);
  const [a, b] = changes.map(
    (change) => base.slice(first.from, change.from) + change.insert + base.slice(change.to, to),
  ) as [string, string];
  return start + (a.includes(b) ? a : b.includes(a) ? b : a + b) + base.slice(to);
}
