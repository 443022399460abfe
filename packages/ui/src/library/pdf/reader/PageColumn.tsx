import {
  type CSSProperties,
  memo,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
} from 'react';
import { painted } from '../../../frame/app/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { pageText } from '../document/page-text.ts';
import { PageInk } from '../ink/PageInk.tsx';
import { Insert } from '../inserts/Insert.tsx';
import { freeCanvas, pictureOf, removeDrawings, showDrawing } from '../pages/draw.ts';
import type { CardHighlight } from '../pages/highlights.ts';
import { type PagePiece, pieceHeight } from '../pages/pieces.ts';
import { followSlices, layText } from '../pages/text-layer.ts';
import { useReader } from '../state/reader.ts';
import { HighlightLayer } from './HighlightLayer.tsx';
import { usePixelRatio, useSettled } from './pixel-ratio.ts';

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
  const { opened, page, top, width, height, scale, pieces, highlights, flashed } = props;
  const column = useRef<HTMLDivElement>(null);
  const sheet = useId();
  const slices = useSlices(pieces);
  usePicture(column, props, slices);
  useText(column, props, slices);
  const shifts: Record<string, string> = {};
  let [offset, count] = [0, 0];
  const shown = pieces.map((piece) => {
    const tall = pieceHeight(piece, height);
    offset += tall;
    if (piece.kind !== 'content') {
      const key = piece.kind === 'fold' ? `${piece.y0} ${piece.y1}` : piece.id;
      return <Insert key={key} opened={opened} page={page} piece={piece} height={tall} pageSize={{ width, height }} />;
    }
    shifts[`--shift-${count}`] = `${offset - piece.y1 * height}px`;
    return (
      <div key={count++} className="pdf-slice" data-page={page} style={{ height: tall }}>
        <div className="pdf-sheet" style={{ height, top: -piece.y0 * height }}>
          <HighlightLayer highlights={highlights} flashed={flashed} />
          <PageInk {...{ page, width, height, sheet }} y0={piece.y0} y1={piece.y1} />
        </div>
      </div>
    );
  });
  const style = { top, width, '--total-scale-factor': scale, ...shifts } as CSSProperties;
  return (
    <div ref={column} className="pdf-page" data-page={page} style={style}>
      {shown}
      <div className="pdf-text-frame">
        <div className="pdf-text" />
      </div>
    </div>
  );
});

/** Milliseconds after which a picture that is still being drawn is shown as it grows. */
const PATIENCE = 250;

type Slices = { y0: number; y1: number }[];

/** The stretches that show. They stay the same list while only a band's height changes, so nothing is drawn again. */
function useSlices(pieces: PagePiece[]): Slices {
  const written = JSON.stringify(pieces.filter((piece) => piece.kind === 'content'));
  return useMemo(() => JSON.parse(written), [written]);
}

const inside = (column: RefObject<HTMLElement | null>, selector: string): HTMLElement[] => [
  ...(column.current?.querySelectorAll<HTMLElement>(selector) ?? []),
];

/** Draws the page, and draws it again in full sharpness once a zoom has come to rest. */
function usePicture(column: RefObject<HTMLElement | null>, props: PageColumnProps, slices: Slices): void {
  const { opened, page, scale, isNear } = props;
  const { drawings } = useReader();
  const pixels = useSettled(scale * usePixelRatio());
  useEffect(() => {
    if (!isNear || slices.length === 0) return;
    return drawings.add(page, async (signal) => {
      const proxy = await opened.getPage(page);
      const sheets = inside(column, '.pdf-sheet');
      const { canvas, drawn } = pictureOf(proxy, pixels, signal);
      // Only a first picture may grow in sight, and stays when the rest can't be drawn; later ones replace it when done.
      const showGrowing = () => {
        if (!signal.aborted && sheets.length === 1 && !sheets[0]?.querySelector('canvas')) sheets[0]?.prepend(canvas);
      };
      const growing = setTimeout(showGrowing, PATIENCE);
      await drawn.finally(() => {
        clearTimeout(growing);
        showGrowing();
      });
      if (!signal.aborted) showDrawing(canvas, sheets, slices);
      else if (!canvas.isConnected) freeCanvas(canvas);
    });
  }, [drawings, opened, page, pixels, slices, isNear, column]);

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

function useText(column: RefObject<HTMLElement | null>, { opened, page }: PageColumnProps, slices: Slices): void {
  const { drawings, store } = useReader();
  const follow = useEffectEvent(() => followSlices(inside(column, '.pdf-text')[0]!, slices));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text follows every new cut
  useLayoutEffect(() => follow(), [slices]);
  useEffect(
    () =>
      drawings.add(page, async (signal) => {
        // The page's picture was just drawn, and shows first.
        await painted();
        const [proxy, text] = await Promise.all([opened.getPage(page), pageText(opened, page)]);
        if (signal.aborted) return;
        await layText(inside(column, '.pdf-text')[0]!, proxy, text);
        if (signal.aborted) return;
        follow();
        store.setState(({ texts }) => ({ texts: texts + 1 }));
      }),
    [drawings, store, opened, page, column],
  );
}
