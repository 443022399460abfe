import { useEffect, useState, useSyncExternalStore } from 'react';
import { onPixelRatioChange } from '../../../kit/appearance/index.ts';

/** Device pixels for one pixel of the page; changes with the window's zoom and screen. */
export const pixelRatio = (): number => Math.max(1, devicePixelRatio);

export const usePixelRatio = (): number => useSyncExternalStore(onPixelRatioChange, pixelRatio);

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
