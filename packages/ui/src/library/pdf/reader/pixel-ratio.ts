import { useEffect, useState, useSyncExternalStore } from 'react';

function onRatioChange(changed: () => void): () => void {
  const query = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
  query.addEventListener('change', changed);
  return () => query.removeEventListener('change', changed);
}

/** Device pixels for one pixel of the page; changes with the window's zoom and screen. */
export function usePixelRatio(): number {
  const ratio = useSyncExternalStore(onRatioChange, () => devicePixelRatio);
  return Math.max(1, ratio);
}

/** The value once it has stopped changing; the first one at once. */
export function useSettled<T>(value: T, delay = 180): T {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    if (value === settled) return;
    const timer = setTimeout(() => setSettled(value), delay);
    return () => clearTimeout(timer);
  }, [value, settled, delay]);
  return settled;
}
