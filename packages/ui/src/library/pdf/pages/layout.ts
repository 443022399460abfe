import { offsetOf, type PagePiece, type PagePlace, pieceAt, piecesHeight } from './pieces.ts';

/** In document units, as the page shows at scale 1. */
export interface PageSize {
  w: number;
  h: number;
}

/** Where everything lies in the scrolled content. Pages are counted from 0 here. */
export interface PageLayout {
  /** The top of each page's column, in pixels. */
  tops: number[];
  /** Missing for pages that have not been measured yet; they take the room of their neighbours. */
  sizes: (PageSize | undefined)[];
  /** Pixels for one document unit on a page. */
  scaleOf: (index: number) => number;
  segsByPage: PagePiece[][];
  /** The width of every page. */
  width: number;
  height: number;
}

/** Room above, between and below the pages. */
const PAGE_GAP = 12;

/** Lays the pages below one another, each as wide as the column. */
export function layPages(sizes: (PageSize | undefined)[], segsByPage: PagePiece[][], width: number): PageLayout {
  const tops: number[] = [];
  const known = sizes.find((size) => size !== undefined) ?? { w: 1, h: Math.SQRT2 };
  const scales: number[] = [];
  let size = known;
  let top = PAGE_GAP;
  for (let index = 0; index < sizes.length; index++) {
    size = sizes[index] ?? size;
    const scale = width / size.w;
    tops.push(top);
    scales.push(scale);
    top += piecesHeight(segsByPage[index]!, size.h * scale) + PAGE_GAP;
  }
  return { tops, sizes, segsByPage, width, height: top, scaleOf: (index) => scales[index] ?? 1 };
}

/** The page that holds a scroll offset, or the gap below it. */
export function pageAt({ tops }: PageLayout, offset: number): number {
  let [low, high] = [0, tops.length - 1];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (tops[middle]! <= offset) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** A reading place that holds while the layout changes. */
export interface ScrollAnchor extends PagePlace {
  /** The page, counted from 0. */
  i: number;
}

const pageHeight = ({ sizes, scaleOf }: PageLayout, index: number): number | undefined => {
  const size = sizes[index];
  return size && size.h * scaleOf(index);
};

/** The place that a scroll offset shows; none while its page has not been measured. */
export function anchorAt(layout: PageLayout, offset: number): ScrollAnchor | null {
  const i = pageAt(layout, offset);
  const height = pageHeight(layout, i);
  const pieces = layout.segsByPage[i];
  return height === undefined || !pieces ? null : { i, ...pieceAt(pieces, height, offset - layout.tops[i]!) };
}

/** The scroll offset of a place; none while its page has not been measured. */
export function offsetOfPlace(layout: PageLayout, { i, y, rest }: ScrollAnchor): number | null {
  const height = pageHeight(layout, i);
  const pieces = layout.segsByPage[i];
  return height === undefined || !pieces ? null : layout.tops[i]! + offsetOf(pieces, height, { y, rest });
}
