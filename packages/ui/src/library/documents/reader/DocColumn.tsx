/*
 * Renders the scroll view of a document and ties the text in it to the shared `reading` object.
 * React renders only an empty article; `showDocument` fills it, and a `MutationObserver` reports
 * later changes by raising `texts` in the store. Scrolling, resizing and selecting are followed by
 * listeners on the view and the window. Effects do this work after rendering, as they need the
 * elements that the refs point to, and each one takes down what it set up.
 */
import { type CSSProperties, useEffect, useLayoutEffect } from 'react';
import { isText } from '../../../frame/app/index.ts';
import { keyName } from '../../../kit/shortcuts/index.ts';
import { epubTurning, useWebPictures } from '../../reading/index.ts';
import { followSelectionKeys, followTouchSelection } from '../../reading-tools/index.ts';
import { typography } from '../typography/typography.ts';
import { useSelectionAutoscroll } from './autoscroll.ts';
import { onDocClick, onDocCopy, onDocKey, onDocMove } from './clicks.ts';
import { DocPopups } from './DocPopups.tsx';
import { openDocSelectionPopup } from './excerpts.ts';
import { useHighlights } from './highlights.ts';
import { PageTurner } from './PageTurner.tsx';
import { type DocReading, useDocState, useReading } from './reader.ts';
import { endScroll, lookAround, restorePlace } from './scrolling.ts';
import { selectLongText } from './select-all.ts';
import { showDocument } from './show-document.ts';

/** The text in its scroll view. */
export function DocColumn() {
  const reading = useReading();
  const { size, lines, margins } = typography.use();
  const form = useDocState((state) => state.doc?.layout);
  const turning = epubTurning.use();
  // Only a book can be shown in pages, and only while paged turning is chosen. Any other form
  // passes through, and stays undefined until there is a document.
  const layout = form === 'book' && turning === 'paged' ? 'pages' : form;
  // Stands before the layout effect below, as effects run in the order they are declared: the text
  // has to be in the page before its place can be restored.
  useText(reading);
  useView(reading);
  useHighlights();
  useSelectionAutoscroll(reading.view, reading.page);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another typography moves the text
  useLayoutEffect(() => restorePlace(reading), [reading, size, lines, margins, layout]);
  const style = {
    fontSize: size,
    lineHeight: lines,
    '--doc-margins': `${margins}%`,
    '--doc-side': margins,
  } as CSSProperties;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    <div ref={reading.view} className="read-view doc-view" data-layout={layout} tabIndex={0}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: what a press does here has its links and buttons */}
      <div
        ref={reading.page}
        className="doc-page"
        style={style}
        onClick={({ nativeEvent }) => onDocClick(reading, nativeEvent)}
        onMouseMove={({ nativeEvent }) => onDocMove(reading, nativeEvent)}
        onKeyDown={({ nativeEvent }) => onDocKey(reading, nativeEvent)}
        onCopy={({ nativeEvent }) => onDocCopy(reading, nativeEvent)}
      >
        <article ref={reading.text} className="doc-inner" />
        <DocPopups />
      </div>
      {layout === 'pages' && <PageTurner />}
    </div>
  );
}

/** Milliseconds between two looks at a text that is still being put into the page. */
const GROWING = 400;

/** Whether a change only adds to the end of the text, or of a section. */
const isAddition = ({ type, target, removedNodes, nextSibling }: MutationRecord): boolean =>
  type === 'childList' &&
  removedNodes.length === 0 &&
  nextSibling === null &&
  (target as Element).matches('.doc-inner, .doc-section');

