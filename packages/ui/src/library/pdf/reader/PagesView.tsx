/*
 * Shows the scrolling column of pages and ties the view's events to the reader. `useView` measures
 * the room and asks for a layout; `PagesView` gives the column that layout's full size, and
 * `NearPages` mounts only the pages in the near and held spans. Scrolling calls `lookAround`,
 * while presses, moves and clicks are caught once on the column and passed on with the reader. The
 * reader object is shared by all of this, and its store decides what renders again.
 */
import { useEffect, useLayoutEffect } from 'react';
import { endsWay, followSelectionKeys, followTouchSelection } from '../../reading-tools/index.ts';
import { AreaOutline } from '../excerpt/AreaLayer.tsx';
import { ExcerptPopups } from '../excerpt/ExcerptPopups.tsx';
import { onPageClick, onPageMouseDown, onPageMove, onPagePointerDown } from '../excerpt/pages-events.ts';
import { openSelectionPopup } from '../excerpt/selection.ts';
import { lookAround, relayout, restoreScrollAnchor } from '../navigation/scrolling.ts';
import { zoomByGesture } from '../navigation/zoom.ts';
import type { CardHighlight, HighlightsByPage } from '../pages/highlights.ts';
import { type PageSpan, useReader, useReaderState } from '../state/reader.ts';
import { PageColumn } from './PageColumn.tsx';
import { useHighlights } from './use-highlights.ts';

/** The pages in their scroll view. */
export function PagesView() {
  const reader = useReader();
  const layout = useReaderState((state) => state.layout);
  const areaMode = useReaderState((state) => state.areaMode || state.tool !== null);
  const { cards, highlights } = useHighlights();
  useView();

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when a new layout shows
  useLayoutEffect(() => {
    // Both run before the browser paints, so a new layout isn't seen at the old scroll position.
    // The position is restored first, so that the reader looks around from there.
    restoreScrollAnchor(reader);
    lookAround(reader);
  }, [reader, layout]);

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    <div ref={reader.view} className={areaMode ? 'read-view pdf-view drawing' : 'read-view pdf-view'} tabIndex={0}>
      {/* biome-ignore lint/a11y: what a press does here has its buttons and keys elsewhere */}
      <div
        ref={reader.column}
        className="pdf-column"
        style={{ width: layout?.width, height: layout?.height }}
        onPointerDown={({ nativeEvent }) => onPagePointerDown(reader, nativeEvent)}
        onMouseDown={({ nativeEvent }) => onPageMouseDown(reader, nativeEvent)}
        onMouseMove={({ nativeEvent }) => onPageMove(reader, nativeEvent, cards)}
        onClick={({ nativeEvent }) => onPageClick(reader, nativeEvent, cards)}
      >
        <NearPages highlights={highlights} />
        <AreaOutline />
        <ExcerptPopups />
      </div>
    </div>
  );
}

/**
 * One shared list, since `PageColumn` is memoised and a new empty array at each render would make
 * pages without highlights render again.
 */
const none: readonly CardHighlight[] = [];

/**
 * Both ends count: a span from 2 to 4 gives 2, 3 and 4.
 */
const pagesOf = (span: PageSpan | null): number[] =>
  span ? Array.from({ length: span.last - span.first + 1 }, (_, at) => span.first + at) : [];

/** Only the pages near the view are there; the others are room in the column. */
function NearPages({ highlights }: { highlights: HighlightsByPage }) {
  const opened = useReaderState((state) => state.opened);
  const layout = useReaderState((state) => state.layout);
  const near = useReaderState((state) => state.near);
  const held = useReaderState((state) => state.held);
  const flashed = useReaderState((state) => state.flashed);
  if (!opened || !layout) return null;
  // The spans may overlap, so the set drops doubles, and sorting keeps the pages in reading order
  // in the DOM: held 2 to 3 and near 3 to 5 give 2, 3, 4, 5. A page that is only held stays
  // mounted but isn't near, so it draws no picture.
  const pages = [...new Set([...pagesOf(held), ...pagesOf(near)])].sort((one, other) => one - other);
  // Layout lists count from 0; the page number and the highlights count from 1.
  return pages.map((index) => {
    const size = layout.sizes[index];
    const scale = layout.scaleOf(index);
    return size ? (
      <PageColumn
        key={index}
        opened={opened}
        page={index + 1}
        top={layout.tops[index]!}
        width={layout.width}
        height={size.h * scale}
        scale={scale}
        pieces={layout.segsByPage[index]!}
        isNear={index >= near.first && index <= near.last}
        highlights={highlights.get(index + 1) ?? none}
        flashed={flashed}
      />
    ) : null;
  });
}

/** Follows the view's size, its scrolling and its gestures. */
function useView(): void {
  const reader = useReader();
  useLayoutEffect(() => {
    const view = reader.view.current;
    if (!view) return;
    const measure = () => relayout(reader, { room: view.clientWidth });
    // The first layout doesn't wait for the observer, which reports only later.
    measure();
    const watching = new ResizeObserver(measure);
    watching.observe(view);
    return () => watching.disconnect();
  }, [reader]);

  useEffect(() => {
    const view = reader.view.current;
    if (!view) return;
    const listening = new AbortController();
    // None of these listeners holds up scrolling, and the one signal removes them all together.
    const options = { passive: true, signal: listening.signal };
    const arrived = ({ type }: Event) => {
      // A wheel, press or key drops the aim at once, as the reader has taken over. The end of a
      // scroll drops it only when `endsWay` agrees; otherwise the aim stays for a later event.
      if (type !== 'scrollend' || !reader.aim || endsWay(view, reader.aim)) reader.aim = null;
    };
    view.addEventListener('scroll', () => lookAround(reader), options);
    for (const event of ['scrollend', 'wheel', 'pointerdown', 'keydown'])
      view.addEventListener(event, arrived, options);
    const offerTouched = followTouchSelection(
      () => reader.column.current,
      (selection) => void openSelectionPopup(reader, selection),
    );
    const endKeys = followSelectionKeys({
      view,
      texts: '.pdf-text',
      offer: (selection) => void openSelectionPopup(reader, selection),
      withdraw: () => reader.store.setState({ selectionPopup: null }),
    });
    // Building this list also starts the zoom gestures. Whatever is started in this effect needs
    // its ending in here, or it would outlive the view.
    const ends = [() => listening.abort(), zoomByGesture(reader, view), offerTouched, endKeys];
    return () => {
      for (const end of ends) end();
    };
  }, [reader]);
}
