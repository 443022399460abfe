/*
 * Shows a notebook as a scrolling column of equally tall sheets, mounting only those near the
 * view. The room and the zoom give the page width, and from it comes the step from one sheet's top
 * to the next, on which placing, jumping and the remembered reading place all rest. Paper settings
 * under trial in the menu are laid over the stored book for display, while edits go through
 * update.
 */
import { tx } from '@lumivane/core/i18n';
import { parseInkbook } from '@lumivane/core/ink';
import { FilePlus2, Minus, MoveHorizontal, Palette, Plus } from 'lucide-react';
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useMayDo } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { FINE_WHEEL } from '../../pan-zoom/index.ts';
import { documentPlaces, type ReaderProps } from '../../reading/index.ts';
import { useInkDoc } from '../document/use-ink-doc.ts';
import { AreaExcerpt } from '../excerpt/AreaExcerpt.tsx';
import { excerptInkbookArea } from '../excerpt/capture.ts';
import { useInkHighlights, useMarkJumps } from '../excerpt/marks.tsx';
import { InkFrame } from '../InkFrame.tsx';
import { useInkSurface } from '../native/use-ink-surface.ts';
import type { Paper } from '../paper/paper.ts';
import { InkPaperPage } from './InkPaperPage.tsx';
import { addPage, PageMenu } from './PageMenu.tsx';

/**
 * In pixels, at zoom 1.
 */
const WIDEST = 880;
const MARGIN = 16;
/** Below each page, for its number. */
const FOOTER = 40;
const [LEAST_ZOOM, MOST_ZOOM, ZOOM_STEP] = [0.4, 4, 1.25];
/** Where a card's place comes to lie below the view's top, in pixels. */
const PLACE = 140;

/**
 * The key mounts the reader anew for another document, so zoom, menu and reading place do not
 * carry over.
 */
export default function NotebookReader(props: ReaderProps) {
  return <Notebook key={`${props.set}/${props.source.path}`} {...props} />;
}

function Notebook({ set, source, pane }: ReaderProps) {
  const { path } = source;
  const [stored, update, problem] = useInkDoc(set, path, parseInkbook);
  const mayWrite = useMayDo('operate');
  const view = useRef<HTMLDivElement>(null);
  const [zoom, setZoom] = useState(1);
  const [areaMode, setAreaMode] = useState(false);
  const [live, setLive] = useState<Paper | null>(null);
  const [menu, setMenu] = useState<{ x: number; y: number; page: string } | null>(null);
  // The menu further down gets the stored book instead, without the settings under trial.
  const book = stored && { ...stored, ...live };
  const pages = book?.pages ?? [];
  const room = useRoom(view);
  // A room of 1000 leaves 968, capped to 880, and zoom 1.25 makes that 1100. A room of 400 gives
  // 368 at zoom 1.
  const width = Math.round(Math.min(WIDEST, Math.max(0, room.width - 2 * MARGIN)) * zoom);
  // Zero means that the book or the width is not there yet, and the code that depends on the step
  // waits for it. With width 880 and aspect 1.414 it is 1244 + 40 = 1284.
  const step = book && width > 0 ? Math.round(width * book.aspect) + FOOTER : 0;
  const [first, onScroll] = usePlace(view, set, path, step);
  const marks = useInkHighlights(set, path);
  const flashed = useMarkJumps(marks, step > 0, ({ page, rect }) => {
    const at = pages.findIndex(({ id }) => id === page);
    // The mark's height is in units of the page width. On the third page, at 0.5 with width 880
    // and step 1284, this scrolls to 16 + 2568 + 440 - 140 = 2884. A page that is gone gives -1
    // and no jump.
    if (at >= 0) view.current?.scrollTo({ top: MARGIN + at * step + rect[1] * width - PLACE });
  });
  useInkSurface(view, 'notebook');

  // Works from the latest zoom, so several wheel events before a render multiply instead of
  // replacing each other.
  const zoomBy = (factor: number) => setZoom((now) => Math.min(MOST_ZOOM, Math.max(LEAST_ZOOM, now * factor)));
  useWheelZoom(view, zoomBy);
  const append = () => {
    addPage(update, pages.length);
    // Waits a frame for the column to grow, since scrolling stops at the present end. The old page
    // count is the index of the new page.
    requestAnimationFrame(() => view.current?.scrollTo({ top: pages.length * step }));
  };
  const tools = [
    {
      id: 'fit',
      icon: <MoveHorizontal size={17} aria-hidden />,
      label: tx('适合宽度'),
      disabled: zoom === 1,
      onClick: () => setZoom(1),
    },
    { id: 'smaller', icon: <Minus size={17} aria-hidden />, label: tx('缩小'), onClick: () => zoomBy(1 / ZOOM_STEP) },
    { id: 'larger', icon: <Plus size={17} aria-hidden />, label: tx('放大'), onClick: () => zoomBy(ZOOM_STEP) },
    ...(mayWrite
      ? [{ id: 'page', icon: <FilePlus2 size={17} aria-hidden />, label: tx('加一页'), onClick: append }]
      : []),
  ];
  // Capped because pages can vanish while one reads, and the room below the last sheet counts as a
  // further page. An empty book gives -1 and thus no heading.
  const current = Math.min(first, pages.length - 1);
  const heading = pages[current] && (
    <>
      {mayWrite && (
        <IconButton
          label={tx('换纸')}
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            setMenu({ x: left, y: bottom + 4, page: pages[current]!.id });
          }}
        >
          <Palette size={17} aria-hidden />
        </IconButton>
      )}
      <span className="ink-page-number">{`${current + 1} / ${pages.length}`}</span>
    </>
  );
  // Looked up by id at each render, so the menu disappears along with its page.
  const menuPage = pages.find(({ id }) => id === menu?.page);
  // With step 1284 and a room 900 high, the page in view and one on either side are mounted. The
  // column's padding covers the height of all pages, so the scroll length does not depend on which
  // are there.
  const isNear = (index: number) => step > 0 && index >= first - 1 && index <= first + Math.ceil(room.height / step);
  return (
    <InkFrame {...{ source, view, pane, heading, tools, areaMode, problem }} onAreaMode={setAreaMode}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
      <div ref={view} className="read-view ink-pages" tabIndex={0} onScroll={onScroll}>
        <div className="ink-column" style={{ width, paddingTop: MARGIN + pages.length * step }}>
          {pages.map(
            (page, index) =>
              book &&
              isNear(index) && (
                <InkPaperPage
                  key={page.id}
                  {...{ set, book, page, width, marks, flashed, update }}
                  number={index + 1}
                  top={MARGIN + index * step}
                  onMenu={mayWrite ? (x, y) => setMenu({ x, y, page: page.id }) : undefined}
                />
              ),
          )}
          {book && mayWrite && (
            <button type="button" className="btn s" onClick={append}>
              <Plus size={15} aria-hidden />
              {tx('加一页')}
            </button>
          )}
          {book && areaMode && (
            <AreaExcerpt
              set={set}
              path={path}
              capture={(box) => excerptInkbookArea(view.current!, book, box)}
              onEnd={() => setAreaMode(false)}
            />
          )}
        </div>
      </div>
      {stored && menu && menuPage && (
        <PageMenu
          x={menu.x}
          y={menu.y}
          book={stored}
          page={menuPage}
          update={update}
          onLive={setLive}
          onClose={() => {
            setMenu(null);
            // Drops the settings under trial, so the stored paper shows again.
            setLive(null);
          }}
        />
      )}
    </InkFrame>
  );
}

