/*
 * Passes the open document's page and page count on to the pane, and stores the scroll position
 * once scrolling has come to rest. The page number comes from the reader's state, while the stored
 * place is worked out from the layout and the view's offset when the timer fires.
 */
import { useEffect } from 'react';
import { reportPanePage } from '../../source-view/index.ts';
import { anchorAt } from '../pages/layout.ts';
import { rememberPlace } from './places.ts';
import { useReader, useReaderState } from './reader.ts';

/** How long the view has to rest until its place is remembered, in milliseconds. */
const REST = 600;

/** Tells the application which page is read, and remembers the place for the next time. */
export function useReports(): void {
  const reader = useReader();
  const { store, view, set, path, pane } = reader;
  const opened = useReaderState((state) => state.opened);
  const page = useReaderState((state) => state.page);
  const pageCount = opened?.numPages ?? 0;

  useEffect(() => {
    if (pageCount > 0) reportPanePage(pane, { page, pageCount });
  }, [pane, page, pageCount]);

  useEffect(() => {
    const element = view.current;
    if (!opened || !element) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // The layout is read when the timer fires, not when the effect starts, so a zoom in between is
    // measured with the new page offsets.
    const remember = () => {
      timer = undefined;
      const { layout } = store.getState();
      const anchor = layout && anchorAt(layout, element.scrollTop);
      // `anchor.i` counts from 0 and stored pages from 1, so index 4 is kept as page 5.
      if (anchor) rememberPlace(set, path, { page: anchor.i + 1, y: Math.max(0, anchor.y) });
    };
    const moved = () => {
      clearTimeout(timer);
      timer = setTimeout(remember, REST);
    };
    element.addEventListener('scroll', moved, { passive: true });
    return () => {
      element.removeEventListener('scroll', moved);
      // An unset timer means that no move waits to be stored, and cleanup then writes nothing.
      if (timer === undefined) return;
      clearTimeout(timer);
      remember();
    };
  }, [opened, view, store, set, path]);
}
