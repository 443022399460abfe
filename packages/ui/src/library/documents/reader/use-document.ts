import type { DocAnchor } from '@lumivane/core/formats';
import { useEffect, useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { documentPlaces, reportPanePage } from '../../reading/index.ts';
import { useScrollRest } from '../../reading-tools/index.ts';
import { type HeldDoc, holdSourceDoc } from '../converters/load-source.ts';
import { findHits } from '../sections/find-hits.ts';
import type { SourceDoc } from '../sections/source-doc.ts';
import { SectionText } from '../text/section-text.ts';
import { findAnchor } from './highlights.ts';
import { type DocPlace, type DocReading, sectionText, useDocState, useReading } from './reader.ts';
import { placeAtTop } from './scrolling.ts';

/** How much of the text at the view's top tells where that is in the source's next version. */
const TELLING = 60;

/** What is read now, in another version of the document. */
function samePlace(reading: DocReading, { sections }: SourceDoc): DocPlace | null {
  const place = placeAtTop(reading);
  const section = place && sections[place.section];
  if (!section) return null;
  const start = place.offset;
  const quote = String(sectionText(reading, place.section)).slice(start, start + TELLING);
  const anchor: DocAnchor = { type: 'doc', section: place.section, start, end: start + quote.length, quote };
  return { ...place, offset: findAnchor(new SectionText(section.el), anchor)?.start ?? start };
}

function show(reading: DocReading, doc: SourceDoc): void {
  const { set, path, store } = reading;
  const { doc: former, search } = store.getState();
  if (former) {
    reading.place = samePlace(reading, doc);
    store.setState({ search: { ...search, hits: findHits(doc, search.query), current: -1 } });
  } else {
    const [section, offset] = documentPlaces.find(set, path) ?? [0, 0];
    reading.place = section > 0 || offset > 0 ? { section, offset } : null;
  }
  store.setState({ doc, selectionPopup: null, imagePopup: null });
}

/** Whether its first section is what shows first, so that the others may come later. */
function beginsAtTop({ set, path, store }: DocReading): boolean {
  const [section, offset] = documentPlaces.find(set, path) ?? [0, 0];
  return store.getState().doc === null && section === 0 && offset === 0 && useAppStore.getState().navTarget === null;
}

/** Loads the document, and loads it again whenever its file was replaced. Gives what is wrong with it. */
export function useDocument(view?: string): { failure: string | null; retry: () => void } {
  const reading = useReading();
  const { set, path } = reading;
  const version = useAppStore((app) => app.vault?.sourceVersion(set, path) ?? 0);
  const [attempt, setAttempt] = useState(0);
  const [failure, setFailure] = useState<string | null>(null);
  /** What shows, until the next version does. */
  const shown = useRef<HeldDoc>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version and another attempt load it again
  useEffect(() => {
    let left = false;
    const held = holdSourceDoc(set, path, view);
    const load = async () => {
      const doc = await held.doc;
      if (!beginsAtTop(reading)) await doc.readyRest?.();
      if (left) return;
      setFailure(null);
      show(reading, doc);
      shown.current?.letGo();
      shown.current = held;
    };
    load().catch((error) => {
      if (!left) setFailure(cleanErrorText(error));
    });
    return () => {
      left = true;
      if (shown.current !== held) held.letGo();
    };
  }, [reading, set, path, view, version, attempt]);
  useEffect(() => () => shown.current?.letGo(), []);
  return { failure, retry: () => setAttempt(attempt + 1) };
}

/** Tells the application which section is read, and remembers the place for the next time. */
export function useReports(): void {
  const reading = useReading();
  const { view, set, path, pane } = reading;
  const section = useDocState((state) => state.section);
  const pageCount = useDocState((state) => state.doc?.sections.length ?? 0);
  useEffect(() => {
    if (pageCount > 0) reportPanePage(pane, { page: section + 1, pageCount });
  }, [pane, section, pageCount]);
  useScrollRest(view, pageCount > 0, () => {
    const { section, offset } = placeAtTop(reading) ?? { section: 0, offset: 0 };
    documentPlaces.remember(set, path, section, offset);
  });
}
