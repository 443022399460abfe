/*
 * Turns a page's text runs into one normalised string that quotations are searched in, and turns a
 * stretch of that string back into rectangles on the page. `pageTextIndex` joins the runs and
 * keeps the way back from each normalised character, and `withoutRuns` lays a narrower view over
 * the same way back. `rangeRects` follows it to the runs, measures each with `glyphRect` and
 * merges the results into lines. Measuring takes the fonts that `loadedFonts` gives at that
 * moment, so `linesOf` loads a page's fonts before it asks for rectangles.
 */
import type { PageRect } from '@lumivane/core/formats';
import { normalise } from '../../quotes/index.ts';
import { loadedFonts, runExtent } from '../document/glyph-places.ts';
import type { PdfDocument } from '../document/open.ts';
import { onPage, type PageText, pageText, type TextRun } from '../document/page-text.ts';
import { mergeLineRects } from './line-rects.ts';

/** A page's text, prepared for finding quotations in it. */
export interface PageTextIndex {
  text: PageText;
  norm: string;
  /** For each character of `norm`, the run it came from and its index in that run's text. */
  at(position: number): readonly [run: number, character: number];
}

/**
 * Keyed by the text object itself: an index is found again only while `pageText` hands back the
 * same object, and can go when that object goes.
 */
const indexes = new WeakMap<PageText, PageTextIndex>();

export async function pageTextIndex(opened: PdfDocument, page: number): Promise<PageTextIndex> {
  const text = await pageText(opened, page);
  const known = indexes.get(text);
  if (known) return known;
  const { norm, at } = normalise(text.runs.map(({ str }) => str).join(''));
  // For the runs "ab" and "cde", `runs` becomes [0, 0, 1, 1, 1] and `starts` [0, 2], so joined
  // character 3 is character 3 - 2 = 1 of run 1. An empty run adds only a start, which keeps
  // `starts` in step with the run numbers.
  const runs: number[] = [];
  const starts: number[] = [];
  let start = 0;
  text.runs.forEach(({ str }, run) => {
    for (let character = 0; character < str.length; character++) runs.push(run);
    starts.push(start);
    start += str.length;
  });
  const runOf = Uint32Array.from(runs);
  const index: PageTextIndex = {
    text,
    norm,
    at(position) {
      const character = at[position]!;
      const run = runOf[character]!;
      return [run, character - starts[run]!];
    },
  };
  indexes.set(text, index);
  return index;
}

/** The same page without some of its runs. */
export function withoutRuns(index: PageTextIndex, runs: ReadonlySet<TextRun>): PageTextIndex {
  // Runs are compared by identity, so the set must hold the very objects of `index.text.runs`, not
  // copies.
  const isKept = (position: number) => !runs.has(index.text.runs[index.at(position)[0]]!);
  const kept = Array.from({ length: index.norm.length }, (_, position) => position).filter(isKept);
  const norm = kept.map((position) => index.norm[position]).join('');
  // The text stays whole, so that the run numbers from `at` still fit it; only the searched string
  // gets shorter.
  return { text: index.text, norm, at: (position) => index.at(kept[position]!) };
}

/** How far glyphs reach above and below their baseline, as shares of the font's size. */
const ASCENT = 0.98;
const DESCENT = 0.28;

const clamp = (value: number): number => Math.min(1, Math.max(0, value));

/** Where the characters `first` to `last` of a run stand on the page; none when they take no room. */
export function glyphRect(
  text: PageText,
  run: TextRun,
  first: number,
  last: number,
  own = loadedFonts(),
): PageRect | null {
  const [a, b, c, d, e, f] = run.transform as number[] as [number, number, number, number, number, number];
  // The lengths of the two axes turn them into directions, also for rotated text; 1 stands in for
  // a zero length, which can't be divided by.
  const [along, up] = [Math.hypot(a, b) || 1, Math.hypot(c, d) || 1];
  const height = run.height || Math.hypot(c, d);
  const corners = runExtent(run, text.styles, own, first, last).flatMap((share) => {
    const far = run.width * share;
    const [x, y] = [e + (a / along) * far, f + (b / along) * far];
    // A run of height 10 on a baseline at 90 reaches from 87.2 to 99.8 in document units.
    return [-DESCENT, ASCENT].map((rise) => onPage(text, x + (c / up) * height * rise, y + (d / up) * height * rise));
  });
  // A run that lies wholly off the page collapses onto its edge here, and so gives null below.
  const [xs, ys] = [corners.map(({ x }) => clamp(x)), corners.map(({ y }) => clamp(y))];
  const [left, top] = [Math.min(...xs), Math.min(...ys)];
  const [width, tall] = [Math.max(...xs) - left, Math.max(...ys) - top];
  return width > 0 && tall > 0 ? [left, top, width, tall] : null;
}

const MOST_RECTS = 60;
const MOST_TRAILING = 3;
const TRAILING = /[\p{Pe}\p{Pf}\p{Po}"'”’]/u;

/** The lines that a stretch of the normalised text covers. */
export function rangeRects(index: PageTextIndex, start: number, end: number): PageRect[] {
  const spans = new Map<number, { first: number; last: number }>();
  // A span reaches from the lowest to the highest character met in a run, so signs that
  // normalising dropped in between are covered too.
  for (let position = start; position < end; position++) {
    const [run, character] = index.at(position);
    const span = spans.get(run);
    if (!span) spans.set(run, { first: character, last: character });
    else {
      span.first = Math.min(span.first, character);
      span.last = Math.max(span.last, character);
    }
  }
  const { runs } = index.text;
  // Only the run in which the quotation ends may grow, by up to three closing signs that follow it
  // directly.
  const final = end > start ? index.at(end - 1)[0] : undefined;
  const span = final === undefined ? undefined : spans.get(final);
  if (span)
    for (let step = 0; step < MOST_TRAILING && TRAILING.test(runs[final!]!.str[span.last + 1] ?? ''); step++)
      span.last++;
  const own = loadedFonts();
  const rects = [...spans].map(([run, { first, last }]) => glyphRect(index.text, runs[run]!, first, last, own));
  // The limit counts merged lines, not runs, and keeps the topmost ones.
  return mergeLineRects(rects.filter((rect) => rect !== null)).slice(0, MOST_RECTS);
}
