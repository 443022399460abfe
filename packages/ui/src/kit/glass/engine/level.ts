/*
 * Keeps the clarity setting and tells how much of the glass is allowed at the moment. The answer
 * is not stored but read from the root's classes and the media queries, so whoever changes those
 * must call levelChanged for the listeners to ask again.
 */
import { useSyncExternalStore } from 'react';
import { preference } from '../../preferences/index.ts';

/**
 * Anything but a number from 0 to 1 is turned down, NaN included.
 */
export const clarity = preference('glass-clarity', 0.3, (stored) =>
  typeof stored === 'number' && stored >= 0 && stored <= 1 ? stored : undefined,
);

export const WANTS_PLAIN = '(prefers-reduced-transparency: reduce), (prefers-contrast: more)';
export const WANTS_STILL = '(prefers-reduced-motion: reduce)';

export const hasMark = (...names: string[]): boolean =>
  names.some((name) => document.documentElement.classList.contains(name));

/** Neither the governor nor the system has asked for less. */
export const isFullLens = (): boolean =>
  !hasMark('lg-lite', 'lg-low') && !matchMedia(`${WANTS_STILL}, ${WANTS_PLAIN}`).matches;

const listeners = new Set<() => void>();

export function onLevel(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function levelChanged(): void {
  for (const listener of listeners) listener();
}

export const useLevel = (test: () => boolean): boolean => useSyncExternalStore(onLevel, test);
