/*
 * Finds the running titles and page numbers of a PDF page by comparing what stands near its edges
 * with the same strips of up to four neighbouring pages. Margin texts are normalised so that
 * changing numbers look alike, and are cached for each open document. `findRunningLines` judges
 * lines that are already built; `findRunningRuns` builds rough lines from raw runs, puts them to
 * the same test and hands back their runs.
 */
import type { PdfDocument } from '../document/open.ts';
import { type PageText, pageText, startOf, type TextRun } from '../document/page-text.ts';
import type { Line } from './lines.ts';

/** Running lines lie above and below these shares of the page's height. */
const TOP = 0.08;
const BOTTOM = 0.93;

/**
 * Each number becomes one `#`, so a title with a changing number stays equal from page to page:
 * "Chapter 3 | 41" gives "chapter#|#".
 */
const normalise = (text: string): string => text.toLowerCase().replace(/\s+/g, '').replace(/\d+/g, '#');
const isPageNumber = (text: string): boolean => /^[#/|–-]+$|^(?:page)?#(?:(?:\/|of)#)?$/.test(text);

function agree(one: string, other: string): boolean {
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  // Texts under 8 characters must be equal. Longer ones may differ a little at their ends: 10
  // characters within 12 agree (10 ≥ 9.6), within 13 they don't (10 < 10.4).
  return one === other || (short.length >= 8 && short.length >= 0.8 * long.length && long.includes(short));
}

function textsInMargins(text: PageText): string[] {
  const buckets = new Map<number, string>();
  for (const run of text.runs) {
    const { y } = startOf(text, run);
    if (!run.str.trim() || (y > TOP && y < BOTTOM)) continue;
    const bucket = Math.round((y * text.height) / 3);
    buckets.set(bucket, (buckets.get(bucket) ?? '') + run.str);
  }
  // A lone page number is just `#` by now and falls out here; `findRunningLines` knows it by its
  // form instead.
  return [...buckets.values()].map(normalise).filter(({ length }) => length >= 3);
}

const margins = new WeakMap<PdfDocument, Promise<string[]>[]>();

/** The normalised texts near the top and the bottom edge of a page. */
export function marginLines(opened: PdfDocument, page: number): Promise<string[]> {
  const pages = margins.get(opened) ?? [];
  margins.set(opened, pages);
  // The promise is stored before it settles, so calls at the same time read a page once. A page
  // that fails counts as one without margin texts, and stays so.
  pages[page] ??= pageText(opened, page).then(textsInMargins, () => []);
  return pages[page];
}

/** Those lines of a page that are its running titles and its number. */
export async function findRunningLines<T extends Pick<Line, 'top' | 'bottom' | 'text' | 'row'>>(
  opened: PdfDocument,
  page: number,
  lines: T[],
  pageHeight: number,
): Promise<Set<T>> {
  const candidates = lines.filter(({ top, bottom }) => top < TOP * pageHeight || bottom > BOTTOM * pageHeight);
  if (candidates.length === 0) return new Set();
  const neighbours = [page - 2, page - 1, page + 1, page + 2].filter((each) => each >= 1 && each <= opened.numPages);
  const known = (await Promise.all(neighbours.map((each) => marginLines(opened, each)))).flat();
  // Two agreeing texts are needed, unless the neighbours offer two at most: then a single equal
  // one is enough.
  const repeats = (text: string) =>
    known.filter((other) => agree(text, other)).length >= 2 || (known.length <= 2 && known.includes(text));
  // Rows are noted rather than lines, so a title beside a page number goes with it even if no
  // neighbour repeats it.
  const numbered = new Set(candidates.filter(({ text }) => isPageNumber(normalise(text))).map(({ row }) => row));
  return new Set(candidates.filter(({ text, row }) => numbered.has(row) || repeats(normalise(text))));
}

/** A gap this wide, in ems, sets a page number apart from the title beside it. */
const GAP = 1.5;

/** The runs of a page's running titles and its number. */
export async function findRunningRuns(opened: PdfDocument, page: number): Promise<ReadonlySet<TextRun>> {
  const text = await pageText(opened, page);
  const written = text.runs.filter(({ str }) => str.trim());
  const rows = Map.groupBy(written, (run) => Math.round((startOf(text, run).y * text.height) / 3));
  const lines = [...rows].flatMap(([row, runs]) => {
    const pieces: TextRun[][] = [];
    let end = -Infinity;
    // `end` begins at -Infinity, so the first run opens a piece and `pieces.at(-1)` exists.
    for (const run of runs.toSorted((one, other) => one.transform[4] - other.transform[4])) {
      const [left, size] = [run.transform[4], run.height];
      if (left - end >= GAP * size) pieces.push([]);
      pieces.at(-1)!.push(run);
      end = Math.max(end, left + run.width);
    }
    // The row is tested whole and in pieces, all under one `row`: "12" set apart from its title is
    // a page number, though the whole row isn't.
    return [runs, ...pieces].map((part) => {
      const bottom = startOf(text, part[0]!).y * text.height;
      const top = bottom - Math.max(...part.map(({ height }) => height));
      return { row, runs: part, top, bottom, text: part.map(({ str }) => str).join('') };
    });
  });
  return new Set([...(await findRunningLines(opened, page, lines, text.height))].flatMap(({ runs }) => runs));
}
