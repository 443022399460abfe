import { useSyncExternalStore } from 'react';

/** The narrow (phone) layout, in which the sidebar lies over the page and closes after a choice. */
export const isNarrow = (): boolean => typeof window !== 'undefined' && window.innerWidth <= 760;

/** Calls back when the window changes between the narrow layout and the wide one. */
export function onLayoutChange(listener: (narrow: boolean) => void): () => void {
  const query = matchMedia('(max-width: 760px)');
  const changed = () => listener(query.matches);
  query.addEventListener('change', changed);
  return () => query.removeEventListener('change', changed);
}

/** `isNarrow` as a React hook. */
export const useNarrow = (): boolean => useSyncExternalStore(onLayoutChange, isNarrow);

/** Calls back when the page's pixels get another size on the display: when it is zoomed, or moves to another display. */
export function onPixelRatioChange(changed: () => void): () => void {
  const following = new AbortController();
  const follow = () => {
    const present = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
    const renew = () => {
      follow();
      changed();
    };
    present.addEventListener('change', renew, { once: true, signal: following.signal });
  };
  follow();
  return () => following.abort();
}

/** Whether components should jump to their end state instead of animating. */
export const reduceMotion = (): boolean =>
  typeof matchMedia === 'function' && matchMedia('(prefers-reduced-motion: reduce)').matches;

/** The height that a phone's status bar covers at the top of the page, in pixels. */
export function safeAreaTop(): number {
  const root = document.documentElement;
  if (!root.classList.contains('mobile')) return 0;
  const probe = document.createElement('div');
  probe.style.cssText = 'position:fixed;top:0;left:0;width:0;height:var(--sat,0px);visibility:hidden';
  root.append(probe);
  const { height } = probe.getBoundingClientRect();
  probe.remove();
  return height;
}
