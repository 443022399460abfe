import type { PageRect } from '@lumivane/core/formats';
import type { SourceAnchor } from '../../reading-tools/index.ts';

/** What a card marks on one page. */
export interface CardHighlight {
  card: string;
  color?: string;
  /** A picture was cut out here, not a text. */
  isArea: boolean;
  rects: PageRect[];
}

/** The highlights of each page, counted from 1. */
export type HighlightsByPage = ReadonlyMap<number, readonly CardHighlight[]>;

const isRect = (rect: unknown): rect is PageRect =>
  Array.isArray(rect) && rect.length === 4 && rect.every((value) => Number.isFinite(value));

export function highlightsOf(anchors: Iterable<SourceAnchor>): HighlightsByPage {
  const pages = new Map<number, CardHighlight[]>();
  for (const { card, color, anchor } of anchors) {
    if (anchor.type !== 'pdf') continue;
    for (const { page, rects } of [anchor, ...(anchor.more ?? [])]) {
      const valid = Array.isArray(rects) ? rects.filter(isRect) : [];
      if (valid.length === 0) continue;
      const highlight = { card, color, isArea: anchor.quote === undefined, rects: valid };
      pages.set(page, [...(pages.get(page) ?? []), highlight]);
    }
  }
  return pages;
}

/** The first highlight at a point of the page. */
export const highlightAt = (highlights: readonly CardHighlight[], x: number, y: number): CardHighlight | undefined =>
  highlights.find(({ rects }) =>
    rects.some(([left, top, w, h]) => x >= left && x <= left + w && y >= top && y <= top + h),
  );
