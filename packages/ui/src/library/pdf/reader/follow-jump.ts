import type { PageRect } from '@lumivane/core/formats';
import { useEffect } from 'react';
import { type NavTarget, useAppStore } from '../../../frame/app/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { findQuoteInPdf, type PageRects } from '../quotes/in-pdf.ts';
import { type Reader, TEMPORARY, useReader, useReaderState } from './reader.ts';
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
}

/** Where a target leads in this reader's source; none when it leads elsewhere. */
function placeIn({ set, path }: Reader, target: NavTarget): Place | null {
  const { vault, set: openSet } = useAppStore.getState();
  if ('card' in target) {
    const card = vault?.card(target.card);
    const anchor = card?.set === set && card.source === path ? card.anchor : undefined;
    return anchor?.type === 'pdf' ? { page: anchor.page, rects: anchor.rects, card: target.card } : null;
  }
  const { source, page, rects, quote } = target;
  return source === path && openSet === set && page !== undefined ? { page, rects, quote } : null;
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
  const { page, rects, quote, card } = place;
  const [first] = rects ?? [];
  const arrives = scrollToPlace(reader, page, first ?? 0, first || card ? PLACE : PAGE);
  if (!arrives) return;
  followed = target.nonce;
  if (card) flash(reader, card);
  else if (rects && first) showPlaces(reader, [{ page, rects }]);
  else if (quote) void showQuote(reader, opened, quote, page, target.nonce);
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
