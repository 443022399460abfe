import { type RefObject, useCallback, useEffect, useState } from 'react';

/** How far the view has to be scrolled on until the bar goes, and back until it comes, in pixels. */
const ON = 40;
const BACK = 60;

/**
 * Whether someone reads on, so that the toolbar is only in the way: it goes when the view is scrolled down, and comes
 * back at the top, when the view is scrolled up, and when the returned function is called.
 */
export function useReadingOn(view: RefObject<HTMLElement | null>, active: boolean): [boolean, () => void] {
  const [reading, setReading] = useState(false);
  useEffect(() => {
    const element = view.current;
    if (!active || !element) return;
    let turned = element.scrollTop;
    let last = turned;
    let down = true;
    const follow = () => {
      const top = element.scrollTop;
      if (top !== last && top > last !== down) {
        turned = last;
        down = !down;
      }
      last = top;
      if (top < ON || turned - top > BACK) setReading(false);
      else if (top - turned > ON) setReading(true);
    };
    element.addEventListener('scroll', follow, { passive: true });
    return () => {
      element.removeEventListener('scroll', follow);
      setReading(false);
    };
  }, [view, active]);
  return [active && reading, useCallback(() => setReading(false), [])];
}
