import { type CSSProperties, memo, type RefObject, useEffect, useRef } from 'react';
import type { PdfDocument } from '../document/open.ts';
import { pageText } from '../document/page-text.ts';
import { drawPage, freeCanvas, removeDrawings, showDrawing } from '../pages/draw.ts';
import type { CardHighlight } from '../pages/highlights.ts';
import { type PagePiece, pieceHeight } from '../pages/pieces.ts';
import { layText, shareRuns } from '../pages/text-layer.ts';
import { HighlightLayer } from './HighlightLayer.tsx';
import { usePixelRatio, useSettled } from './pixel-ratio.ts';
import { useReader } from './reader.ts';

interface PageColumnProps {
  opened: PdfDocument;
  /** Counted from 1. */
  page: number;
  top: number;
  width: number;
  /** Of the whole page, as it is shown. */
  height: number;
  /** Pixels for one document unit. */
  scale: number;
  pieces: PagePiece[];
  /** Only pages near the view have a picture. */
  isNear: boolean;
  highlights: readonly CardHighlight[];
  flashed: string | null;
}

/** One page: its slices and what was inserted between them, below one another. */
export const PageColumn = memo(function PageColumn(props: PageColumnProps) {
  const { page, top, width, height, scale, pieces, highlights, flashed } = props;
  const column = useRef<HTMLDivElement>(null);
  usePicture(column, props);
  useText(column, props);
  const style = { top, width, '--total-scale-factor': scale } as CSSProperties;
  return (
    <div ref={column} className="pdf-page" data-page={page} style={style}>
      {pieces.map((piece, index) => {
        const tall = pieceHeight(piece, height);
        if (piece.kind !== 'content') return <div key={index} className="pdf-insert" style={{ height: tall }} />;
        return (
          <div key={index} className="pdf-slice" data-page={page} style={{ height: tall }}>
            <div className="pdf-sheet" style={{ height, top: -piece.y0 * height }}>
              <HighlightLayer highlights={highlights} flashed={flashed} />
              <div className="pdf-text" />
            </div>
          </div>
        );
      })}
    </div>
  );
});

const slicesOf = (pieces: PagePiece[]) => pieces.filter((piece) => piece.kind === 'content');
const inside = (column: RefObject<HTMLElement | null>, selector: string): HTMLElement[] => [
  ...(column.current?.querySelectorAll<HTMLElement>(selector) ?? []),
];

/** Draws the page, and draws it again in full sharpness once a zoom has come to rest. */
function usePicture(column: RefObject<HTMLElement | null>, props: PageColumnProps): void {
  const { opened, page, scale, pieces, isNear } = props;
  const { drawings } = useReader();
  const pixels = useSettled(scale * usePixelRatio());
  useEffect(() => {
    if (!isNear) return;
    return drawings.add(page, async (signal) => {
      const proxy = await opened.getPage(page);
      const sheets = inside(column, '.pdf-sheet');
      const canvas = document.createElement('canvas');
      // The first picture may grow in sight; later ones replace it when they are done.
      if (sheets.length === 1 && !sheets[0]?.querySelector('canvas')) sheets[0]?.prepend(canvas);
      await drawPage(proxy, pixels, canvas, signal);
      if (!signal.aborted) showDrawing(canvas, sheets, slicesOf(pieces));
      else if (!canvas.isConnected) freeCanvas(canvas);
    });
  }, [drawings, opened, page, pixels, pieces, isNear, column]);

  useEffect(() => {
    const element = column.current;
    if (!isNear || !element) return;
    return () => {
      removeDrawings(element);
      void opened.getPage(page).then(
        (proxy) => proxy.cleanup(),
        () => {},
      );
    };
  }, [opened, page, isNear, column]);
}

function useText(column: RefObject<HTMLElement | null>, { opened, page, pieces }: PageColumnProps): void {
  const { drawings, store } = useReader();
  useEffect(
    () =>
      drawings.add(page, async (signal) => {
        const [proxy, text] = await Promise.all([opened.getPage(page), pageText(opened, page)]);
        if (signal.aborted) return;
        const ends = slicesOf(pieces).map(({ y1 }) => y1);
        const shares = shareRuns(text, ends);
        const layers = inside(column, '.pdf-text');
        await Promise.all(layers.map((layer, index) => layText(layer, proxy, text, shares[index] ?? [])));
        store.setState(({ texts }) => ({ texts: texts + 1 }));
      }),
    [drawings, store, opened, page, pieces, column],
  );
}
