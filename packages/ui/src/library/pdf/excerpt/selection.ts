import type { PageRect } from '@lumivane/core/formats';
import { BELOW_FINGERS, isTouched } from '../../reading-tools/index.ts';
import { mergeSelectionRects } from '../quotes/line-rects.ts';
import type { Reader } from '../reader/reader.ts';
import { scrollAtEdges } from './edge-scroll.ts';
import { caretNear } from './nearest-text.ts';
import { cleanSelectedText } from './selected-text.ts';

/** Pixels that a press may move and still be a click. */
export const CLICK = 4;
/** Wider boxes are those of the page, not of a text. */
const WIDEST = 0.98;
/** So that a full-screen window scrolls too. */
const NEAR_EDGE = 14;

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
      scrollAtEdges(view, column, { zone: NEAR_EDGE, at: () => pointer, scrolled: extend, signal });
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

/** The boxes of the selected text in the window, without those of the pages around it. */
function boxesOf(range: Range, pageWidth: number): DOMRect[] {
  const isText = ({ width, height }: DOMRect) => width > 1 && height > 1 && width < WIDEST * pageWidth;
  return [...range.getClientRects()].filter(isText);
}

/** Those boxes that lie on one page, as its rectangles. */
function rectsOn(page: Element, boxes: DOMRect[]): PageRect[] {
  return [...page.querySelectorAll('.pdf-slice')].flatMap((slice) => {
    const frame = slice.getBoundingClientRect();
    const sheet = slice.querySelector('.pdf-sheet')!.getBoundingClientRect();
    const isHere = ({ top, bottom }: DOMRect) =>
      (top + bottom) / 2 >= frame.top &&
      (top + bottom) / 2 <= frame.bottom &&
      top >= sheet.top - 2 &&
      bottom <= sheet.bottom + 2;
    return boxes
      .filter(isHere)
      .map(
        ({ left, top, width, height }): PageRect => [
          (left - sheet.left) / sheet.width,
          (top - sheet.top) / sheet.height,
          width / sheet.width,
          height / sheet.height,
        ],
      );
  });
}

/** Offers to excerpt what is selected. A selection over several pages keeps its text, and its place on the first one. */
export function openSelectionPopup({ store }: Reader, selection: Selection): void {
  const range = selection.getRangeAt(0);
  const start = range.startContainer;
  const page = (start instanceof Element ? start : start.parentElement)
    ?.closest('.pdf-text')
    ?.closest<HTMLElement>('.pdf-page');
  if (!page) return;
  const boxes = boxesOf(range, page.offsetWidth);
  const rects = mergeSelectionRects(rectsOn(page, boxes));
  const text = cleanSelectedText(selection.toString());
  if (rects.length === 0 || !text) return;
  const x = (Math.min(...boxes.map(({ left }) => left)) + Math.max(...boxes.map(({ right }) => right))) / 2;
  const bottom = Math.max(...boxes.map((box) => box.bottom));
  // On a touch screen it keeps clear of the fingers and of the system's own menu above the selection.
  const place = isTouched() ? { y: bottom + BELOW_FINGERS } : { y: Math.min(...boxes.map(({ top }) => top)), bottom };
  store.setState({ areaPopup: null, selectionPopup: { page: Number(page.dataset.page), rects, text, x, ...place } });
}
