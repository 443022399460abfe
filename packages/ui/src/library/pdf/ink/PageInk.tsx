import type { Annotations } from '@lumivane/core/ink';
import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type InkChange, InkLayer } from '../../ink/index.ts';
import { useReader, useReaderState } from '../state/reader.ts';

const on = <T extends { page?: number }>(page: number, list: T[] = []): T[] => list.filter((one) => one.page === page);

function changePage(doc: Annotations, page: number, change: InkChange): Annotations {
  const { ink, texts } = change({ ink: on(page, doc.ink), texts: on(page, doc.texts) });
  const replaced = <T extends { page?: number }>(all: T[] = [], own: T[]): T[] => [
    ...all.filter((one) => one.page !== page),
    ...own.map((one) => (one.page === page ? one : { ...one, page })),
  ];
  return { ...doc, ...(ink && { ink: replaced(doc.ink, ink) }), ...(texts && { texts: replaced(doc.texts, texts) }) };
}

interface PageInkProps {
  page: number;
  /** Of the whole page, in pixels. */
  width: number;
  height: number;
  /** Names the page in this reader. */
  sheet: string;
  /** The slice, in shares of the page's height. */
  y0: number;
  y1: number;
}

/** What is written over a page. Each slice of the page holds all of it, and shows its own stretch. */
export function PageInk({ page, width, height, sheet, y0, y1 }: PageInkProps) {
  const aspect = height / width;
  const slice = useMemo(
    () => ({ sheet, top: y0 > 0 ? y0 * aspect : -Infinity, bottom: y1 < 1 ? y1 * aspect : Infinity }),
    [sheet, y0, y1, aspect],
  );
  const reader = useReader();
  const ink = useReaderState(useShallow(({ annotations }) => on(page, annotations?.ink)));
  const texts = useReaderState(useShallow(({ annotations }) => on(page, annotations?.texts)));
  const paused = useReaderState((state) => state.areaMode || state.tool !== null || state.annotations === null);
  return (
    <InkLayer
      {...{ ink, texts, width, slice, paused }}
      set={reader.set}
      onEdit={(change, label) => reader.annotate((doc) => changePage(doc, page, change), label)}
    />
  );
}
