import type { PageRect, PdfAnchor } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { type NavTarget, useAppStore } from '../../../frame/app/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { currentAnchor } from '../quotes/current-place.ts';
import { findQuoteInPdf, type PageRects } from '../quotes/in-pdf.ts';
import { type Reader, TEMPORARY, useReader, useReaderState } from '../state/reader.ts';
import { scrollToPlace } from './scrolling.ts';

/** Where a highlighted place and the top of a page come to lie below the view's top, in pixels. */
export const PLACE = 140;
export const PAGE = 8;
const FLASH = 1300;

/** Emphasises a card's highlights for a moment. */
function flash(reader: Reader, card: string): void {
  clearTimeout(reader.flashing);
  reader.store.setState({ flashed: card });
  reader.flashing = setTimeout(() => reader.store.setState({ flashed: null }), FLASH);
}

function showPlaces(reader: Reader, places: PageRects[]): void {
  reader.store.setState({ temporary: places });
  flash(reader, TEMPORARY);
}

/** The last target that was acted on. It stays so when the source is left and opened again. */
let followed = 0;

interface Place {
  page: number;
  rects?: PageRect[];
  quote?: string;
  /** Key of the card whose place it is. */
  card?: string;
  /** What was marked there, when it was. Its words may have moved since. */
  anchor?: PdfAnchor;
  excerpt?: string;
  /** The user knows already that this is another source. */
  isTold?: boolean;
}

/** Where a target leads in this reader's source; none when it leads elsewhere. */
function placeIn({ set, path }: Reader, target: NavTarget): Place | null {
  const { vault, set: openSet } = useAppStore.getState();
  if ('card' in target) {
    const card = vault?.card(target.card);
    const anchor = card?.set === set && card.source === path ? card.anchor : undefined;
    if (anchor?.type !== 'pdf') return null;
    const { card: key, isTold } = target;
    return { page: anchor.page, rects: anchor.rects, card: key, anchor, excerpt: card?.excerpt, isTold };
  }
  const { source, page, rects, quote } = target;
  if (source !== path || openSet !== set || page === undefined) return null;
  return { page, rects, quote, ...(rects && quote && { anchor: { type: 'pdf', page, rects, quote } }) };
}

/** The page that a waiting target leads to; a document opens there. */
export function wantedPage(reader: Reader): number | null {
  const { navTarget } = useAppStore.getState();
  return navTarget && navTarget.nonce !== followed ? (placeIn(reader, navTarget)?.page ?? null) : null;
}

/** Follows a navigation target once; one whose page is not laid out yet waits for the next change. */
export function followJump(reader: Reader, target: NavTarget): void {
  const { opened } = reader.store.getState();
  const place = target.nonce === followed ? null : placeIn(reader, target);
  if (!opened || !place) return;
  const { page, rects, quote, card, anchor } = place;
  const [first] = rects ?? [];
  const arrives = scrollToPlace(reader, page, first ?? 0, first || card ? PLACE : PAGE);
  // Of a file that became shorter, the page may be gone for good.
  if (!arrives && !(anchor && page > opened.numPages)) return;
  followed = target.nonce;
  if (card) flash(reader, card);
  else if (rects && first && !anchor) showPlaces(reader, [{ page, rects }]);
  else if (quote && !first) void showQuote(reader, opened, quote, page, target.nonce);
  if (anchor) void followWords(reader, opened, anchor, place, target.nonce);
}

/** Goes on to where the marked words stand now, or says that they are gone. */
async function followWords(reader: Reader, opened: PdfDocument, anchor: PdfAnchor, place: Place, nonce: number) {
  const now = await currentAnchor(opened, anchor, place.excerpt);
  if (followed !== nonce || reader.store.getState().opened !== opened) return;
  if (!now || now.page > opened.numPages) {
    if (!place.isTold) useAppStore.getState().showToast(tx('文件改过了，里面找不到这段摘录'));
    return;
  }
  if (now !== anchor) scrollToPlace(reader, now.page, now.rects[0] ?? 0, PLACE);
  if (place.card) flash(reader, place.card);
  else showPlaces(reader, [now, ...(now.more ?? [])]);
}

/** Looks for a quotation and shows it, unless something else was asked for meanwhile. */
async function showQuote(reader: Reader, opened: PdfDocument, quote: string, page: number, nonce: number) {
  // A page whose text can't be read leaves the view at its top.
  const found = await findQuoteInPdf(opened, quote, page).catch(() => null);
  if (!found || followed !== nonce || reader.store.getState().opened !== opened) return;
  scrollToPlace(reader, found.page, found.rects[0] ?? 0, PLACE);
  showPlaces(reader, [found, ...(found.more ?? [])]);
}

/** Keeps this reader at the places that the application asks for. */
export function useJumps(): void {
  const reader = useReader();
  const opened = useReaderState((state) => state.opened);
  const layout = useReaderState((state) => state.layout);
  const target = useAppStore((app) => app.navTarget);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a waiting target is tried again when the layout changes
  useEffect(() => {
    if (target && layout) followJump(reader, target);
  }, [reader, target, opened, layout]);
}
