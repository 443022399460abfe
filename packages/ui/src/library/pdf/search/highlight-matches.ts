/*
 * Finds a query in the text layers of the shown pages and registers the matches as highlights,
 * with the current hit in a second one. Each layer is read into one string, searched in a
 * normalised form, and the matches are mapped back to text nodes. What was registered is kept by
 * pages element, so that the next call or clearPdfMatches can end it.
 */
import { markRanges, occurrences, searchedFor, searchText } from '../../reading-tools/index.ts';
import type { SearchHit } from '../state/search.ts';

const ALL = 'kq-search';
const CURRENT = 'kq-search-cur';

interface Written {
  text: string;
  nodes: { node: Text; start: number }[];
}

/** The text of a page's layer and where each of its text nodes begins; a line break counts as a character. */
function readLayer(layer: Element): Written {
  const walker = document.createTreeWalker(layer, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  const written: Written = { text: '', nodes: [] };
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text) {
      written.nodes.push({ node, start: written.text.length });
      written.text += node.data;
    } else if (node instanceof HTMLBRElement) written.text += '\n';
  }
  return written;
}

function pointAt({ nodes }: Written, position: number): [node: Text, offset: number] | null {
  const found = nodes.findLast(({ start }) => start <= position);
  // A position on a line break lies past its node's data and is held at the node's end.
  return found ? [found.node, Math.min(position - found.start, found.node.length)] : null;
}

/**
 * Marks a searched text on the pages that are shown, and gives the current hit's. The marks are
 * named highlights, which leave the text layers as they are.
 */
export function highlightPdfMatches(
  pages: Element,
  query: string,
  current: Pick<SearchHit, 'page' | 'idx'> | null,
): Range | null {
  if (typeof Highlight === 'undefined') return null;
  clearPdfMatches(pages);
  const wanted = searchedFor(query);
  if (!wanted) return null;
  const ranges: Range[] = [];
  let marked: Range | null = null;
  for (const column of pages.querySelectorAll<HTMLElement>('.pdf-page')) {
    const layer = column.querySelector('.pdf-text');
    if (!layer) continue;
    const page = Number(column.dataset.page);
    const written = readLayer(layer);
    const { lower, at, ends } = searchText(written.text);
    for (const [idx, [position, after]] of [...occurrences(lower, wanted)].entries()) {
      const start = pointAt(written, at[position]!);
      // Looks up the last matched character, not the place after it. With nodes "ab" and "cd", a
      // match on "ab" ends at 2, which would already be the start of "cd"; character 1 stays in
      // "ab", and the added 1 sets the end after it.
      const end = pointAt(written, ends[after - 1]! - 1);
      if (!start || !end) continue;
      const range = document.createRange();
      range.setStart(...start);
      range.setEnd(end[0], Math.min(end[1] + 1, end[0].length));
      ranges.push(range);
      // The index counts the occurrences within one page, as a hit's idx does, so both have to
      // number them alike.
      if (page === current?.page && idx === current.idx) marked = range;
    }
  }
  const ends = [markRanges(ALL, ranges), markRanges(CURRENT, marked ? [marked] : [])];
  marks.set(pages, () => {
    for (const end of ends) end();
  });
  return marked;
}

const marks = new WeakMap<Element, () => void>();

export function clearPdfMatches(pages: Element): void {
  marks.get(pages)?.();
  marks.delete(pages);
}
