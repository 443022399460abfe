/** The narrow (phone) layout, in which the sidebar lies over the page and closes after a choice. */
export const isNarrow = (): boolean => typeof window !== 'undefined' && window.innerWidth <= 760;

/** Calls back when the window changes between the narrow layout and the wide one. */
export function onLayoutChange(listener: (narrow: boolean) => void): () => void {
  const query = matchMedia('(max-width: 760px)');
  const changed = () => listener(query.matches);
  query.addEventListener('change', changed);
  return () => query.removeEventListener('change', changed);
}

/** Whether components should jump to their end state instead of animating. */
export const reduceMotion = (): boolean =>
  typeof matchMedia === 'function' && matchMedia('(prefers-reduced-motion: reduce)').matches;