function useRoom(view: RefObject<HTMLElement | null>) {
  const [room, setRoom] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const element = view.current!;
    // The observer reports once as soon as it starts, which supplies the first size. The client
    // sizes leave out scroll bars.
    const watching = new ResizeObserver(() => setRoom({ width: element.clientWidth, height: element.clientHeight }));
    watching.observe(element);
    return () => watching.disconnect();
  }, [view]);
  return room;
}

/** Keeps the reading place while pages change their size, and until the next visit. Gives the page in view, from 0. */
function usePlace(view: RefObject<HTMLElement | null>, set: string, path: string, step: number) {
  const [start] = useState(() => documentPlaces.find(set, path) ?? [0, 0]);
  // Page and fraction in one number: 3.25 is a quarter of a step into the fourth page. As a ref it
  // can follow each scroll event without a render.
  const place = useRef(start[0] + start[1]);
  const [page, setPage] = useState(start[0]);
  useLayoutEffect(() => {
    const element = view.current!;
    if (step === 0) return;
    // The place is counted in steps, so it outlasts zooming: 3.25 is at 4173 pixels with step 1284
    // and at 5183.75 with step 1595. A layout effect sets it before the browser paints.
    element.scrollTop = place.current * step;
    // Centers a page that is wider than the view.
    element.scrollLeft = (element.scrollWidth - element.clientWidth) / 2;
    // A page counts as in view once its top is about PLACE pixels below the view's top.
    setPage(Math.floor((element.scrollTop + PLACE) / step));
  }, [view, step]);
  useEffect(() => {
    const remember = () => documentPlaces.remember(set, path, Math.floor(place.current), place.current % 1);
    // Leaving the site does not unmount the component, so the cleanup alone would miss that case.
    window.addEventListener('pagehide', remember);
    return () => {
      window.removeEventListener('pagehide', remember);
      remember();
    };
  }, [set, path]);
  const onScroll = () => {
    // Without a step the division would spoil the place that is yet to be restored.
    if (step === 0) return;
    place.current = view.current!.scrollTop / step;
    setPage(Math.floor(place.current + PLACE / step));
  };
  return [page, onScroll] as const;
}

function useWheelZoom(view: RefObject<HTMLElement | null>, zoomBy: (factor: number) => void): void {
  useEffect(() => {
    const element = view.current!;
    const onWheel = (event: WheelEvent) => {
      // A plain wheel goes on scrolling. Browsers also report a trackpad pinch as a wheel event
      // with ctrlKey set.
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      // The exponential makes equal turns back and forth cancel out, and the limit keeps one
      // coarse wheel notch from jumping far.
      zoomBy(Math.exp(-FINE_WHEEL.rate * Math.max(-FINE_WHEEL.limit, Math.min(FINE_WHEEL.limit, event.deltaY))));
    };
    // Not passive, since preventDefault would otherwise have no effect and the browser would zoom
    // the whole page.
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => element.removeEventListener('wheel', onWheel);
  }, [view, zoomBy]);
}
