/** How many elements two lists share at their start, and then, without those, at their end. */
export function sharedEnds<T>(before: readonly T[], after: readonly T[]): [start: number, end: number] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return [start, end];
}
