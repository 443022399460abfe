/*
 * Shows the search state of the reader's store and sends typing, stepping and picking back to the
 * searching functions, which work on that same store. It keeps no state of its own.
 */
import { tx } from '@lumivane/core/i18n';
import { useMemo } from 'react';
import { hitCount, SearchResults } from '../../reading-tools/index.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { goToHit, searchFor, stepHit, useMatches } from './searching.ts';

/** The text search of a PDF: hits appear while the pages are still being looked through. */
export function SearchPanel({ shown }: { shown: boolean }) {
  const reader = useReader();
  const { query, hits, current, searched } = useReaderState((state) => state.search);
  const pages = useReaderState((state) => state.sizes.length);
  const shownHits = useMemo(() => hits.map(({ page, ...hit }) => ({ ...hit, place: page })), [hits]);
  useMatches();
  // The search is busy until it has been through as many pages as the layout has sizes: with 4 of
  // 12 searched, the status names page 5. A current index below 0 means no hit is chosen and shows
  // the bare count, while index 2 shows as 3.
  const busy = query !== '' && searched < pages;
  return (
    <SearchResults
      shown={shown}
      label={tx('在 PDF 中搜索')}
      query={query}
      hits={shownHits}
      current={current}
      count={hits.length > 0 && (current < 0 ? hitCount(hits) : `${current + 1} / ${hitCount(hits)}`)}
      status={
        busy
          ? tx('正在找第 {page} 页…', { page: searched + 1 })
          : query !== '' && hits.length === 0 && tx('没有找到「{q}」', { q: query })
      }
      onQuery={(typed) => void searchFor(reader, typed)}
      onStep={(by) => stepHit(reader, by)}
      onPick={(index, byKey) => void goToHit(reader, index, byKey)}
    />
  );
}
