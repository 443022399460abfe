import type { PageRect, PdfAnchor } from '@lumivane/core/formats';
import { matchQuote, normalise, SHORTEST_QUOTE } from '../../quotes/index.ts';
import { loadedFonts } from '../document/glyph-places.ts';
import type { PdfDocument } from '../document/open.ts';
import { drawnText, type PageText, pageText, type TextRun } from '../document/page-text.ts';
import { findOverBreak, findQuoteInPdf, linesOf, MOST_PAGES, type PageRects, SHORTEST_ANYWHERE } from './in-pdf.ts';
import { glyphRect, type PageTextIndex, pageTextIndex } from './page-index.ts';

const middleIn = (from: number, size: number, low: number, room: number): boolean =>
  from + size / 2 >= low && from + size / 2 <= low + room;

const holdsMiddle = ([x, y, w, h]: PageRect, [left, top, width, height]: PageRect): boolean =>
  middleIn(left, width, x, w) && middleIn(top, height, y, h);

/** What of a run lies under rectangles of its page. */
function partUnder(text: PageText, run: TextRun, rects: readonly PageRect[], own: ReadonlySet<string>): string {
  const whole = glyphRect(text, run, 0, run.str.length - 1, own);
  if (!whole) return '';
  const [left, top, width, height] = whole;
  const touching = rects.filter(
    ([x, y, w, h]) => x < left + width && left < x + w && (middleIn(top, height, y, h) || middleIn(y, h, top, height)),
  );
  if (touching.length === 0) return '';
  if (touching.some(([x, , w]) => x <= left && left + width <= x + w)) return run.str;
  const isMarked = (character: number) => {
    const box = glyphRect(text, run, character, character, own);
    return box !== null && touching.some((rect) => holdsMiddle(rect, box));
  };
  return [...run.str.split('').keys()]
    .filter(isMarked)
    .map((character) => run.str[character])
    .join('');
}

async function wordsUnder(opened: PdfDocument, places: readonly PageRects[], read = pageText): Promise<string> {
  const own = loadedFonts();
  const words = places
    .filter(({ page }) => page <= opened.numPages)
    .map(async ({ page, rects }) => {
      const text = await read(opened, page);
      return text.runs.map((run) => partUnder(text, run, rects, own)).join('');
    });
  return normalise((await Promise.all(words)).join('')).norm;
}

/** Letters at the edge of a mark that may be missed or taken in, since fonts are measured roughly. */
const SLACK = 3;

/** Whether marked words are those that were quoted, as far as both go. */
function areQuoted(words: string, quote: string): boolean {
  const length = Math.min(words.length, quote.length);
  const edge = length > 4 * SLACK ? SLACK : 0;
  const at = words.indexOf(quote.slice(edge, length - edge));
  return length >= SHORTEST_QUOTE && at >= 0 && at <= edge + SLACK;
}

/** Whether marked words are nearly those that were quoted, or some of them. */
function areLike(words: string, quote: string): boolean {
  const length = Math.min(words.length, quote.length);
  if (length < SHORTEST_ANYWHERE) return false;
  const match = matchQuote(words.slice(0, length + SLACK), quote.slice(0, length));
  return match ? match.start <= SLACK : matchQuote(quote, words.slice(0, length)) !== null;
}

/** The place of a page's text that is nearest to a rectangle, of those that begin like `words`. */
function nearestStart(index: PageTextIndex, words: string, [left, top]: PageRect): number {
  const own = loadedFonts();
  let nearest = { at: -1, distance: Infinity };
  for (let at = index.norm.indexOf(words); at >= 0; at = index.norm.indexOf(words, at + 1)) {
    const [run, character] = index.at(at);
    const [x = 0, y = 0] = glyphRect(index.text, index.text.runs[run]!, character, character, own) ?? [];
    const distance = Math.hypot(x - left, y - top);
    if (distance < nearest.distance) nearest = { at, distance };
  }
  return nearest.at;
}

const NEAR = 2;

