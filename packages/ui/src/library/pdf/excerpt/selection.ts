import type { PageRect } from '@lumivane/core/formats';
import { BELOW_FINGERS, isTouched } from '../../reading-tools/index.ts';
import { findRunningRuns } from '../analysis/running-lines.ts';
import type { PdfDocument } from '../document/open.ts';
import type { TextRun } from '../document/page-text.ts';
import { laidTexts } from '../pages/text-layer.ts';
import { mergeSelectionRects } from '../quotes/line-rects.ts';
import type { Reader } from '../state/reader.ts';
import { scrollAtEdges } from './edge-scroll.ts';
import { caretNear } from './nearest-text.ts';
import { type SelectedLine, selectedLines } from './selected-lines.ts';
import { cleanSelectedText, plainText, selectedMarkdown } from './selected-text.ts';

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
    if (moving && event.target instanceof Node && !column.contains(event.target))
      void openSelectionPopup(reader, selection);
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

/** The boxes of lines in the window. */
function boxesOf(lines: readonly SelectedLine[], pageWidth: number): DOMRect[] {
  const isText = ({ width, height }: DOMRect) => width > 1 && height > 1 && width < WIDEST * pageWidth;
  return lines.flatMap(({ pieces }) => pieces.flatMap(({ range }) => [...range.getClientRects()])).filter(isText);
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

/** The selected lines of a page without its running titles and its number. */
async function withoutRunningLines(opened: PdfDocument, page: number, lines: SelectedLine[]): Promise<SelectedLine[]> {
  const running = await findRunningRuns(opened, page).catch(() => new Set<TextRun>());
  return lines
    .map((line) => ({ ...line, pieces: line.pieces.filter(({ run }) => !running.has(run)) }))
    .filter(({ pieces }) => pieces.some(({ text }) => text.trim()));
}

/** The text of all pages that are drawn. */
const textInView = (column: Element | null): string =>
  [...(column?.querySelectorAll('.pdf-text') ?? [])]
    .flatMap(laidTexts)
    .map(({ item }) => item.str + (item.hasEOL ? '\n' : ''))
    .join('');

const isStillSelected = (selection: Selection, range: Range): boolean =>
  selection.rangeCount > 0 &&
  selection.getRangeAt(0).compareBoundaryPoints(Range.START_TO_START, range) === 0 &&
  selection.getRangeAt(0).compareBoundaryPoints(Range.END_TO_END, range) === 0;

/** Offers to excerpt what is selected. A sentence runs on over a page break, without what stands around it there. */
export async function openSelectionPopup({ store, column }: Reader, selection: Selection): Promise<void> {
  const { opened } = store.getState();
  const range = selection.getRangeAt(0).cloneRange();
  const start = range.startContainer;
  if (!opened || !(start instanceof Element ? start : start.parentElement)?.closest('.pdf-text')) return;
  let selected = [...(column.current?.querySelectorAll<HTMLElement>('.pdf-page') ?? [])]
    .map((page) => ({ page, number: Number(page.dataset.page), lines: selectedLines(page, range) }))
    .filter(({ lines }) => lines.length > 0);
  if (selected.length > 1) {
    const bodies = selected.map(async (part) => ({
      ...part,
      lines: await withoutRunningLines(opened, part.number, part.lines),
    }));
    selected = (await Promise.all(bodies)).filter(({ lines }) => lines.length > 0);
    if (!isStillSelected(selection, range)) return;
  }
  const boxes = selected.map(({ page, lines }) => boxesOf(lines, page.offsetWidth));
  const [marked, ...more] = selected
    .map(({ page, number }, at) => ({ page: number, rects: mergeSelectionRects(rectsOn(page, boxes[at]!)) }))
    .filter(({ rects }) => rects.length > 0);
  const lines = selected.flatMap((part) => part.lines);
  const nearby = textInView(column.current);
  const text = cleanSelectedText(plainText(lines), nearby);
  if (!marked || !text) return;
  const all = boxes.flat();
  const x = (Math.min(...all.map(({ left }) => left)) + Math.max(...all.map(({ right }) => right))) / 2;
  const bottom = Math.max(...all.map((box) => box.bottom));
  // On a touch screen it keeps clear of the fingers and of the system's own menu above the selection.
  const place = isTouched() ? { y: bottom + BELOW_FINGERS } : { y: Math.min(...all.map(({ top }) => top)), bottom };
  const excerpt = selectedMarkdown(lines, nearby);
  store.setState({
    areaPopup: null,
    selectionPopup: { ...marked, ...(more.length > 0 && { more }), text, excerpt, x, ...place },
  });
}
