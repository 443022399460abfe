import { endOf } from './formulas.ts';
import { leftOf, rightOf, type TextItem } from './items.ts';
import { countOf, groupRows, splitAtGaps } from './lines.ts';

export type Gap = [left: number, right: number];

/** With fewer lines side by side a page has no columns. */
const LEAST_LINES = 6;

/** The blank stretch between the two columns of a page. */
export function findColumnGutter(rows: TextItem[][], pageWidth: number, bodySize: number): Gap | null {
  const lettersOf = (run: TextItem[]) =>
    run.reduce((sum, { str, math }) => sum + (math ? 0 : countOf(str, /\p{L}/gu)), 0);
  const lines = rows
    .map((row) => row.filter(({ fs }) => fs >= 0.85 * bodySize))
    .map((row) =>
      splitAtGaps(row, 0.6 * bodySize)
        .filter((run) => lettersOf(run) >= 8)
        .map((run): Gap => [leftOf(run), rightOf(run)])
        .filter(([start, end]) => end - start >= 0.15 * pageWidth),
    )
    .filter((runs) => runs.length >= 2);
  const linesWith = (test: (run: Gap) => boolean) => lines.filter((runs) => runs.some(test)).length;
  if (lines.length < LEAST_LINES) return null;

  let gutter: Gap | null = null;
  let widest = 0;
  for (let x = Math.floor(0.35 * pageWidth), from = x; x <= Math.ceil(0.65 * pageWidth); x++) {
    if (linesWith(([start, end]) => start <= x + 0.5 && end >= x - 0.5) > 0.1 * lines.length) from = x + 1;
    else if (x - from + 1 > widest) [gutter, widest] = [[from, x], x - from + 1];
  }
  if (!gutter || widest < Math.max(0.6 * bodySize, 6)) return null;
  const [left, right] = gutter;
  const sides = [linesWith(([, end]) => end <= left + 1), linesWith(([start]) => start >= right - 1)];
  return Math.min(...sides) >= LEAST_LINES ? gutter : null;
}

/**
 * The gutter of a page whose second column is too short to be found beside the first, as on the last page of a paper:
 * many lines end at one place near the middle, few run across it, and text follows.
 */
export function gutterAfterColumn(rows: TextItem[][], pageWidth: number, bodySize: number): Gap | null {
  const runs = rows.flatMap((row) => splitAtGaps(row, 0.9 * bodySize)).map((run): Gap => [leftOf(run), rightOf(run)]);
  const long = runs.filter(([start, end]) => end - start >= 0.25 * pageWidth);
  const ends = long.map(([, end]) => end).filter((end) => end >= 0.35 * pageWidth && end <= 0.55 * pageWidth);
  const edge = ends.find((end) => ends.filter((other) => Math.abs(other - end) < 1).length >= LEAST_LINES);
  if (edge === undefined) return null;
  const after = edge + 0.6 * bodySize;
  const crossing = runs.filter(([start, end]) => start < after && end > after).length;
  return crossing < ends.length / 2 && runs.some(([start]) => start >= after) ? [edge, after] : null;
}

/** The columns of a page and what runs across them, in the order in which they are read. */
export function splitColumns(items: TextItem[], gutter: Gap | null, bodySize: number): TextItem[][] {
  if (!gutter) return [items];
  const middle = (gutter[0] + gutter[1]) / 2;
  const regions: TextItem[][] = [];
  let [left, right, across]: [TextItem[], TextItem[], TextItem[]] = [[], [], []];
  for (const row of groupRows(items)) {
    const crosses = splitAtGaps(row, 0.6 * bodySize).some((run) => leftOf(run) < middle && rightOf(run) > middle);
    if (crosses && left.length + right.length > 0) {
      regions.push(across, left, right);
      [left, right, across] = [[], [], []];
    }
    for (const item of row) (crosses ? across : item.x0 < middle ? left : right).push(item);
  }
  return [...regions, across, left, right].filter((region) => region.length > 0);
}

function gapsOf(row: TextItem[], width: number): Gap[] {
  const [start, end] = [leftOf(row), rightOf(row)];
  return row.slice(1).flatMap((item, at): Gap[] => {
    const from = endOf(row[at]!);
    const isGap = item.x0 - from >= 1.2 * item.fs && Math.min(from - start, end - item.x0) >= 0.25 * width;
    return isGap ? [[from, item.x0]] : [];
  });
}

/** The lines of some items as they are read: where rows share a wide gap, its left side comes first. */
export function readingOrder(items: TextItem[]): TextItem[][] {
  const width = rightOf(items) - leftOf(items);
  const stretches: { rows: TextItem[][]; gap?: Gap }[] = [];
  for (const row of groupRows(items)) {
    const gaps = gapsOf(row, width);
    const last = stretches.at(-1);
    const [from, to] = last?.gap ?? [0, 0];
    const shared = gaps
      .map(([left, right]): Gap => [Math.max(left, from), Math.min(right, to)])
      .find(([left, right]) => right - left >= row[0]!.fs);
    if (last && shared) {
      last.rows.push(row);
      last.gap = shared;
    } else stretches.push({ rows: [row], gap: gaps.sort(([a, b], [c, d]) => d - c - (b - a))[0] });
  }
  return stretches.flatMap(({ rows, gap }) => {
    if (!gap || rows.length < 2) return rows;
    const side = (isLeft: boolean) => rows.map((row) => row.filter(({ x1 }) => x1 <= gap[0] + 1 === isLeft));
    return [...side(true), ...side(false)];
  });
}
