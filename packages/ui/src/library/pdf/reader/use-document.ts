import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { pdfPlaces, sourcePasswords } from '../../reading/index.ts';
import { closePdf, openPdf, type PdfDocument } from '../document/open.ts';
import { sourceBytes } from '../document/source-bytes.ts';
import { wantedPage } from '../navigation/follow-jump.ts';
import { relayout, sameSize } from '../navigation/scrolling.ts';
import { beginPicture } from '../pages/draw.ts';
import type { PageSize } from '../pages/layout.ts';
import type { Reader } from '../state/reader.ts';
import { pixelRatio } from './pixel-ratio.ts';

export type Opening =
  | { state: 'reading' | 'open' }
  | { state: 'locked'; wrong: boolean; answer: (password: string | null) => void }
  | { state: 'failed'; message: string };

const A4: PageSize = { w: 595, h: 842 };

/** A page that can't be read takes the room of an ordinary one, and the others stay readable. */
const sizeOf = (opened: PdfDocument, number: number): Promise<PageSize> =>
  opened.getPage(number).then(
    (page) => {
      const { width, height } = page.getViewport({ scale: 1 });
      return { w: width, h: height };
    },
    () => A4,
  );

const reasonOf = (error: unknown): string =>
  error instanceof Error && error.name === 'InvalidPDFException'
    ? tx('这个文件不是 PDF，或者已经损坏。')
    : cleanErrorText(error);

/** Pages that are measured between two looks at what else there is to do. */
const BATCH = 40;

/** Measures the other pages once the first one shows. Most books have one size, so that nothing moves. */
async function measureAll(reader: Reader, opened: PdfDocument, signal: AbortSignal): Promise<void> {
  for (let from = 1; from <= opened.numPages; from += BATCH) {
    const batch = Array.from({ length: Math.min(BATCH, opened.numPages - from + 1) }, (_, index) => from + index);
    const measured = await Promise.all(batch.map((page) => sizeOf(opened, page)));
    if (signal.aborted) return;
    const sizes = [...reader.store.getState().sizes];
    if (measured.every((size, index) => sameSize(size, sizes[from - 1 + index]))) continue;
    sizes.splice(from - 1, measured.length, ...measured);
    relayout(reader, { sizes });
  }
}

/** Opens the reader's source, and opens it again whenever its file was replaced. */
export function useDocument(reader: Reader): Opening & { retry: () => void } {
  const { set, path, store } = reader;
  const version = useAppStore((app) => app.vault?.sourceVersion(set, path) ?? 0);
  const [attempt, setAttempt] = useState(0);
  const [opening, setOpening] = useState<Opening>({ state: 'reading' });
  // The file is on its way while the page is still busy with the reader's frame.
  const [begun] = useState<{ version: number; bytes?: ReturnType<typeof sourceBytes> }>(() => {
    const bytes = sourceBytes(set, path);
    bytes.catch(() => {});
    return { version, bytes };
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version and another attempt open it again
  useEffect(() => {
    const leaving = new AbortController();
    const { signal } = leaving;
    let typed: string | null = null;
    const password = async (again: boolean) => {
      const known = again ? undefined : sourcePasswords.find(set, path);
      if (known !== undefined) return known;
      typed = await new Promise<string | null>((answer) =>
        setOpening({ state: 'locked', wrong: typed !== null, answer }),
      );
      return typed;
    };
    const fail = (error: unknown) => {
      if (!signal.aborted) setOpening({ state: 'failed', message: reasonOf(error) });
    };
    const show = async (opened: PdfDocument) => {
      const former = store.getState().opened;
      const asked = wantedPage(reader);
      const left = former ? null : pdfPlaces.find(set, path);
      const [page, y] = (asked ? [asked, 0] : left) ?? [store.getState().page];
      const start = Math.min(page, opened.numPages);
      // A new version of a document mostly has the pages of the former one.
      const known = former?.numPages === opened.numPages ? store.getState().sizes : { length: opened.numPages };
      const sizes: (PageSize | undefined)[] = Array.from(known);
      sizes[start - 1] = await sizeOf(opened, start);
      const first = await opened.getPage(start).catch(() => null);
      signal.throwIfAborted();
      if (y !== undefined) reader.pending = { anchor: { i: start - 1, y, rest: 0 }, at: 0 };
      relayout(reader, { opened, sizes });
      const { layout } = store.getState();
      if (first && layout) beginPicture(first, layout.scaleOf(start - 1) * pixelRatio());
      setOpening({ state: 'open' });
      if (former) await closePdf(former);
    };
    const open = async () => {
      const bytes = begun.version === version ? begun.bytes : undefined;
      begun.bytes = undefined;
      const opened = await openPdf(bytes ?? sourceBytes(set, path), { password, lost: fail, signal });
      if (typed !== null) sourcePasswords.remember(set, path, typed);
      await show(opened).catch((error) => {
        if (store.getState().opened !== opened) void closePdf(opened);
        throw error;
      });
      await reader.drawings.begun;
      await measureAll(reader, opened, signal);
    };
    open().catch(fail);
    return () => leaving.abort();
  }, [reader, version, attempt]);

  useEffect(
    () => () => {
      const { opened } = store.getState();
      if (opened) void closePdf(opened);
    },
    [store],
  );

  const retry = () => {
    setOpening({ state: 'reading' });
    setAttempt((count) => count + 1);
  };
  return { ...opening, retry };
}
