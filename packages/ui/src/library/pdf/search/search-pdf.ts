import { MOST_HITS, occurrences, type SearchText, searchedFor, searchText } from '../../reading-tools/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { type PageText, pageText } from '../document/page-text.ts';
import type { SearchHit } from '../state/search.ts';

const BEFORE = 30;
const AFTER = 50;

interface SearchOptions {
  signal?: AbortSignal;
  /** Called after each page with what it added. */
  onPage?: (page: number, hits: SearchHit[]) => void;
}

/** A page's text as it is searched; its places count a line's end as one character. */
export const pageSearchText = ({ runs }: PageText): SearchText =>
  searchText(runs.map(({ str, hasEOL }) => str + (hasEOL ? '\n' : '')).join(''));

/** Every place of a text in a PDF, page by page, up to a limit. */
export async function searchPdfText(
  opened: PdfDocument,
  query: string,
  limit = MOST_HITS,
  { signal, onPage }: SearchOptions = {},
): Promise<SearchHit[]> {
  const wanted = searchedFor(query);
  const hits: SearchHit[] = [];
  for (let page = 1; wanted && page <= opened.numPages && hits.length < limit; page++) {
    const written = await pageText(opened, page);
    if (signal?.aborted) break;
    const { text, lower } = pageSearchText(written);
    const found = [...occurrences(lower, wanted)].slice(0, limit - hits.length).map(([at, end], idx) => ({
      page,
      idx,
      before: text.slice(Math.max(0, at - BEFORE), at),
      match: text.slice(at, end),
      after: text.slice(end, end + AFTER),
    }));
    hits.push(...found);
    onPage?.(page, found);
  }
  return hits;
}
