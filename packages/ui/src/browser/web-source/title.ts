import { useEffect } from 'react';
import { useStore } from 'zustand';
import { takePageTitle } from '../../library/sources/index.ts';
import type { WebReading } from './web-reading.ts';

/** Until a page has a title, the browser gives its address for one. */
const isAddress = (title: string, url: string): boolean =>
  [url, url.replace(/^\w+:\/\//, '')].some((address) => title === address || `${title}/` === address);

/** Names a link after the page that it leads to, once that has loaded. */
export function useTitle(reading: WebReading): void {
  const { title, url, loading } = useStore(reading.page.store);
  const documents = useStore(reading.store, (state) => state.documents);
  useEffect(() => {
    const { set, path, address } = reading;
    if (documents === 0 || loading || !title || isAddress(title, url) || !reading.isHome()) return;
    // Another source of this name keeps it.
    takePageTitle(set, path, address, title).catch(() => {});
  }, [reading, title, url, loading, documents]);
}
