import { type RefObject, useLayoutEffect, useRef } from 'react';

/** How long the view has to rest until its place is remembered, in milliseconds. */
const REST = 600;

/** Calls back when scrolling has come to rest, and at the latest when the reader or the page is left. */
export function useScrollRest(view: RefObject<HTMLElement | null>, active: boolean, rested: () => void): void {
  const latest = useRef(rested);
  latest.current = rested;
  // A reader that is left still shows when layout effects end.
  useLayoutEffect(() => {
    const element = view.current;
    if (!active || !element) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const rest = () => {
      timer = undefined;
      latest.current();
    };
    const moved = () => {
      clearTimeout(timer);
      timer = setTimeout(rest, REST);
    };
    const leave = () => {
      if (timer === undefined) return;
      clearTimeout(timer);
      rest();
    };
    element.addEventListener('scroll', moved, { passive: true });
    window.addEventListener('pagehide', leave);
    return () => {
      element.removeEventListener('scroll', moved);
      window.removeEventListener('pagehide', leave);
      leave();
    };
  }, [view, active]);
}
