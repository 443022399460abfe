/*
 * Follows a drag over the pages and turns the rectangle it leaves into parts of pages. While the
 * drag lasts, the rectangle stands in the store as `area`, in pixels of the column. On release it
 * is cut along the slices of the layout, and the parts go to `placeFolds` with the fold tool or
 * else into `areaPopup`. One abort signal ends the listeners and the scrolling at the edges
 * together.
 */
import type { PageRect } from '@lumivane/core/formats';
import { placeFolds } from '../inserts/placing.ts';
import type { PageLayout } from '../pages/layout.ts';
import { pieceHeight } from '../pages/pieces.ts';
import { roundRect } from '../quotes/line-rects.ts';
import type { AreaBox, Segment } from '../state/excerpt.ts';
import type { Reader } from '../state/reader.ts';
import { scrollAtEdges } from './edge-scroll.ts';

/** Smaller parts of an area were not meant. */
const LEAST = 4;

/** The parts of pages that an area covers, from top to bottom: one for each slice of a page that it meets. */
export function boxSegments(layout: PageLayout, { x0, y0, x1, y1 }: AreaBox): Segment[] {
  // The corners come in the order of the drag, so either can be the smaller one. The sides are
  // held within the page's width here, while the heights are cut by each piece below.
  const [left, right] = [Math.max(0, Math.min(x0, x1)), Math.min(layout.width, Math.max(x0, x1))];
  const [top, bottom] = [Math.min(y0, y1), Math.max(y0, y1)];
  const segments: Segment[] = [];
  layout.segsByPage.forEach((pieces, index) => {
    const size = layout.sizes[index];
    if (!size) return;
    const height = size.h * layout.scaleOf(index);
    let pieceTop = layout.tops[index]!;
    for (const piece of pieces) {
      const pieceBottom = pieceTop + pieceHeight(piece, height);
      const [from, to] = [Math.max(top, pieceTop), Math.min(bottom, pieceBottom)];
      if (piece.kind === 'content' && right - left >= LEAST && to - from >= LEAST) {
        // Where the whole page would begin if nothing above this piece were folded, so that shares
        // count from the unfolded page. On a page 1000 pixels high, a piece with `y0` 0.6 shown at
        // 450 gives -150, and a cut at 500 becomes 0.65.
        const sheetTop = pieceTop - piece.y0 * height;
        const rect: PageRect = [
          left / layout.width,
          (from - sheetTop) / height,
          (right - left) / layout.width,
          (to - from) / height,
        ];
        segments.push({ page: index + 1, rect: roundRect(rect) });
      }
      // Pieces that are skipped take up room as well, so the next one must start below them.
      pieceTop = pieceBottom;
    }
  });
  return segments;
}

/** Draws an area from a press to wherever its pointer is released, and then folds it or offers to excerpt it. */
export function startArea(reader: Reader, press: PointerEvent): void {
  const { store } = reader;
  const [view, column] = [reader.view.current, reader.column.current];
  if (!view || !column) return;
  // Kept in pixels of the window, because scrolling moves the column under a resting pointer;
  // `follow` then works out the column position again from the same values.
  const pointer = { x: press.clientX, y: press.clientY };
  const folding = store.getState().tool === 'fold';
  const released = new AbortController();
  const { signal } = released;
  // Closing a popover keeps a release from whatever listens later.
  const options = { signal, capture: true };
  const inColumn = () => {
    const { left, top } = column.getBoundingClientRect();
    return { x: pointer.x - left, y: pointer.y - top };
  };
  const inWindow = ({ x0, y0, x1, y1 }: AreaBox) => {
    const { left, top } = column.getBoundingClientRect();
    return { x: left + (x0 + x1) / 2, y: top + Math.min(y0, y1), bottom: top + Math.max(y0, y1) };
  };
  // Taken once, in pixels of the column, so the first corner stays on its spot of the page however
  // far the view scrolls.
  const start = inColumn();
  const follow = () => {
    const { x, y } = inColumn();
    // A fold takes the full width, so that only the height of the drag counts.
    const across = folding ? { x0: 0, x1: column.offsetWidth } : { x0: start.x, x1: x };
    store.setState({ area: { ...across, y0: start.y, y1: y } });
  };
  const move = (event: PointerEvent) => {
    pointer.x = event.clientX;
    pointer.y = event.clientY;
    if (store.getState().longPress) getSelection()?.removeAllRanges();
    follow();
  };
  // Null means that the drag was given up, which yields no segments and thus no fold or popup. A
  // real release first moves the area to its final point, so the state must be read after that. An
  // area below the least size ends without a result too.
  const end = (event: PointerEvent | null) => {
    if (event) move(event);
    released.abort();
    const { area, layout } = store.getState();
    const segments = event && area && layout ? boxSegments(layout, area) : [];
    store.setState({ longPress: false });
    if (segments.length > 0 && folding) void placeFolds(reader, segments);
    else if (area && segments.length > 0) store.setState({ areaPopup: { segments, ...inWindow(area) } });
    // The click that follows the release still belongs to the drag.
    setTimeout(() => store.setState({ area: null }));
  };

  store.setState({ areaPopup: null, selectionPopup: null });
  // Sets `area` at once, still without height, so that the mouse press that follows finds it and
  // starts no text selection.
  follow();
  // Other pointers, such as a second finger, neither move nor end this drag.
  const on = (type: 'pointermove' | 'pointerup' | 'pointercancel', act: (event: PointerEvent) => void) =>
    window.addEventListener(type, (event) => event.pointerId === press.pointerId && act(event), options);
  on('pointermove', move);
  on('pointerup', end);
  on('pointercancel', () => end(null));
  window.addEventListener('keydown', (event) => event.key === 'Escape' && end(null), options);
  view.addEventListener('scroll', follow, { signal });
  scrollAtEdges(view, column, { at: () => pointer, scrolled: follow, signal });
}
