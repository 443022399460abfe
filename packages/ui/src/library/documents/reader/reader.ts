import { createContext, createRef, type RefObject, useContext } from 'react';
import { createStore, type StoreApi, useStore } from 'zustand';
import type { DrawerTab, PopupPlace, ScrollAim } from '../../reading-tools/index.ts';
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
  /** A place is on its way into the page. */
  isSeeking: boolean;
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

/** What brings the reader to a place: somebody's jump, or the text that puts what was read back to the view's top. */
type Seeking = { by: 'jump' | 'text' };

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
  /** Has a section shown that the page has not come to yet. Nothing to wait for when it is there. */
  reach(section: number): Promise<void> | undefined;
  /** Has all of the document shown now. */
  showAll(): void;
  /** What is done once its section is shown. */
  sought?: Seeking;
  /** Whether all of a section is in the page; the rest of a long one follows. */
  isWhole(section: number): boolean;
  /** Places in the text hold from then on: formulas that are still to be set count among its characters. */
  ready: Promise<void>;
  /** What is searched for, or is to be once the text is ready. */
  query?: string;
  highlights: DocHighlight[];
  /** What was at the view's top when someone last scrolled; none at the very beginning. */
  place: DocPlace | null;
  /** Where the view was put by us. */
  settled: number;
  /** Where a scroll under way ends; `place` is what will be at the view's top. */
  aim?: ScrollAim;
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
      isSeeking: false,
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
    reach: () => undefined,
    showAll() {},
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

/**
 * Does something once a section is shown: at once, or after the text before it has come into the page. Of what waits the
 * latest counts, but a jump goes before the place that is put back.
 */
export function onceShown(reading: DocReading, section: number, act: () => void, by: Seeking['by'] = 'jump'): void {
  if (by === 'text' && reading.sought?.by === 'jump') return;
  const shown = reading.reach(section);
  const sought = shown && { by };
  reading.sought = sought;
  // What passes on the way needs no place.
  reading.text.current?.style.setProperty('content-visibility', sought ? 'hidden' : '');
  reading.store.setState({ isSeeking: sought !== undefined });
  if (!shown) act();
  // By then the document may have got another text.
  else void shown.then(() => reading.sought === sought && onceShown(reading, section, act, by));
}

export const ReadingContext = createContext<DocReading | null>(null);

export function useReading(): DocReading {
  const reading = useContext(ReadingContext);
  if (!reading) throw new Error('outside of a document reader');
  return reading;
}

export const useDocState = <T>(select: (state: DocState) => T): T => useStore(useReading().store, select);
