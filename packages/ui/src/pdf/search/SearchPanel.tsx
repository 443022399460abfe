/*
 * Shows the query field, the hit counter and the hit list for the search state that the reader
 * holds. Typed text stays local until it has rested, then goes to `searchFor`; the query, the hits
 * and the progress come back through the reader's state and redraw the panel. Enter and the arrow
 * buttons step through the hits, while a click in the list goes straight to one.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronDown, ChevronUp } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton, isComposing } from '../../controls/index.ts';
import { useReader, useReaderState } from '../reader/reader.ts';
import { goToHit, searchFor, stepHit, useMatches } from './searching.ts';

/** The text search of a PDF: hits appear while the pages are still being looked through. */
export function SearchPanel({ shown }: { shown: boolean }) {
  const reader = useReader();
  const { query, hits, current, searched } = useReaderState((state) => state.search);
  const pages = useReaderState((state) => state.sizes.length);
  // Starts from the reader's query, so a panel that is mounted anew shows the search that is still
  // held there.
  const [typed, setTyped] = useState(query);
  const field = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLUListElement>(null);

  useEffect(() => {
    // Hiding leaves the panel mounted, so this runs at each showing and lets new typing replace
    // the old query.
    if (shown) field.current?.select();
  }, [shown]);
  useEffect(() => {
    // Each change clears the timer before it, so only text left alone for 200 ms is searched.
    const timer = setTimeout(() => void searchFor(reader, typed), 200);
    return () => clearTimeout(timer);
  }, [reader, typed]);
  useEffect(() => {
    // A `current` below 0 finds no child and scrolls nothing; `nearest` leaves the list still when
    // the hit is already in sight.
    list.current?.children[current]?.scrollIntoView({ block: 'nearest' });
  }, [current]);

  useMatches();
  // With 12 pages and `searched` at 4, the status names page 5. The message that nothing was found
  // has to wait until `searched` reaches 12.
  const busy = query !== '' && searched < pages;
  return (
    <div className="pdf-search" hidden={!shown}>
      <div className="pdf-query">
        <input
          ref={field}
          type="search"
          className="text-input"
          placeholder={tx('在 PDF 中搜索')}
          aria-label={tx('在 PDF 中搜索')}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
          onKeyDown={(event) => {
            // An Enter that belongs to an input method's composition stays with the field and does
            // not step.
            if (event.key !== 'Enter' || isComposing(event)) return;
            event.preventDefault();
            stepHit(reader, event.shiftKey ? -1 : 1);
          }}
        />
        <IconButton label={tx('上一处')} disabled={hits.length === 0} onClick={() => stepHit(reader, -1)}>
          <ChevronUp size={16} aria-hidden />
        </IconButton>
        <IconButton label={tx('下一处')} disabled={hits.length === 0} onClick={() => stepHit(reader, 1)}>
          <ChevronDown size={16} aria-hidden />
        </IconButton>
      </div>
      <p className="pdf-found" role="status">
        {hits.length > 0 && (current < 0 ? hits.length : `${current + 1} / ${hits.length}`)}
        {busy && ` ${tx('正在找第 {page} 页…', { page: searched + 1 })}`}
        {query !== '' && !busy && hits.length === 0 && tx('没有找到「{q}」', { q: query })}
      </p>
      <ul ref={list} className="pdf-hits">
        {hits.map(({ page, idx, before, match, after }, index) => (
          <li key={`${page} ${idx}`}>
            <button
              type="button"
              className="pdf-hit"
              aria-current={index === current || undefined}
              onClick={() => void goToHit(reader, index)}
            >
              <span>
                {before && '…'}
                {before}
                <mark>{match}</mark>
                {after}
              </span>
              <span className="pdf-number">{page}</span>
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}
