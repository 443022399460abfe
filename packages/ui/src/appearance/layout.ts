/** The narrow (phone) layout, in which the sidebar lies over the page and closes after a choice. */
export const isNarrow = (): boolean => window.innerWidth <= 760;

/** Whether components should jump to their end state instead of animating. */
export const reduceMotion = (): boolean =>
  typeof matchMedia === 'function' && matchMedia('(prefers-reduced-motion: reduce)').matches;
