import type { PageRect } from '@lumivane/core/formats';
import { mergeSelectionRects } from '../quotes/line-rects.ts';
import type { Reader } from '../reader/reader.ts';
import { scrollAtEdges } from './edge-scroll.ts';
import { caretNear } from './nearest-text.ts';
import { cleanSelectedText } from './selected-text.ts';

/** Pixels that a press may move and still be a click. */
export const CLICK = 4;
/** Wider boxes are those of the page, not of a text. */
const WIDEST = 0.98;
/** Below the fingers and the system's own menu. */
const BELOW_FINGERS = 92;

/**
 * Selects text while the pressed mouse moves. The browser's own selection would run to the end of the page whenever the
 * pointer is between two lines; this one takes the text that is nearest.
 */
export function selectByDrag(reader: Reader, press: MouseEvent): void {
  const [view, column] = [reader.view.current, reader.column.current];
  const selection = getSelection();
  const anchor = column && caretNear(column, press.clientX, press.clientY);
  if (!view || !column || !selection || !anchor) return;
  const pointer = { x: press.clientX, y: press.clientY };
  const released = new AbortController();
  const { signal } = released;
  const options = { signal, capture: true };
  let moving = false;
  const extend = () => {
    const focus = caretNear(column, pointer.x, pointer.y);
    if (focus) selection.setBaseAndExtent(anchor.node, anchor.offset, focus.node, focus.offset);
  };
  const move = (event: PointerEvent) => {
    pointer.x = event.clientX;
    pointer.y = event.clientY;
    if (reader.store.getState().area) return released.abort();
    if (!moving) {
      if (Math.hypot(pointer.x - press.clientX, pointer.y - press.clientY) < CLICK) return;
      moving = true;
      reader.store.setState({ selectionPopup: null, areaPopup: null });
      scrollAtEdges(view, column, { zone: 0, at: () => pointer, scrolled: extend, signal });
    }
    extend();
  };
  const end = (event: PointerEvent) => {
    released.abort();
    // A release beside the pages brings no click to them.
    if (moving && event.target instanceof Node && !column.contains(event.target)) openSelectionPopup(reader, selection);
  };
  window.addEventListener('pointermove', move, options);
  window.addEventListener('pointerup', end, options);
  window.addEventListener('pointercancel', () => released.abort(), options);
}

/** Moves the end of a selection to a point of the window. */
export function extendSelection({ column }: Reader, { clientX, clientY }: MouseEvent, selection: Selection): void {
  const focus = column.current && caretNear(column.current, clientX, clientY);
  if (focus) selection.extend(focus.node, focus.offset);
}

/** The rectangles of a selection on one page, and only there. */
function rectsOnPage(page: Element, range: Range): PageRect[] {
  const rects = [...range.getClientRects()].filter(({ width, height }) => width > 1 && height > 1);
  return [...page.querySelectorAll('.pdf-slice')].flatMap((slice) => {
    const [frame, sheet] = [slice, slice.querySelector('.pdf-sheet')!].map((element) =>
      element.getBoundingClientRect(),
    );
    return rects
      .filter(({ width, top, bottom }) => {
        const middle = (top + bottom) / 2;
        return width < WIDEST * sheet!.width && middle >= frame!.top && middle <= frame!.bottom;
      })
      .filter(({ top, bottom }) => top >= sheet!.top - 2 && bottom <= sheet!.bottom + 2)
      .map(
        ({ left, top, width, height }): PageRect => [
          (left - sheet!.left) / sheet!.width,
          (top - sheet!.top) / sheet!.height,
          width / sheet!.width,
          height / sheet!.height,
        ],
      );
  });
}

/** Offers to excerpt what is selected. A selection over several pages keeps its text, and its place on the first one. */
export function openSelectionPopup({ store }: Reader, selection: Selection): void {
  const range = selection.getRangeAt(0);
  const start = range.startContainer;
  const page = (start instanceof Element ? start : start.parentElement)?.closest<HTMLElement>('.pdf-page');
  if (!page) return;
  const rects = mergeSelectionRects(rectsOnPage(page, range));
  const text = cleanSelectedText(selection.toString());
  if (rects.length === 0 || !text) return;
  const { left, width, top, bottom } = range.getBoundingClientRect();
  const y = matchMedia('(pointer: coarse)').matches ? bottom + BELOW_FINGERS : top;
  store.setState({
    areaPopup: null,
    selectionPopup: { page: Number(page.dataset.page), rects, text, x: left + width / 2, y },
  });
}
