import type { PageRect } from '@lumivane/core/formats';
import { useEffect } from 'react';
import { occurrences, searchedFor, selectShown } from '../../reading-tools/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { onPage, type PageText, pageText } from '../document/page-text.ts';
import { openSelectionPopup } from '../excerpt/selection.ts';
import { PLACE } from '../navigation/follow-jump.ts';
import { scrollToPlace } from '../navigation/scrolling.ts';
import { type Reader, useReader, useReaderState } from '../state/reader.ts';
import type { SearchHit } from '../state/search.ts';
import { clearPdfMatches, highlightPdfMatches } from './highlight-matches.ts';
import { pageSearchText, searchPdfText } from './search-pdf.ts';

/** How often a running search shows what it has found, in milliseconds. */
const PAUSE = 120;

/** Room for the last character of a hit, as a share of the page's width. */
const LAST_SIGN = 0.03;

const running = new WeakMap<Reader, AbortController>();

/** Looks for a text in the whole document, in place of what was searched before. */
export async function searchFor(reader: Reader, typed: string): Promise<void> {
  const { store } = reader;
  const { opened, search } = store.getState();
  const query = typed.trim();
  if (!opened || query === search.query) return;
  running.get(reader)?.abort();
  const leaving = new AbortController();
  running.set(reader, leaving);
  const { signal } = leaving;
  const found: SearchHit[] = [];
  let searched = 0;
  const show = () => {
    if (signal.aborted) return;
    const { search } = store.getState();
    store.setState({ search: { ...search, query, hits: [...found], searched } });
  };
  store.setState({ search: { query, hits: [], current: -1, searched } });
  const onPage = (page: number, hits: SearchHit[]) => {
    searched = page;
    found.push(...hits);
  };
  const showing = setInterval(show, PAUSE);
  try {
    await searchPdfText(opened, query, undefined, { signal, onPage });
    searched = opened.numPages;
  } catch {
    // The document was closed meanwhile.
  } finally {
    clearInterval(showing);
    show();
  }
}

/** About where a character of a page's text stands on its baseline. */
function pointOf(text: PageText, position: number): { x: number; y: number } {
  let start = 0;
  for (const { str, hasEOL, width, transform, dir } of text.runs) {
    const end = start + str.length + (hasEOL ? 1 : 0);
    if (position < end) {
      const [a, b, , , x, y] = transform;
      const share = (dir === 'rtl' ? end - position : position - start) / str.length;
      const along = (width * share) / Math.hypot(a, b) || 0;
      return onPage(text, x + a * along, y + b * along);
    }
    start = end;
  }
  return { x: 0, y: 0 };
}

/** The part of a hit that lies in its first line. */
async function rectOf(opened: PdfDocument, query: string, { page, idx }: SearchHit): Promise<PageRect> {
  const text = await pageText(opened, page);
  const { lower, at } = pageSearchText(text);
  const [start, end] = [...occurrences(lower, searchedFor(query))][idx] ?? [0, 1];
  const [first, last] = [pointOf(text, at[start] ?? 0), pointOf(text, at[end - 1] ?? 0)];
  const left = last.y === first.y ? Math.min(first.x, last.x) : first.x;
  return [left, first.y, Math.max(first.x, last.x) - left + LAST_SIGN, 0];
}

/** Makes a hit the current one and shows it; `selects` also offers its words. */
export async function goToHit(reader: Reader, index: number, selects = false): Promise<void> {
  const { opened, search } = reader.store.getState();
  const hit = search.hits[index];
  if (!opened || !hit) return;
  reader.store.setState({ search: { ...search, current: index, selects } });
  scrollToPlace(reader, hit.page, await rectOf(opened, search.query, hit), PLACE);
}

/** Steps to the next or the previous hit; at first from the page that is being read. */
export function stepHit(reader: Reader, by: 1 | -1): void {
  const { search, page } = reader.store.getState();
  const { hits, current } = search;
  if (hits.length === 0) return;
  const ahead = hits.findIndex((hit) => hit.page >= page);
  const from = current >= 0 ? current : (ahead < 0 ? hits.length : ahead) - (by > 0 ? 1 : 0);
  void goToHit(reader, (from + by + hits.length) % hits.length);
}

/** Marks the searched text on the pages that show, while the drawer is open. */
export function useMatches(): void {
  const reader = useReader();
  const { column } = reader;
  const { query, hits, current, selects } = useReaderState((state) => state.search);
  const texts = useReaderState((state) => state.texts);
  const hit = hits[current] ?? null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: pages that come into sight bring new texts
  useEffect(() => {
    const range = column.current && highlightPdfMatches(column.current, query, hit);
    const view = reader.view.current;
    if (!selects || !range || !view) return;
    const { store } = reader;
    store.setState({ search: { ...store.getState().search, selects: false } });
    selectShown(view, range, (selection) => void openSelectionPopup(reader, selection));
  }, [reader, query, hit, texts, selects]);
  useEffect(() => {
    const pages = column.current;
    return () => {
      if (pages) clearPdfMatches(pages);
    };
  }, [column]);
}
