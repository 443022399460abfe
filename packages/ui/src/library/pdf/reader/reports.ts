/*
 * Passes the current page on to the pane while a document is open, and stores the scroll position
 * whenever scrolling comes to rest.
 */
import { useEffect } from 'react';
import { pdfPlaces, reportPanePage } from '../../reading/index.ts';
import { useScrollRest } from '../../reading-tools/index.ts';
import { anchorAt } from '../pages/layout.ts';
import { useReader, useReaderState } from '../state/reader.ts';

const round3 = (value: number): number => Math.round(value * 1000) / 1000;

/** Tells the application which page is read, and remembers the place for the next time. */
export function useReports(): void {
  const reader = useReader();
  const { store, view, set, path, pane } = reader;
  const opened = useReaderState((state) => state.opened);
  const page = useReaderState((state) => state.page);
  const pageCount = opened?.numPages ?? 0;

  useEffect(() => {
    // The count is 0 until a document is open, so no page is reported before that.
    if (pageCount > 0) reportPanePage(pane, { page, pageCount });
  }, [pane, page, pageCount]);

  useScrollRest(view, opened !== null, () => {
    const { layout } = store.getState();
    const anchor = layout && view.current && anchorAt(layout, view.current.scrollTop);
    // Layout indexes count from 0, stored pages from 1: index 4 with y -0.02 is kept as page 5,
    // share 0.
    if (anchor) pdfPlaces.remember(set, path, anchor.i + 1, round3(Math.max(0, anchor.y)));
  });
}
