import type { PageRect } from '@lumivane/core/formats';
import { asTypedHan } from '@lumivane/core/text';
import { cleanQuote, type Match, matchQuote, normalise, SHORTEST_QUOTE } from '../../quotes/index.ts';
import { findRunningRuns } from '../analysis/running-lines.ts';
import { FIELD_FONT } from '../document/fields.ts';
import { loadPageFonts } from '../document/glyph-places.ts';
import type { PdfDocument } from '../document/open.ts';
import { type PageTextIndex, pageTextIndex, rangeRects, withoutRuns } from './page-index.ts';

export interface PageRects {
  page: number;
  rects: PageRect[];
}

export interface QuoteOnPage extends PageRects {
  how: Match['how'];
  /** The next page, when the quotation runs over the page break. */
  more?: PageRects[];
}

/** The lines that a stretch of a page's text covers, measured in the document's own fonts. */
export async function linesOf(opened: PdfDocument, page: number, index: PageTextIndex, start: number, end: number) {
  const fonts = new Set<string>();
  for (let position = start; position < end; position++) fonts.add(index.text.runs[index.at(position)[0]]!.fontName);
  await loadPageFonts(opened, page, fonts);
  return rangeRects(index, start, end);
}

/** Shorter quotations are only looked for near the hinted page. */
export const SHORTEST_ANYWHERE = 15;
export const MOST_PAGES = 1500;

/** A page's text without what stands on every page or in a form's fields, since a sentence runs on over that. */
async function bodyIndex(opened: PdfDocument, page: number): Promise<PageTextIndex> {
  const [index, running] = await Promise.all([pageTextIndex(opened, page), findRunningRuns(opened, page)]);
  const fields = index.text.runs.filter(({ fontName }) => fontName === FIELD_FONT);
  return withoutRuns(index, running.union(new Set(fields)));
}

/** Finds a normalised quotation that begins on a page and ends on the next one. */
export async function findOverBreak(
  opened: PdfDocument,
  page: number,
  wanted: string,
  { exactly = false, indexOf = bodyIndex } = {},
): Promise<QuoteOnPage | null> {
  const [index, next] = await Promise.all([indexOf(opened, page), indexOf(opened, page + 1)]);
  const { length } = index.norm;
  const text = index.norm + next.norm;
  const match = exactly && !text.includes(wanted) ? null : matchQuote(text, wanted);
  if (!match || match.start >= length || match.end <= length) return null;
  const rects = await linesOf(opened, page, index, match.start, length);
  const rest = await linesOf(opened, page + 1, next, 0, match.end - length);
  if (rects.length === 0) return null;
  return { page, rects, how: match.how, ...(rest.length > 0 && { more: [{ page: page + 1, rects: rest }] }) };
}

/** Finds a quotation in a PDF: first near the hinted page, then anywhere when it is long enough to be sure. */
export async function findQuoteInPdf(opened: PdfDocument, quote: string, hint?: number): Promise<QuoteOnPage | null> {
  const wanted = normalise(asTypedHan(cleanQuote(quote))).norm;
  if (wanted.length < SHORTEST_QUOTE) return null;
  const inside = (page: number) => Number.isInteger(page) && page >= 1 && page <= opened.numPages;
  const near = hint !== undefined && inside(hint) ? [0, 1, -1, 2, -2].map((step) => hint + step).filter(inside) : [];

  const onPage = async (page: number, exactly: boolean): Promise<QuoteOnPage | null> => {
    const index = await pageTextIndex(opened, page);
    if (exactly && !index.norm.includes(wanted)) return null;
    const match = matchQuote(index.norm, wanted);
    const rects = match ? await linesOf(opened, page, index, match.start, match.end) : [];
    return match && rects.length > 0 ? { page, rects, how: match.how } : null;
  };
  for (const exactly of [true, false])
    for (const page of near) {
      const found = await onPage(page, exactly);
      if (found) return found;
    }
  if (near.length > 0)
    for (const page of [hint!, hint! - 1].filter((each) => inside(each) && inside(each + 1))) {
      const found =
        (await findOverBreak(opened, page, wanted)) ??
        (await findOverBreak(opened, page, wanted, { indexOf: pageTextIndex }));
      if (found) return found;
    }
  if (wanted.length < SHORTEST_ANYWHERE || opened.numPages > MOST_PAGES) return null;
  for (let page = 1; page <= opened.numPages; page++) {
    const found = near.includes(page) ? null : await onPage(page, true);
    if (found) return found;
  }
  return null;
}
