/*
 * Turns keys, wheel, swipes and button presses into single steps of 1 or -1 for turnPage, and
 * shows the page and count from the store. The listeners are attached once per reading and removed
 * together through one abort signal. Changes of size and loaded pictures go to restorePage
 * instead, since they move the page breaks without the reader having turned.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect } from 'react';
import { hasOpenLayer, IconButton, isWholePage } from '../../../kit/controls/index.ts';
import { restorePage, turnPage } from './pages.ts';
import { type DocReading, useDocState, useReading } from './reader.ts';

/**
 * A key that is not listed yields undefined, which counts as no step.
 */
const KEYS: Record<string, 1 | -1> = {
  ArrowRight: 1,
  ArrowDown: 1,
  PageDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
  PageUp: -1,
};
/** Milliseconds of rest after which the wheel turns another page: a swipe on a touchpad runs on for long. */
const WHEEL_REST = 120;
/** Pixels. */
const SWIPE = 50;

function useTurning(reading: DocReading): void {
  useEffect(() => {
    const view = reading.view.current;
    if (!view) return;
    const listening = new AbortController();
    const options = { signal: listening.signal, passive: true };
    const onKey = (event: KeyboardEvent) => {
      const { key, shiftKey, ctrlKey, metaKey, altKey, target } = event;
      // Space on a focused button has to press that button, so it turns no page there.
      const isSpace = key === ' ' && !(target instanceof HTMLButtonElement);
      // Shift with space goes back, while shift with an arrow gives no step and stays free for
      // extending a selection.
      const step = isSpace ? (shiftKey ? -1 : 1) : !shiftKey && KEYS[key];
      if (!step || ctrlKey || metaKey || altKey || event.defaultPrevented || hasOpenLayer()) return;
      // A key that belongs to the page as a whole counts only while the pointer is over this view;
      // otherwise its target must lie inside the view.
      const isOurs = isWholePage(target) ? view.matches(':hover') : view.contains(target as Node);
      if (!isOurs) return;
      event.preventDefault();
      turnPage(reading, step);
    };
    let wheeled = 0;
    const onWheel = ({ deltaX, deltaY, ctrlKey, timeStamp }: WheelEvent) => {
      // The stronger axis decides, so that a slightly slanted swipe does not turn the wrong way.
      const way = Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY;
      if (ctrlKey || way === 0) return;
      if (timeStamp - wheeled > WHEEL_REST) turnPage(reading, way > 0 ? 1 : -1);
      // Set for events that turned nothing too, so a run of them counts as one gesture. Events at
      // 1000, 1016 and 1032 turn one page; one at 1200 comes 168 ms after the last and turns
      // another.
      wheeled = timeStamp;
    };
    let touched = 0;
    const onTouchEnd = ({ changedTouches }: TouchEvent) => {
      // Positive when the finger moved left: from 300 to 220 gives 80, which is over 50 and turns
      // forwards. Without a changed touch the way is 0.
      const way = touched - (changedTouches[0]?.clientX ?? touched);
      // A finger that has selected text was not swiping, so an existing selection keeps the page.
      if (Math.abs(way) > SWIPE && getSelection()?.isCollapsed !== false) turnPage(reading, way > 0 ? 1 : -1);
    };
    window.addEventListener('keydown', onKey, { signal: listening.signal });
    view.addEventListener('wheel', onWheel, options);
    view.addEventListener('touchstart', ({ touches }) => (touched = touches[0]?.clientX ?? 0), options);
    view.addEventListener('touchend', onTouchEnd, options);
    // Another size, and a picture that arrives, break the pages elsewhere.
    const onLoad = ({ target }: Event) => (target as Element).closest('.doc-open') && restorePage(reading);
    // Load events do not bubble, so the view hears those of its pictures only in the capture
    // phase.
    view.addEventListener('load', onLoad, { ...options, capture: true });
    const resized = new ResizeObserver(() => restorePage(reading));
    resized.observe(view);
    return () => {
      listening.abort();
      resized.disconnect();
      // A shift left on a section would keep it displaced once nothing turns pages any more.
      for (const section of view.querySelectorAll<HTMLElement>('.doc-section'))
        section.style.removeProperty('translate');
    };
  }, [reading]);
}

/** Turns a book's pages by buttons, keys, wheel and finger, and tells which page of the chapter shows. */
export function PageTurner() {
  const reading = useReading();
  const { page, count } = useDocState((state) => state.pages);
  const isFirst = useDocState((state) => state.section === 0);
  // False while there is no document. The forward button also needs the last page of this section
  // before it is disabled, because a step from there leads into the next section.
  const isLast = useDocState((state) => state.section + 1 === state.doc?.sections.length);
  useTurning(reading);
  return (
    <div className="doc-turner">
      <IconButton label={tx('上一页')} disabled={isFirst && page === 0} onClick={() => turnPage(reading, -1)}>
        <ChevronLeft size={17} aria-hidden />
      </IconButton>
      <output>{`${page + 1} / ${count}`}</output>
      <IconButton label={tx('下一页')} disabled={isLast && page === count - 1} onClick={() => turnPage(reading, 1)}>
        <ChevronRight size={17} aria-hidden />
      </IconButton>
    </div>
  );
}
