import { useEffect } from 'react';
import { useStore } from 'zustand';
import { takePageTitle } from '../../library/sources/index.ts';
import type { WebReading } from './web-reading.ts';

/** Names a link after the page that it leads to, once that has loaded. */
export function useTitle(reading: WebReading): void {
  const title = useStore(reading.page.store, (state) => state.title);
  const documents = useStore(reading.store, (state) => state.documents);
  useEffect(() => {
    const { set, path, address } = reading;
    // Another source of this name keeps it.
    if (documents > 0 && title && reading.isHome()) takePageTitle(set, path, address, title).catch(() => {});
  }, [reading, title, documents]);
}