/** The pages up to a distance from one, from there outwards. */
function* pagesAround(opened: PdfDocument, page: number, farthest: number): Generator<number> {
  for (let step = 0; step <= farthest; step++)
    for (const each of new Set([page + step, page - step])) if (each >= 1 && each <= opened.numPages) yield each;
}

/** The place nearest to a mark that has these words unchanged. */
async function findUnchanged(opened: PdfDocument, words: string, mark: PageRects, farthest: number) {
  for (const page of pagesAround(opened, mark.page, farthest)) {
    const index = await pageTextIndex(opened, page).catch(() => null);
    const start = index ? nearestStart(index, words, mark.rects[0]!) : -1;
    if (index && start >= 0) return { page, index, start };
  }
  return null;
}

/** Letters of a quotation that tell its page when its whole is found nowhere unchanged. */
const PART = 24;

type Place = PageRects & Pick<PdfAnchor, 'more'>;

/** The place of a quotation's very words, and of what follows them as in the excerpt. */
async function findWords(
  opened: PdfDocument,
  anchor: PdfAnchor,
  quote: string,
  excerpt: string,
  farthest: number,
): Promise<Place | null> {
  const unchanged = await findUnchanged(opened, quote, anchor, farthest);
  if (unchanged) {
    const { page, index, start } = unchanged;
    let end = start + quote.length;
    while (end < index.norm.length && index.norm[end] === excerpt[end - start]) end++;
    return { page, rects: await linesOf(opened, page, index, start, end) };
  }
  for (const page of anchor.more ? pagesAround(opened, anchor.page, farthest) : []) {
    const found = page < opened.numPages && (await findOverBreak(opened, page, quote, { exactly: true }));
    if (found) return found;
  }
  return null;
}

/** The place of words that were changed a little. */
async function findChanged(opened: PdfDocument, anchor: PdfAnchor, quote: string, farthest: number) {
  const parts = quote.length < 2 * PART ? [] : [quote.slice(0, PART), quote.slice(-PART)];
  const places = await Promise.all(parts.map((part) => findUnchanged(opened, part, anchor, farthest)));
  const hint = places.find((place) => place !== null)?.page ?? Math.min(anchor.page, opened.numPages);
  return findQuoteInPdf(opened, anchor.quote!, hint);
}

async function findPlace(opened: PdfDocument, anchor: PdfAnchor, excerpt: string): Promise<PdfAnchor | null> {
  const { more, ...marked } = anchor;
  const quote = normalise(anchor.quote ?? '').norm;
  if (quote.length < SHORTEST_QUOTE || !marked.rects[0]) return anchor;
  const marks = [marked, ...(more ?? [])];
  const words = await wordsUnder(opened, marks);
  if (areQuoted(words, quote)) return anchor;
  if (areQuoted(await wordsUnder(opened, marks, drawnText), quote)) return anchor;
  const isAlike = areLike(words, quote);
  const farthest = isAlike || quote.length < SHORTEST_ANYWHERE ? NEAR : MOST_PAGES / 2;
  const written = normalise(excerpt).norm;
  const found =
    (await findWords(opened, anchor, quote, written.startsWith(quote) ? written : quote, farthest)) ??
    (isAlike ? null : await findChanged(opened, anchor, quote, farthest));
  if (found) return { ...marked, page: found.page, rects: found.rects, ...(found.more && { more: found.more }) };
  return isAlike ? anchor : null;
}

const known = new WeakMap<PdfDocument, Map<string, Promise<PdfAnchor | null>>>();

export const anchorKey = ({ page, rects, quote }: PdfAnchor): string => JSON.stringify([page, rects, quote]);

/**
 * Where an excerpt's words stand in a document that may have changed since; null when they are gone. What was marked
 * without words, as an area is, stays where it was.
 */
export function currentAnchor(opened: PdfDocument, anchor: PdfAnchor, excerpt = ''): Promise<PdfAnchor | null> {
  const places = known.get(opened) ?? new Map<string, Promise<PdfAnchor | null>>();
  known.set(opened, places);
  const key = anchorKey(anchor);
  const place = places.get(key) ?? findPlace(opened, anchor, excerpt).catch(() => anchor);
  places.set(key, place);
  return place;
}
