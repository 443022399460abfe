/**
 * Handwriting is measured in units: the width of a page, or 1000 pixels of a canvas at zoom 1.
 */
export interface Stroke {
  id: string;
  /** `pen` or `marker`. */
  tool: string;
  /** A CSS colour, or `c:` and a key of the ink palette. */
  color: string;
  size: number;
  /** x, y and pressure of each point, one after another. */
  pts: number[];
  /** Over a PDF: its page, counted from 1. */
  page?: number;
  updatedAt?: number;
}

export interface InkText {
  id: string;
  x: number;
  y: number;
  w: number;
  fs: number;
  /** Markdown. */
  text: string;
  /** Over a PDF: its page, counted from 1. */
  page?: number;
  updatedAt?: number;
}

/**
 * When elements were removed, in milliseconds by id. A negative time says that the element came back then.
 * Merging needs it: an element that one version lacks may be new in the other or deleted in this one.
 */
export type DeletedIds = Record<string, number>;

/** A stretch of a page that is hidden; positions are shares of the page's height. */
export interface Fold {
  id: string;
  page: number;
  y0: number;
  y1: number;
}

/** Blank room opened in a page, to write or type in. */
export interface Band {
  id: string;
  page: number;
  at: number;
  h: number;
  kind: 'ink' | 'text';
  text?: string;
  ink?: Stroke[];
  bg?: string;
  paper?: string;
  gap?: number;
  fs?: number;
  updatedAt?: number;
}

/** What is written over a source. */
export interface Annotations {
  ink: Stroke[];
  texts?: InkText[];
  folds: Fold[];
  bands: Band[];
  deleted?: DeletedIds;
}

export interface InkPage {
  id: string;
  /** `lines`, `grid`, `dots`; anything else is blank. */
  bg: string;
  ink: Stroke[];
  texts?: InkText[];
}

export interface PaperSize {
  id: string;
  /** Millimetres. */
  w: number;
  h: number;
}

export interface InkNotebook {
  v: 1;
  /** Height ÷ width of a page. */
  aspect: number;
  pages: InkPage[];
  paper?: string;
  gap?: number;
  size?: PaperSize;
  deleted?: DeletedIds;
}

export const BOARD_ITEM_KINDS = ['sticky', 'text', 'frame', 'shape', 'image', 'widget', 'html', 'file'] as const;

/** Something on a whiteboard; of two versions of an item the later one holds. */
export interface BoardItem {
  id: string;
  kind: (typeof BOARD_ITEM_KINDS)[number];
  x: number;
  y: number;
  w: number;
  h: number;
  z: number;
  updatedAt: number;
  data: Record<string, unknown>;
}

export interface BoardMeta {
  title: string;
  from?: string;
  project?: string;
  created: number;
}

/** A handwriting canvas; with `board` and `items` it is a whiteboard. */
export interface InkCanvas {
  ink: Stroke[];
  texts?: InkText[];
  bg?: string;
  paper?: string;
  gap?: number;
  items?: BoardItem[];
  board?: BoardMeta;
  deleted?: DeletedIds;
}

export type BoardDoc = InkCanvas;

export type InkDoc = Annotations | InkNotebook | InkCanvas;
