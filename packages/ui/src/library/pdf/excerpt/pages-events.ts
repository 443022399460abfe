import { useAppStore } from '../../../frame/app/index.ts';
import { pdfToCard } from '../../reading/index.ts';
import { placeBand } from '../inserts/placing.ts';
import { type CardHighlight, type HighlightsByPage, highlightAt } from '../pages/highlights.ts';
import { placeUnder, sliceOf } from '../pages/pointer.ts';
import type { Reader } from '../state/reader.ts';
import { startArea } from './area.ts';
import { isAtText } from './nearest-text.ts';
import { CLICK, extendSelection, openSelectionPopup, selectByDrag } from './selection.ts';

/** How long a mouse is held still beside all text until it draws an area, in milliseconds. */
const LONG_PRESS = 500;

/** A press on a page: a band or a fold with their tools, an area in area mode or with ⌥, and after a while with a mouse that is held still where no text is. */
export function onPagePointerDown(reader: Reader, event: PointerEvent): void {
  const slice = event.button === 0 && event.isPrimary && sliceOf(event);
  if (!slice) return;
  const { clientX: x, clientY: y } = event;
  const { areaMode, tool } = reader.store.getState();
  if (tool === 'text' || tool === 'ink') {
    event.preventDefault();
    const place = placeUnder(event);
    if (place) void placeBand(reader, tool, place.page, place.y);
    return;
  }
  if (areaMode || tool === 'fold' || event.altKey) {
    startArea(reader, event);
    return;
  }
  // Whoever thinks while pressing on a text wants its words all the same.
  if (event.pointerType !== 'mouse' || isAtText(slice, x, y)) return;

  const over = new AbortController();
  const options = { signal: over.signal, capture: true };
  const timer = setTimeout(() => {
    over.abort();
    getSelection()?.removeAllRanges();
    reader.store.setState({ longPress: true });
    startArea(reader, event);
  }, LONG_PRESS);
  over.signal.addEventListener('abort', () => clearTimeout(timer));
  const disarm = () => over.abort();
  window.addEventListener('pointerup', disarm, options);
  window.addEventListener('pointercancel', disarm, options);
  window.addEventListener(
    'pointermove',
    (event) => Math.hypot(event.clientX - x, event.clientY - y) >= CLICK && disarm(),
    options,
  );
}

/** Selects by our own rule; the browser keeps what it is good at: whole words and lines by several clicks. */
export function onPageMouseDown(reader: Reader, event: MouseEvent): void {
  if (event.button !== 0 || !sliceOf(event)) return;
  const onText = event.target instanceof Element && event.target.localName === 'span';
  if (event.detail > 1 && onText && !reader.store.getState().area) return;
  event.preventDefault();
  reader.view.current?.focus({ preventScroll: true });
  if (reader.store.getState().area) return;
  const selection = getSelection();
  if (event.shiftKey && selection && !selection.isCollapsed) extendSelection(reader, event, selection);
  else {
    selection?.removeAllRanges();
    selectByDrag(reader, event);
  }
}

/** The highlight under the pointer. */
function highlightUnder(event: MouseEvent, highlights: HighlightsByPage): CardHighlight | undefined {
  const place = highlights.size > 0 ? placeUnder(event) : null;
  const here = place && highlights.get(place.page);
  return here ? highlightAt(here, place.x, place.y) : undefined;
}

/** Shows that a highlight can be clicked. */
export function onPageMove(reader: Reader, event: MouseEvent, highlights: HighlightsByPage): void {
  const leads = event.buttons === 0 && pdfToCard() && highlightUnder(event, highlights) !== undefined;
  reader.column.current?.classList.toggle('on-mark', leads);
}

/** A click on a page: offers what is selected, or leads from a highlight to its card. */
export function onPageClick(reader: Reader, event: MouseEvent, highlights: HighlightsByPage): void {
  const { areaMode, area, longPress, tool } = reader.store.getState();
  if (areaMode || area || longPress || tool) return;
  const selection = getSelection();
  if (selection && !selection.isCollapsed) {
    void openSelectionPopup(reader, selection);
    return;
  }
  const highlight = pdfToCard() && highlightUnder(event, highlights);
  if (highlight) useAppStore.getState().focusCard(highlight.card);
}
