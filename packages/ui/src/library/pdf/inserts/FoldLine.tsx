/*
 * Draws the thin button that stands in for a folded stretch and, once the pointer or focus has
 * rested on it, a tip with a picture of that stretch. The first rest sets `seen`, which stays set,
 * so rendering starts then and later rests reuse the picture. The tip's place is separate state:
 * it can open with a waiting text, which gives way to the image or an error.
 */
import { tx } from '@lumivane/core/i18n';
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cleanErrorText } from '../../../frame/app/index.ts';
import type { PdfDocument } from '../document/open.ts';
import { renderPageRegion } from '../document/pictures.ts';

/**
 * Milliseconds of rest before the tip opens. A pointer that only crosses the line leaves sooner,
 * and `close` cancels the timer before anything is rendered.
 */
const DWELL = 250;
const WIDEST = 560;
/** Pixels between the tip and the window's edges, and between the tip and its line. */
const EDGE = 12;
const GAP = 8;
/**
 * Least height of the rendered region, as a share of the page, so that a fold with equal ends
 * still gives a region with some height.
 */
const THINNEST = 0.005;
const SCALE = 1.6;

interface FoldLineProps {
  opened: PdfDocument;
  page: number;
  y0: number;
  y1: number;
  height: number;
  pageWidth: number;
  onClick: () => void;
}

function tipPlace(line: DOMRect, pageWidth: number): CSSProperties {
  const width = Math.min(WIDEST, pageWidth, innerWidth - 2 * EDGE);
  // Centres the tip on the line, then keeps it inside the window: at 1000 pixels wide, a line from
  // 700 to 900 and a 560 wide tip give 520, which is cut to 428.
  const left = Math.max(EDGE, Math.min(innerWidth - EDGE - width, line.left + (line.width - width) / 2));
  return line.top < innerHeight / 2
    ? { width, left, top: line.bottom + GAP, maxHeight: innerHeight - line.bottom - GAP - EDGE }
    : { width, left, bottom: innerHeight - line.top + GAP, maxHeight: line.top - GAP - EDGE };
}

/** The picture of the folded stretch, made when it is first wanted. */
function usePicture({ opened, page, y0, y1 }: FoldLineProps, wanted: boolean): { url?: string; error?: string } {
  const [picture, setPicture] = useState({});
  useEffect(() => {
    if (!wanted) return;
    const made = renderPageRegion(opened, page, [0, y0, 1, Math.max(THINNEST, y1 - y0)], SCALE).then((png) =>
      URL.createObjectURL(new Blob([png as BlobPart], { type: 'image/png' })),
    );
    made.then(
      (url) => setPicture({ url }),
      (error) => setPicture({ error: cleanErrorText(error) }),
    );
    // Revoking through the promise also frees a URL that is made only after the cleanup ran.
    return () => void made.then(URL.revokeObjectURL, () => {});
  }, [opened, page, y0, y1, wanted]);
  return picture;
}

/** The line that stands for a folded stretch. Resting on it shows what is folded; a click opens it. */
export function FoldLine(props: FoldLineProps) {
  const { page, y0, y1, height, pageWidth, onClick } = props;
  const [place, setPlace] = useState<CSSProperties | null>(null);
  const [seen, setSeen] = useState(false);
  const { url, error } = usePicture(props, seen);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const close = () => {
    clearTimeout(timer.current);
    setPlace(null);
  };
  // The element is taken from the event now, because React clears `currentTarget` before the timer
  // fires.
  const open = ({ currentTarget: line }: { currentTarget: Element }) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      setSeen(true);
      setPlace(tipPlace(line.getBoundingClientRect(), pageWidth));
    }, DWELL);
  };
  const head = tx('折起来的内容 · 第 {page} 页 {v1}%–{v2}%', {
    page,
    v1: Math.round(y0 * 100),
    v2: Math.round(y1 * 100),
  });
  return (
    <>
      <button
        type="button"
        className="pdf-fold"
        style={{ height }}
        aria-label={tx('展开折页')}
        aria-description={head}
        onPointerEnter={open}
        onFocus={open}
        onPointerLeave={close}
        onBlur={close}
        onClick={onClick}
      />
      {place &&
        createPortal(
          <div className="pdf-fold-tip" role="tooltip" style={place}>
            <header>
              <span>{head}</span>
              <span>{tx('点击细线展开')}</span>
            </header>
            {url ? <img src={url} alt="" /> : <p>{error ?? tx('正在渲染…')}</p>}
          </div>,
          document.body,
        )}
    </>
  );
}
