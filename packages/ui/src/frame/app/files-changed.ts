/*
 * Passes on the window's file-change events, cut down to the paths that a caller asks about, until
 * the returned function is called or the component unmounts.
 */
import { useEffect, useRef } from 'react';
import { FILES_CHANGED } from './opening/open-library.ts';

/** Calls back with the library files that changed outside this window and pass the test. */
export function onFilesChanged(test: (path: string) => boolean, changed: (paths: string[]) => void): () => void {
  const listener = (event: Event) => {
    const paths = (event as CustomEvent<string[]>).detail.filter(test);
    if (paths.length > 0) changed(paths);
  };
  window.addEventListener(FILES_CHANGED, listener);
  return () => window.removeEventListener(FILES_CHANGED, listener);
}

export function useFilesChanged(test: (path: string) => boolean, changed: (paths: string[]) => void): void {
  const latest = useRef({ test, changed });
  // Renewed on each render, so that the listener, which is added only once on mount, calls the
  // newest functions.
  latest.current = { test, changed };
  useEffect(
    () =>
      onFilesChanged(
        (path) => latest.current.test(path),
        (paths) => latest.current.changed(paths),
      ),
    [],
  );
}
