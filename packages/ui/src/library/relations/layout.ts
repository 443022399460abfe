/*
 * Computes a box for each card of a relation graph. Edges become a two-way neighbour list, and
 * connected cards are gathered into groups, starting from the cards with the most links. A search
 * from the start card splits a group into rows, then repeated sweeps settle the order and the x of
 * its cards. The groups are packed into lines, with the unrelated cards below. Callers go through
 * a one-entry cache and so share its result.
 */
import type { Box } from './curve.ts';
import { cachedLayout, type RelationsInput } from './layout-cache.ts';
import { isotonicSpacing } from './spacing.ts';

/** Room for the labels, and for a relation card between two cards. */
const GAP = { x: 130, y: 150 };
const GAP_AROUND_BUNDLE = 90;
const GROUP_GAP = 110;
const LOOSE_GAP = 20;
const SWEEPS = 4;
const NARROWEST = 760;

/** How many rows below `a` an edge wants its `b`. */
const ROW_STEPS: Record<string, number> = { up: -1, level: 0, down: 1 };

/**
 * `rows` says how far below the map's key the neighbour wants to stand; negative means above. Two
 * edges between a pair give two entries, which count twice in averages and degrees.
 */
type Neighbours = Map<string, { key: string; rows: number }[]>;

function neighboursOf(edges: RelationsInput['edges']): Neighbours {
  const neighbours: Neighbours = new Map();
  const add = (from: string, key: string, rows: number) => {
    if (!neighbours.has(from)) neighbours.set(from, []);
    neighbours.get(from)!.push({ key, rows });
  };
  for (const { a, b, dir = '' } of edges) {
    const rows = ROW_STEPS[dir];
    add(a, b, rows ?? 1);
    // Seen from `b` a known step is reversed: `up` is -1 from `a` and 1 from `b`. Without a
    // direction both say 1, so whichever card the search reaches later goes below.
    add(b, a, rows === undefined ? 1 : -rows);
  }
  return neighbours;
}

/** The cards that hang together with `start`, in rows by a breadth-first search. */
function rowsAround(start: string, neighbours: Neighbours): string[][] {
  const rowOf = new Map([[start, 0]]);
  // A Map's iteration also visits entries added during the loop, so `rowOf` is queue and result in
  // one. The first row found for a card stays, which ends the search on cycles.
  for (const [from, row] of rowOf) {
    for (const { key, rows } of neighbours.get(from) ?? []) if (!rowOf.has(key)) rowOf.set(key, row + rows);
  }
  const rows = Map.groupBy(rowOf.keys(), (key) => rowOf.get(key)!);
  return [...rows].sort(([a], [b]) => a - b).map(([, keys]) => keys);
}

/** The barycentre heuristic: each row is ordered and placed by where its cards' neighbours stand. */
function placeRows(rows: string[][], neighbours: Neighbours, { sizes, bundles }: RelationsInput): Map<string, Box> {
  const size = (key: string) => sizes.get(key) ?? { w: 0, h: 0 };
  const middles = new Map<string, number>();
  const wantedBy = (key: string) => {
    const known = (neighbours.get(key) ?? []).flatMap((other) => middles.get(other.key) ?? []);
    return known.length > 0 ? known.reduce((sum, x) => sum + x) / known.length : 0;
  };
  // The bound is inclusive, so there are five sweeps, going down and up in turn. `toReversed`
  // copies just the list of rows, so sorting a row also changes it in `rows`.
  for (let sweep = 0; sweep <= SWEEPS; sweep++) {
    for (const row of sweep % 2 === 0 ? rows : rows.toReversed()) {
      const wanted = new Map(row.map((key) => [key, wantedBy(key)]));
      // Cards that only want each other keep their order.
      if (sweep < 2) row.sort((a, b) => wanted.get(a)! - wanted.get(b)!);
      // When both cards of a relation card stand in this row, it has to fit between them: the
      // row's gap grows from 130 to 130 + 2 * 90 = 310.
      const holdsBundle = bundles.some(({ ends }) => ends.every((end) => wanted.has(end)));
      const gap = GAP.x + (holdsBundle ? 2 * GAP_AROUND_BUNDLE : 0);
      for (const [key, x] of isotonicSpacing(row, wanted, (each) => size(each).w, gap)) middles.set(key, x);
    }
  }
  const boxes = new Map<string, Box>();
  let y = 0;
  for (const row of rows) {
    for (const key of row) boxes.set(key, { x: middles.get(key)! - size(key).w / 2, y, ...size(key) });
    const hasBundle = bundles.some(({ ends }) => ends.some((end) => row.includes(end)));
    y += Math.max(...row.map((key) => size(key).h)) + GAP.y + (hasBundle ? GAP_AROUND_BUNDLE : 0);
  }
  return boxes;
}

export function boundsOfBoxes(boxes: Iterable<Box>): Box {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, w, h } of boxes) {
    [left, top] = [Math.min(left, x), Math.min(top, y)];
    [right, bottom] = [Math.max(right, x + w), Math.max(bottom, y + h)];
  }
  return left === Infinity ? { x: 0, y: 0, w: 0, h: 0 } : { x: left, y: top, w: right - left, h: bottom - top };
}

/** Sets groups side by side in lines, from `top` on, and gives where the last line ends. */
function shelve(groups: Map<string, Box>[], top: number, gap: number, into: Map<string, Box>): number {
  const bounds = groups.map((group) => boundsOfBoxes(group.values()));
  const area = bounds.reduce((sum, { w, h }) => sum + (w + gap) * (h + gap), 0);
  const width = Math.max(NARROWEST, 1.3 * Math.sqrt(area));
  let [x, y, bottom] = [0, top, top];
  for (const [index, group] of groups.entries()) {
    const around = bounds[index]!;
    // Without `x > 0`, a group wider than the whole line would skip to a new line even from the
    // start of one.
    if (x > 0 && x + around.w > width) [x, y] = [0, bottom];
    for (const [key, box] of group) into.set(key, { ...box, x: box.x - around.x + x, y: box.y - around.y + y });
    x += around.w + gap;
    bottom = Math.max(bottom, y + around.h + gap);
  }
  return bottom;
}

/** Related cards in groups, parents above their children; the cards without relations below them all. */
function layoutRelations(input: RelationsInput): ReadonlyMap<string, Box> {
  const neighbours = neighboursOf(input.edges);
  const degree = (key: string) => neighbours.get(key)?.length ?? 0;
  const groups: Map<string, Box>[] = [];
  const grouped = new Set<string>();
  for (const key of input.keys.filter(degree).sort((a, b) => degree(b) - degree(a))) {
    if (grouped.has(key)) continue;
    const rows = rowsAround(key, neighbours);
    for (const member of rows.flat()) grouped.add(member);
    groups.push(placeRows(rows, neighbours, input));
  }
  const loose = input.keys
    .filter((key) => !grouped.has(key))
    .map((key) => new Map([[key, { x: 0, y: 0, w: 0, h: 0, ...input.sizes.get(key) }]]));
  const boxes = new Map<string, Box>();
  // The inner call runs first and returns the y where the loose cards begin, its gap included;
  // without groups that is 0.
  shelve(loose, shelve(groups, 0, GROUP_GAP, boxes), LOOSE_GAP, boxes);
  return boxes;
}

/**
 * The same Map is returned until the input changes noticeably, so a caller must copy it before
 * adding boxes.
 */
export const layoutRelationsCached = cachedLayout(layoutRelations);
