import { sharedEnds } from './shared-ends.ts';

/** Lines `start` to `end` of a text (`end` not included), and what stands there now. */
export interface Hunk {
  start: number;
  end: number;
  lines: string[];
}

/** In texts that differ in more lines only those that stand there once are looked for, so that comparing stays quick. */
const MOST_EDITS = 2000;

/** The longest row of lines that stand once in each text. */
function matchSingleLines(one: readonly string[], other: readonly string[]): [number, number][] {
  function placesIn(lines: readonly string[]): Map<string, number> {
    const places = new Map<string, number>();
    for (const [at, line] of lines.entries()) places.set(line, places.has(line) ? -1 : at);
    return places;
  }
  interface Row {
    pair: [number, number];
    before?: Row;
  }
  /** By its length, the row that ends earliest in `other`. */
  const rows: Row[] = [];
  const there = placesIn(other);
  for (const [line, x] of placesIn(one)) {
    const y = there.get(line) ?? -1;
    if (x < 0 || y < 0) continue;
    let [low, high] = [0, rows.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (rows[middle]!.pair[1] < y) low = middle + 1;
      else high = middle;
    }
    rows[low] = { pair: [x, y], before: rows[low - 1] };
  }
  const pairs: [number, number][] = [];
  for (let row = rows.at(-1); row; row = row.before) pairs.push(row.pair);
  return pairs.reverse();
}

/** Lines that stand once in each text, and those that follow or precede them in both. Few are there by chance. */
function matchRoughly(one: readonly string[], other: readonly string[]): [number, number][] {
  const pairs: [number, number][] = [];
  let [x, y] = [0, 0];
  for (const [nextX, nextY] of [...matchSingleLines(one, other), [one.length, other.length] as const]) {
    const [head, tail] = sharedEnds(one.slice(x, nextX), other.slice(y, nextY));
    for (let n = 0; n < head; n++) pairs.push([x + n, y + n]);
    for (let n = tail; n > 0; n--) pairs.push([nextX - n, nextY - n]);
    if (nextX < one.length) pairs.push([nextX, nextY]);
    [x, y] = [nextX + 1, nextY + 1];
  }
  return pairs.length * 2 > Math.min(one.length, other.length) ? pairs : [];
}

/** Index pairs of the longest row of lines that two texts have in common, found along the shortest way of edits. */
export function matchLines(one: readonly string[], other: readonly string[]): [number, number][] {
  const most = Math.min(one.length + other.length, MOST_EDITS);
  const middle = most + 1;
  /** How far each diagonal reaches into `one`. */
  const far = new Int32Array(2 * most + 3);
  const trace: Int32Array[] = [];
  const comesDown = (reach: Int32Array, at: number, k: number, d: number) =>
    k === -d || (k !== d && reach[at - 1]! < reach[at + 1]!);

  for (let d = 0; d <= most; d++) {
    trace.push(far.slice(middle - d - 1, middle + d + 2));
    for (let k = -d; k <= d; k += 2) {
      const at = middle + k;
      let x = comesDown(far, at, k, d) ? far[at + 1]! : far[at - 1]! + 1;
      while (x < one.length && x - k < other.length && one[x] === other[x - k]) x++;
      far[at] = x;
      if (x >= one.length && x - k >= other.length) return wayBack(d);
    }
  }
  return matchRoughly(one, other);

  function wayBack(edits: number): [number, number][] {
    const pairs: [number, number][] = [];
    let x = one.length;
    let y = other.length;
    for (let d = edits; d >= 0; d--) {
      const reach = trace[d]!;
      const k = x - y;
      const at = k + d + 1;
      const down = comesDown(reach, at, k, d);
      const before = d === 0 ? 0 : down ? reach[at + 1]! : reach[at - 1]!;
      const start = d === 0 || down ? before : before + 1;
      while (x > start) pairs.push([--x, --y]);
      x = before;
      y = before - (down ? k + 1 : k - 1);
    }
    return pairs.reverse();
  }
}

/** Where one side's lines differ from the base's. */
export function sideHunks(base: readonly string[], side: readonly string[]): Hunk[] {
  const [head, tail] = sharedEnds(base, side);
  const [before, after] = [base, side].map((lines) => lines.slice(head, lines.length - tail)) as [string[], string[]];

  const hunks: Hunk[] = [];
  let [x, y] = [0, 0];
  for (const [nextX, nextY] of [...matchLines(before, after), [before.length, after.length] as const]) {
    if (nextX > x || nextY > y) hunks.push({ start: head + x, end: head + nextX, lines: after.slice(y, nextY) });
    [x, y] = [nextX + 1, nextY + 1];
  }
  return hunks;
}

/** The base's lines from `start` to `end` as a side has them. */
function version(base: readonly string[], hunks: readonly Hunk[], start: number, end: number): string[] {
  const parts: string[][] = [];
  let at = start;
  for (const hunk of hunks) {
    parts.push(base.slice(at, hunk.start), hunk.lines);
    at = hunk.end;
  }
  return [...parts, base.slice(at, end)].flat();
}

/**
 * Merges what two sides made of a text, line by line. Where both changed the same or adjoining lines in their own way,
 * the preferred side's stand, and that counts as a conflict.
 */
export function mergeText3(
  base: string,
  mine: string,
  theirs: string,
  prefer: 'mine' | 'theirs' = 'mine',
): { text: string; conflicts: number } {
  if (mine === theirs || base === theirs) return { text: mine, conflicts: 0 };
  if (base === mine) return { text: theirs, conflicts: 0 };

  const lines = base.split('\n');
  const hunks = [mine, theirs]
    .flatMap((text, side) => sideHunks(lines, text.split('\n')).map((hunk) => ({ ...hunk, side })))
    .sort((a, b) => a.start - b.start || a.end - b.end);
  const merged: string[][] = [];
  let conflicts = 0;
  let at = 0;
  for (let next = 0; next < hunks.length; ) {
    const { start } = hunks[next]!;
    let { end } = hunks[next]!;
    const group: typeof hunks = [];
    while (next < hunks.length && hunks[next]!.start <= end) {
      group.push(hunks[next]!);
      end = Math.max(end, hunks[next++]!.end);
    }
    const [own, other] = [group.filter(({ side }) => side === 0), group.filter(({ side }) => side === 1)];
    const [first, second] = [version(lines, own, start, end), version(lines, other, start, end)];
    const both = own.length > 0 && other.length > 0;
    if (both && first.join('\n') !== second.join('\n')) conflicts++;
    const takesFirst = both ? prefer === 'mine' : own.length > 0;
    merged.push(lines.slice(at, start), takesFirst ? first : second);
    at = end;
  }
  return { text: [...merged, lines.slice(at)].flat().join('\n'), conflicts };
}
