import { useEffect, useState } from 'react';

/** So many entries are put into the page between two turns of the window. */
const STEP = 200;

/** How many entries of a list to show by now: a long one grows, while the window goes on answering. */
export function useGrowing(length: number): number {
  const [shown, setShown] = useState(STEP);
  useEffect(() => {
    if (shown >= length) return;
    const timer = setTimeout(() => setShown(shown + STEP));
    return () => clearTimeout(timer);
  }, [shown, length]);
  return shown;
}
