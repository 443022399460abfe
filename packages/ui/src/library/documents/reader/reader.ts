import { createContext, createRef, type RefObject, useContext } from 'react';
import { createStore, type StoreApi, useStore } from 'zustand';
import type { DrawerTab, PopupPlace } from '../../reading-tools/index.ts';
import type { DocHit } from '../sections/find-hits.ts';
import type { SourceDoc, TocItem } from '../sections/source-doc.ts';
import { SectionText } from '../text/section-text.ts';
import type { DocHighlight } from './highlights.ts';

/** A selected text that can become a card. */
export interface PendingSelection extends PopupPlace {
  section: number;
  start: number;
  end: number;
  /** Its markdown. */
  text: string;
}

/** A picture that can become a card. */
export interface PendingImage extends PopupPlace {
  section: number;
  /** How many characters stand before it. */
  at: number;
  image: HTMLImageElement;
}

export interface DocSearch {
  query: string;
  hits: DocHit[];
  /** The index of the current hit; -1 before the first step. */
  current: number;
}

export interface DocState {
  doc: SourceDoc | null;
  /** Rises whenever the shown text was built or changed. */
  texts: number;
  /** What is being read: the section, its entry in the contents, and how far that is, in percent. */
  section: number;
  entry?: TocItem;
  percent: number;
  /** Where pages are turned: the page of the section that shows, from 0, and how many it has. */
  pages: { page: number; count: number };
  drawer: DrawerTab | null;
  search: DocSearch;
  selectionPopup: PendingSelection | null;
  imagePopup: PendingImage | null;
}

/** A place in the text: a character, and how far the view's top is below the top of its line. */
export interface DocPlace {
  section: number;
  offset: number;
  /** None for a place that was remembered from an earlier reading. */
  rest?: number;
}

/** One open document. It is made anew for another source. */
export interface DocReading {
  readonly set: string;
  readonly path: string;
  /** The pane of split reading that shows it. */
  readonly pane?: string;
  readonly store: StoreApi<DocState>;
  /** The scroll view, what scrolls in it, and the text in that. */
  readonly view: RefObject<HTMLDivElement | null>;
  readonly page: RefObject<HTMLDivElement | null>;
  readonly text: RefObject<HTMLElement | null>;
  /** The texts of the shown sections, each read when it is first asked for. */
  readonly texts: Map<number, SectionText>;
  /** Has a section shown that the page has not come to yet. */
  reach(section: number): void;
  /** Whether all of a section is in the page; the rest of a long one follows. */
  isWhole(section: number): boolean;
  /** Places in the text hold from then on: formulas that are still to be set count among its characters. */
  ready: Promise<void>;
  /** What is searched for, or is to be once the text is ready. */
  sought?: string;
  highlights: DocHighlight[];
  /** What was at the view's top when someone last scrolled; none at the very beginning. */
  place: DocPlace | null;
  /** Where the view was put by us. */
  settled: number;
  /** How wide the text was at that time. */
  width?: number;
}

export function createReading(set: string, path: string, pane: string | undefined): DocReading {
  return {
    set,
    path,
    pane,
    store: createStore<DocState>(() => ({
      doc: null,
      texts: 0,
      section: 0,
      percent: 0,
      pages: { page: 0, count: 1 },
      drawer: null,
      search: { query: '', hits: [], current: -1 },
      selectionPopup: null,
      imagePopup: null,
    })),
    view: createRef(),
    page: createRef(),
    text: createRef(),
    texts: new Map(),
    reach() {},
    isWhole: () => true,
    ready: Promise.resolve(),
    highlights: [],
    place: null,
    settled: -Infinity,
  };
}

/** The element that shows a section. */
export const sectionElement = ({ text }: DocReading, section: number): HTMLElement | null =>
  text.current?.querySelector<HTMLElement>(`.doc-section[data-section="${section}"]`) ?? null;

export function sectionText(reading: DocReading, section: number): SectionText | null {
  const known = reading.texts.get(section);
  known?.grow();
  if (known) return known;
  const element = sectionElement(reading, section);
  if (!element) return null;
  const text = new SectionText(element);
  reading.texts.set(section, text);
  return text;
}

export const ReadingContext = createContext<DocReading | null>(null);

export function useReading(): DocReading {
  const reading = useContext(ReadingContext);
  if (!reading) throw new Error('outside of a document reader');
  return reading;
}

export const useDocState = <T>(select: (state: DocState) => T): T => useStore(useReading().store, select);
