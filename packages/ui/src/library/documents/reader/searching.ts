import { useEffect } from 'react';
import { markRanges, selectShown } from '../../reading-tools/index.ts';
import { type DocHit, findHits, prepareSearch } from '../sections/find-hits.ts';
import { openDocSelectionPopup } from './excerpts.ts';
import { type DocReading, onceShown, sectionText, useDocState, useReading } from './reader.ts';
import { PLACE, scrollTo } from './scrolling.ts';

const rangeOf = (reading: DocReading, { section, start, end }: DocHit): Range | undefined =>
  sectionText(reading, section)?.range(start, end);

/** Makes a hit the current one and shows it; `selects` also offers its words. */
export function goToHit(reading: DocReading, index: number, selects = false): void {
  const { search } = reading.store.getState();
  const hit = search.hits[index];
  if (!hit) return;
  onceShown(reading, hit.section, () => {
    const range = rangeOf(reading, hit);
    if (!range) return;
    reading.store.setState({ search: { ...search, current: index } });
    scrollTo(reading, range, PLACE);
    const view = reading.view.current;
    if (selects && view) selectShown(view, range, (selection) => openDocSelectionPopup(reading, selection));
  });
}

/** Looks for a text, and shows the first hit from the place that is being read. */
export async function searchFor(reading: DocReading, typed: string): Promise<void> {
  const query = typed.trim();
  reading.query = query;
  await reading.ready;
  const { doc: read } = reading.store.getState();
  if (read && query) await prepareSearch(read);
  const { doc, search } = reading.store.getState();
  if (!doc || query === search.query || query !== reading.query) return;
  const hits = query ? findHits(doc, query) : [];
  reading.store.setState({ search: { query, hits, current: -1 } });
  const { section, offset } = reading.place ?? { section: 0, offset: 0 };
  const ahead = hits.findIndex((hit) => hit.section > section || (hit.section === section && hit.start >= offset));
  if (hits.length > 0) goToHit(reading, Math.max(0, ahead));
}

/** Marks the searched text for as long as the drawer is open. */
export function useMatches(): void {
  const reading = useReading();
  const { hits, current } = useDocState((state) => state.search);
  const texts = useDocState((state) => state.texts);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text needs other marks
  useEffect(() => {
    const ranges = hits.map((hit) => rangeOf(reading, hit)).filter((range) => range !== undefined);
    return markRanges('kq-search', ranges);
  }, [reading, hits, texts]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text needs other marks
  useEffect(() => {
    const range = hits[current] && rangeOf(reading, hits[current]);
    return range && markRanges('kq-search-cur', [range]);
  }, [reading, hits, current, texts]);
}
