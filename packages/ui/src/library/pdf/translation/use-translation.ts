import { useEffect } from 'react';
import { targetLanguage, useTrSettings } from '../../../text/translation/index.ts';
import { changeInserts } from '../navigation/scrolling.ts';
import { pageAt } from '../pages/layout.ts';
import { placeUnder } from '../pages/pointer.ts';
import { type Reader, useReader, useReaderState } from '../state/reader.ts';

/** How long the view or the pointer rests until its text is sent, in milliseconds. */
const REST = 300;

const machinery = () => import('./translate-page.ts');

export function stopTranslating({ store }: Reader): void {
  for (const { stop } of store.getState().translationWork) stop.abort();
}

function clearTranslations(reader: Reader): void {
  stopTranslating(reader);
  changeInserts(reader, { translations: [] });
  reader.store.setState({ translationProblem: null });
}

export function toggleTranslating(reader: Reader): void {
  const translating = !reader.store.getState().translating;
  if (translating) reader.store.setState({ translationProblem: null });
  else clearTranslations(reader);
  reader.store.setState({ translating });
}

export function translateCurrentPicture(reader: Reader): void {
  const { page } = reader.store.getState();
  reader.store.setState({ translationProblem: null });
  void machinery().then(({ translatePicture }) => translatePicture(reader, page));
}

/** Calls `rested` when the events have paused for a moment. */
function afterRest(rested: () => void, signal: AbortSignal): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  signal.addEventListener('abort', () => clearTimeout(timer));
  return () => {
    clearTimeout(timer);
    timer = setTimeout(rested, REST);
  };
}

/** Translates the pages on which the view comes to rest, each once. After a failure nothing is sent unasked. */
function translateWhatShows(reader: Reader, view: HTMLElement, signal: AbortSignal): void {
  const begun = new Set<number>();
  const look = afterRest(async () => {
    const { translatePage } = await machinery();
    const { layout, translationProblem } = reader.store.getState();
    if (!layout || signal.aborted || translationProblem?.retry) return;
    const last = pageAt(layout, view.scrollTop + view.clientHeight) + 1;
    for (let page = pageAt(layout, view.scrollTop) + 1; page <= last; page++) {
      if (!begun.has(page)) void translatePage(reader, page);
      begun.add(page);
    }
  }, signal);
  const unsubscribe = reader.store.subscribe((now, before) => {
    // Whoever goes on without trying again gets what failed when it is next read.
    if (now.translationProblem?.retry) begun.clear();
    if (now.layout !== before.layout || now.translationProblem !== before.translationProblem) look();
  });
  signal.addEventListener('abort', unsubscribe);
  view.addEventListener('scroll', look, { passive: true, signal });
  look();
}

/** Translates the paragraph on which the pointer rests while ⇧ is held. */
function translateOnHover(reader: Reader, view: HTMLElement, signal: AbortSignal): void {
  let pointer: PointerEvent | null = null;
  let held = false;
  const look = afterRest(() => {
    const place = held && pointer?.buttons === 0 && placeUnder(pointer);
    if (place) void machinery().then(({ translatePage }) => translatePage(reader, place.page, place));
  }, signal);
  const follow = (event: PointerEvent | KeyboardEvent) => {
    if (event instanceof PointerEvent) pointer = event.type === 'pointerleave' ? null : event;
    held = event.shiftKey && (event instanceof PointerEvent || event.key === 'Shift');
    if (held) look();
  };
  for (const type of ['pointermove', 'pointerdown', 'pointerleave'] as const)
    view.addEventListener(type, follow, { signal });
  for (const type of ['keydown', 'keyup'] as const) window.addEventListener(type, follow, { signal });
}

/** Keeps the reader's translations in step with what is read and with the options. */
export function useTranslation(): void {
  const reader = useReader();
  const opened = useReaderState((state) => state.opened);
  const translating = useReaderState((state) => state.translating);
  const { trOnly, trHover, trEngine } = useTrSettings();
  const lang = targetLanguage();

  useEffect(() => changeInserts(reader, { onlyTranslations: trOnly }), [reader, trOnly]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: translations hold for one document, language and engine
  useEffect(() => () => clearTranslations(reader), [reader, opened, lang, trEngine]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    const view = reader.view.current;
    const leaving = new AbortController();
    if (view && opened && translating) translateWhatShows(reader, view, leaving.signal);
    else if (view && opened && trHover) translateOnHover(reader, view, leaving.signal);
    return () => leaving.abort();
  }, [reader, opened, lang, trEngine, translating, translating || trHover]);
}
