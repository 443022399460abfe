import { type PagePiece, pagePieces } from '../pages/pieces.ts';
import type { ReaderState } from '../state/reader.ts';

/** What decides how the pages are cut. */
export type Inserts = Pick<ReaderState, 'annotations' | 'resizedBand' | 'translations' | 'onlyTranslations'>;

/** Less of a page's height shows no letter. */
const SLIVER = 0.002;
const WHOLE = pagePieces(1, { folds: [], bands: [] });

/** The pieces of every page. A page that is cut as `before` keeps its list, and so is not shown anew. */
export function cutPages(count: number, inserts: Inserts, before: PagePiece[][] = []): PagePiece[][] {
  const { annotations, resizedBand, translations, onlyTranslations } = inserts;
  const folds = annotations?.folds ?? [];
  // What a band holds moves nothing; its view reads that by itself.
  const bands = (annotations?.bands ?? []).map(({ id, page, at, h, kind }) => ({
    id,
    page,
    at,
    kind,
    h: id === resizedBand?.id ? resizedBand.h : h,
  }));
  const cut = new Set([...folds, ...bands, ...translations].map(({ page }) => page));
  return Array.from({ length: count }, (_, index) => {
    const page = index + 1;
    if (!cut.has(page)) return WHOLE;
    const slices = pagePieces(page, { folds, bands: [] }).filter((piece) => piece.kind === 'content');
    // A paragraph that is folded away takes its translation with it.
    const shows = ({ top, bottom } = { top: 0, bottom: 1 }) =>
      slices.some(({ y0, y1 }) => Math.min(y1, bottom) - Math.max(y0, top) > SLIVER);
    const translated = translations.filter((one) => one.page === page && shows(one.original));
    const pieces = pagePieces(page, { folds, bands }, translated, onlyTranslations);
    return JSON.stringify(pieces) === JSON.stringify(before[index]) ? before[index]! : pieces;
  });
}
