/*
 * Shows the hits of a document search in the shared results list, each with the heading it stands
 * under. The query, hits and current index come from outside, and changes go back through the
 * callbacks, so nothing is kept here. An empty query shows neither a count nor the note that
 * nothing was found.
 */
import { tx } from '@lumivane/core/i18n';
import { useMemo } from 'react';
import { hitCount, SearchResults } from '../../reading-tools/index.ts';
import { headingOf } from '../sections/find-hits.ts';
import type { SourceDoc } from '../sections/source-doc.ts';
import type { DocSearch } from './reader.ts';

interface SourceSearchDrawerProps {
  doc: SourceDoc;
  search: DocSearch;
  shown: boolean;
  /** Called with a typed text once the typing rests. */
  onQuery: (query: string) => void;
  /** Makes a hit the current one. */
  onCurrent: (index: number, byKey?: boolean) => void;
}

/** The text search of a document. */
export function SourceSearchDrawer({ doc, search, shown, onQuery, onCurrent }: SourceSearchDrawerProps) {
  const { query, hits, current } = search;
  // Headings are looked up again only when the document or hits change, not at each step through
  // the hits.
  const shownHits = useMemo(() => hits.map((hit) => ({ ...hit, title: headingOf(doc, hit) })), [doc, hits]);
  const step = (to: number) => {
    // Wraps at both ends. The second addition is needed because % keeps the sign: with 5 hits, -1
    // gives -1, then 4, the last hit; 5 gives 0. Without hits, the modulo would be NaN.
    if (hits.length > 0) onCurrent(((to % hits.length) + hits.length) % hits.length);
  };
  return (
    <SearchResults
      shown={shown}
      label={tx('在原文中搜索')}
      query={query}
      hits={shownHits}
      current={current}
      count={query !== '' && (hits.length > 0 ? `${current + 1} / ${hitCount(hits)}` : 0)}
      status={query !== '' && hits.length === 0 && tx('没有找到「{q}」', { q: query })}
      onQuery={onQuery}
      onStep={(by) => step(current + by)}
      onPick={onCurrent}
    />
  );
}