/** Shows the document, and has what depends on its text follow every change of it. */
function useText(reading: DocReading): void {
  const doc = useDocState((state) => state.doc);
  const { held, onHeld } = useWebPictures();
  // A layout effect puts the text in before the browser paints, so no empty article flashes up.
  useLayoutEffect(() => {
    const root = reading.text.current;
    if (!root || !doc) return;
    let waiting: ReturnType<typeof setTimeout> | undefined;
    // Raises the count that stands for a new state of the text. A pending report is cancelled, as
    // this one covers it.
    const tell = () => {
      clearTimeout(waiting);
      waiting = undefined;
      reading.store.setState(({ texts }) => ({ texts: texts + 1 }));
    };
    const changed = (records: MutationRecord[]) => {
      if (records.every(isAddition)) {
        // The first timer stays, so a steady stream of additions cannot put the report off: those
        // at 0, 100 and 300 ms are told together at 400.
        waiting ??= setTimeout(tell, GROWING);
        return;
      }
      // Emptied before telling, so that whoever reacts to the new count does not meet entries from
      // the old text.
      reading.texts.clear();
      tell();
    };
    // `letGo` is kept apart for the cleanup; the rest becomes part of `reading`, where the other
    // handlers find it.
    const { letGo, ...shown } = showDocument(root, doc, reading.set, held ? onHeld : undefined);
    Object.assign(reading, shown);
    reading.texts.clear();
    tell();
    restorePlace(reading);
    lookAround(reading);
    // Starts after the text was first put in, which `tell` has already reported.
    const watching = new MutationObserver(changed);
    watching.observe(root, { childList: true, characterData: true, subtree: true });
    const beforeSelectingAll = (event: KeyboardEvent) => {
      const { target, ctrlKey, metaKey, defaultPrevented } = event;
      // Leaves the key alone where something else has handled it or the focus is in a text field.
      if (!(ctrlKey || metaKey) || keyName(event) !== 'A' || defaultPrevented || isText(target)) return;
      // What comes into the page later would not be selected.
      reading.showAll();
      const view = reading.view.current;
      // The focus may be around the view, within it or on a button anywhere, since a click on a
      // button can leave it there.
      const isHere =
        target instanceof HTMLElement &&
        (target.contains(view) || view?.contains(target) || target.localName === 'button');
      // Unless `selectLongText` takes over, the browser selects as usual.
      if (isHere && selectLongText(reading)) event.preventDefault();
    };
    window.addEventListener('keydown', beforeSelectingAll);
    // Also runs before another document is shown, so a late timer cannot report the old text.
    return () => {
      window.removeEventListener('keydown', beforeSelectingAll);
      watching.disconnect();
      clearTimeout(waiting);
      letGo();
    };
  }, [reading, doc, held, onHeld]);
}

/** Follows scrolling, keeps the reading place when the text gets another size, and offers what was selected. */
function useView(reading: DocReading): void {
  useEffect(() => {
    const [view, text] = [reading.view.current, reading.text.current];
    if (!view || !text) return;
    let waiting = 0;
    // Zero marks that no frame is pending, which lets the next scroll ask for one.
    const look = () => {
      waiting = 0;
      lookAround(reading);
    };
    const scrolled = () => {
      // However many scroll events arrive, one frame looks around once.
      waiting ||= requestAnimationFrame(look);
    };
    // A release beside the text brings no click to it.
    const released = (event: PointerEvent) => {
      // Counts only a selection that began in this text and was released outside the view.
      const selection = getSelection();
      const isInside = event.target instanceof Node && view.contains(event.target);
      if (!isInside && selection && !selection.isCollapsed && text.contains(selection.anchorNode))
        openDocSelectionPopup(reading, selection);
    };
    const pressed = () => window.addEventListener('pointerup', released, { once: true });
    const end = new AbortController();
    const options = { passive: true, signal: end.signal };
    // The reader's own input clears `reading.aim`. Scroll events do not, because scrolling by code
    // fires them too.
    const interrupted = () => {
      reading.aim = undefined;
    };
    for (const event of ['wheel', 'pointerdown', 'keydown']) view.addEventListener(event, interrupted, options);
    view.addEventListener('scrollend', () => endScroll(reading), options);
    view.addEventListener('scroll', scrolled, options);
    view.addEventListener('pointerdown', pressed, options);
    const resized = new ResizeObserver(() => {
      // When only pictures arrive, the browser itself keeps what is read in its place.
      if (text.clientWidth !== reading.width) restorePlace(reading);
      look();
    });
    // Observing also brings a first call, so there is a look around before anybody scrolls.
    resized.observe(text);
    const endTouches = followTouchSelection(
      () => text,
      (selection) => openDocSelectionPopup(reading, selection, true),
    );
    const endKeys = followSelectionKeys({
      view,
      texts: '.doc-section',
      offer: (selection) => openDocSelectionPopup(reading, selection),
      withdraw: () => reading.store.setState({ selectionPopup: null }),
    });
    return () => {
      end.abort();
      // This listener was added without the signal, so `abort` does not remove one that still
      // waits for its release.
      window.removeEventListener('pointerup', released);
      cancelAnimationFrame(waiting);
      resized.disconnect();
      endTouches();
      endKeys();
    };
  }, [reading]);
}
