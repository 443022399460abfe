import { useEffect } from 'react';
import { type NavTarget, useAppStore } from '../../app/index.ts';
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

/** Follows a navigation target once; one whose page is not laid out yet waits for the next change. */
export function followJump(reader: Reader, target: NavTarget): void {
  const { set, path, store } = reader;
  const { opened } = store.getState();
  if (!opened || target.nonce === reader.followed) return;
  const go = (page: number, y: number, below: number): boolean => {
    if (!scrollToPlace(reader, page, y, below)) return false;
    reader.followed = target.nonce;
    return true;
  };

  const { vault, set: openSet } = useAppStore.getState();
  if ('card' in target) {
    const card = vault?.card(target.card);
    const anchor = card?.set === set && card.source === path ? card.anchor : undefined;
    if (anchor?.type === 'pdf' && go(anchor.page, anchor.rects?.[0]?.[1] ?? 0, PLACE)) flash(reader, target.card);
    return;
  }
  const { page, rects, quote } = target;
  if (target.source !== path || openSet !== set || page === undefined) return;
  if (rects?.[0]) {
    if (go(page, rects[0][1], PLACE)) showPlaces(reader, [{ page, rects }]);
    return;
  }
  if (!go(page, 0, PAGE) || !quote) return;
  void findQuoteInPdf(opened, quote, page).then(
    (found) => {
      if (!found || reader.followed !== target.nonce || store.getState().opened !== opened) return;
      scrollToPlace(reader, found.page, found.rects[0]?.[1] ?? 0, PLACE);
      showPlaces(reader, [found, ...(found.more ?? [])]);
    },
    // A page whose text can't be read leaves the view at its top.
    () => {},
  );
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
