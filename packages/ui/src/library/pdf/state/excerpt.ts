import type { PageRect } from '@lumivane/core/formats';
import type { PopupPlace } from '../../reading-tools/index.ts';
import type { PageRects } from '../quotes/in-pdf.ts';

/** A part of an area that falls on one slice of a page. */
export interface Segment {
  page: number;
  rect: PageRect;
}

/** An area while it is drawn, in pixels from the top-left corner of the column of pages. */
export interface AreaBox {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export interface AreaPopupState extends PopupPlace {
  segments: Segment[];
  color?: string;
}

export interface SelectionPopupState extends PopupPlace, PageRects {
  /** The further pages, when it runs over a page break. */
  more?: PageRects[];
  text: string;
  /** The text as markdown, in which code keeps its lines. */
  excerpt: string;
}
