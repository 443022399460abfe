import type { Annotations } from '@lumivane/core/ink';
import { createContext, createRef, type RefObject, useContext } from 'react';
import { createStore, type StoreApi, useStore } from 'zustand';
import type { UpdateInk } from '../../ink/index.ts';
import type { DrawerTab, ScrollAim } from '../../reading-tools/index.ts';
import type { PdfDocument } from '../document/open.ts';
import type { PageLayout, PageSize, ScrollAnchor } from '../pages/layout.ts';
import type { PageRects } from '../quotes/in-pdf.ts';
import { DrawQueue } from './draw-queue.ts';
import type { AreaBox, AreaPopupState, SelectionPopupState } from './excerpt.ts';
import type { SearchState } from './search.ts';
import type { Translated, TranslationProblem, TranslationWork } from './translation.ts';

export interface PageSpan {
  first: number;
  last: number;
}

/** What the next press on a page makes: a band to type in, one to write in, or a fold. */
export type InsertTool = 'text' | 'ink' | 'fold';

export interface ReaderState {
  opened: PdfDocument | null;
  sizes: (PageSize | undefined)[];
  /** 1 shows pages as wide as the view, up to a comfortable width. */
  zoom: number;
  /** The width of the view that pages can use. */
  room: number;
  layout: PageLayout | null;
  /** The pages near the view, counted from 0. */
  near: PageSpan;
  /** Pages that stay wherever the view goes, since text on them is selected. */
  held: PageSpan | null;
  /** The page being read, counted from 1, and the place on it as a share of its height. */
  page: number;
  placeY: number;

  drawer: DrawerTab | null;
  search: SearchState;
  /** Rises whenever the text of a page was laid out. */
  texts: number;
  /** The card whose highlights are emphasised for a moment; `TEMPORARY` for the temporary ones. */
  flashed: string | null;
  /** Shown without being a card's. */
  temporary: PageRects[];

  /** Every press on a page draws an area. */
  areaMode: boolean;
  /** This press became an area by being held. */
  longPress: boolean;
  area: AreaBox | null;
  areaPopup: AreaPopupState | null;
  selectionPopup: SelectionPopupState | null;

  /** Null until they are read. */
  annotations: Annotations | null;
  tool: InsertTool | null;
  /** The band that is typed in, and the one whose lower edge is dragged. */
  editedBand: string | null;
  resizedBand: { id: string; h: number } | null;

  /** Pages are translated as they are read. */
  translating: boolean;
  translations: Translated[];
  /** A translation stands in place of its paragraph. */
  onlyTranslations: boolean;
  translationWork: TranslationWork[];
  translationProblem: TranslationProblem | null;
}

/** The key of the temporary highlight among the cards'. */
export const TEMPORARY = '__temp';

/** One open PDF. It is made anew for another source. */
export interface Reader {
  readonly set: string;
  readonly path: string;
  /** The pane of split reading that shows it. */
  readonly pane?: string;
  readonly store: StoreApi<ReaderState>;
  readonly drawings: DrawQueue;
  /** The scroll view, and the column of pages in it. */
  readonly view: RefObject<HTMLDivElement | null>;
  readonly column: RefObject<HTMLDivElement | null>;
  /** The reading place to return to once a changed layout shows; `at` is how far below the view's top it was. */
  pending: { anchor: ScrollAnchor; at: number } | null;
  /** The share of the pages' width that stays `x` pixels right of the view's left edge in a zoom. */
  across: { share: number; x: number } | null;
  /** Where a scrolling under way leads: a changed layout must not end it elsewhere. */
  aim: (ScrollAim & { anchor: ScrollAnchor; at: number }) | null;
  /** Changes the source's annotations, as one step to undo. */
  annotate: UpdateInk<Annotations>;
  /** Ends the emphasis of a highlight. */
  flashing: ReturnType<typeof setTimeout> | undefined;
}

export function createReader(set: string, path: string, pane: string | undefined, zoom: number): Reader {
  const store = createStore<ReaderState>(() => ({
    opened: null,
    sizes: [],
    zoom,
    room: 0,
    layout: null,
    near: { first: 0, last: -1 },
    held: null,
    page: 1,
    placeY: 0,
    drawer: null,
    search: { query: '', hits: [], current: -1, searched: 0 },
    texts: 0,
    flashed: null,
    temporary: [],
    areaMode: false,
    longPress: false,
    area: null,
    areaPopup: null,
    selectionPopup: null,
    annotations: null,
    tool: null,
    editedBand: null,
    resizedBand: null,
    translating: false,
    translations: [],
    onlyTranslations: false,
    translationWork: [],
    translationProblem: null,
  }));
  return {
    set,
    path,
    pane,
    store,
    drawings: new DrawQueue((page) => {
      const { first, last } = store.getState().near;
      return Math.abs(page - 1 - (first + last) / 2);
    }),
    view: createRef(),
    column: createRef(),
    pending: null,
    across: null,
    aim: null,
    annotate: () => {},
    flashing: undefined,
  };
}

export const ReaderContext = createContext<Reader | null>(null);

export function useReader(): Reader {
  const reader = useContext(ReaderContext);
  if (!reader) throw new Error('outside of a PDF reader');
  return reader;
}

export const useReaderState = <T>(select: (state: ReaderState) => T): T => useStore(useReader().store, select);
