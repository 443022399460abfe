import {
  type BoardDoc,
  type BoardRect,
  contentBox,
  RESIZE_HANDLES,
  rectBetween,
  rectsOverlap,
} from '@lumivane/core/ink';
import { type RefObject, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { InkLayer } from '../ink/index.ts';
import type { Camera } from '../pan-zoom/index.ts';
import { INK_UNITS } from '../reading/index.ts';
import { colorStyle, ItemView, ShapeView } from './ItemView.tsx';
import { hasHead, inUnits, isLive, placeStyle, stacked, type WidgetComponent } from './items.ts';
import { type Board, withDrag } from './store.ts';
import { refreshThumbnails, thumbnailOf, useThumbnails } from './thumbnails.ts';

const REST = 120;
/** In pixels of the screen; above anything narrower a title would only be clutter. */
const LEGIBLE_WIDTH = 40;
/** Below this zoom, pages are too small to use. */
const LIVE_ZOOM = 0.3;
/** So many run nevertheless, for want of a screenshot. */
const MOST_WAITING = 4;
/** Time for a page to draw itself before its screenshot. */
const SETTLE = 900;

/** What is in view, as of when the board last came to rest: nothing is drawn anew while it moves. */
function useSight(camera: Camera, world: RefObject<HTMLElement | null>) {
  const [sight, setSight] = useState<{ rect: BoardRect; zoom: number }>();
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const look = () => {
      // A hidden board keeps its pages running.
      if (camera.size.w === 0) return;
      world.current?.style.setProperty('--pixel-size', `${1 / camera.view.zoom}px`);
      setSight({ rect: inUnits(camera.sight), zoom: camera.view.zoom });
    };
    const lookLater = (): void => {
      clearTimeout(timer);
      timer = setTimeout(() => (camera.stage.matches('.panning') ? lookLater() : look()), REST);
    };
    const observer = new ResizeObserver(lookLater);
    observer.observe(camera.stage);
    const stop = camera.listen(lookLater);
    return () => {
      stop();
      observer.disconnect();
      clearTimeout(timer);
    };
  }, [camera, world]);
  return sight;
}

interface BoardContentProps {
  board: Board;
  doc: BoardDoc;
  stage: RefObject<HTMLElement | null>;
  world: RefObject<HTMLElement | null>;
  Widget: WidgetComponent;
}

/** All that moves with the board. */
export function BoardContent({ board, doc, stage, world, Widget }: BoardContentProps) {
  const { tool, selection, editing, drag, marquee, sketch, spaceHeld, enlarged, outdated } = useStore(board.view);
  const sight = useSight(board.camera, world);
  const shown = withDrag(doc, drag);
  const { items: placed = [] } = shown;
  const items = editing && !placed.some(({ id }) => id === editing.id) ? [...placed, editing] : placed;
  const ranks = new Map(stacked(items).map(({ id }, rank) => [id, rank]));
  const selected = new Set(selection);
  const box = contentBox({ ink: [], items });
  const ground = box && rectBetween({ x: box[0] - 0.5, y: box[1] - 0.5 }, { x: box[2] + 0.5, y: box[3] + 0.5 });
  const isLegible = ({ w }: BoardRect) => w * INK_UNITS * (sight?.zoom ?? 1) >= LEGIBLE_WIDTH;
  const thumbnails = useThumbnails();
  const inSight = items.filter((item) => isLive(item) && sight && rectsOverlap(sight.rect, item));
  const waiting = inSight.filter((item) => isLegible(item) && !thumbnailOf(item, thumbnails)).slice(0, MOST_WAITING);
  const running = new Set(sight && sight.zoom >= LIVE_ZOOM ? inSight : waiting);
  const only = selection.length === 1 && !editing && !marquee ? items.find(({ id }) => selected.has(id)) : undefined;

  // A page starts again with what was changed in its large view. It would save its own former state over that.
  useEffect(() => {
    if (outdated && !enlarged) board.view.setState({ outdated: null });
  }, [board, enlarged, outdated]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may uncover an item
  useEffect(() => {
    if (drag || marquee) return;
    const timer = setTimeout(
      () => board.camera.moving || refreshThumbnails(doc.items ?? [], board.camera.stage),
      SETTLE,
    );
    return () => clearTimeout(timer);
  }, [board, doc, sight, thumbnails, selection, drag, marquee]);

  return (
    <>
      <div className="board-items">
        {ground && <div className="board-ground" style={placeStyle(ground)} />}
        {/* In the file's order: a frame that is moved among its siblings loads its page again. */}
        {items.map((it) => (
          <ItemView
            key={it.id}
            it={it}
            board={board}
            rank={ranks.get(it.id)!}
            headless={hasHead(it) && !isLegible(it)}
            selected={selected.has(it.id)}
            edited={editing?.id === it.id ? editing : undefined}
            Widget={running.has(it) && it.id !== outdated ? Widget : undefined}
            interactive={it === only && !drag && !spaceHeld}
          />
        ))}
      </div>
      <InkLayer
        set={board.set}
        ink={shown.ink}
        texts={shown.texts}
        stage={stage}
        paused={tool !== 'pen' || spaceHeld}
        onEdit={(change, label) => board.update((now) => ({ ...now, ...change(now) }), label)}
      />
      {only && (
        <div className="board-handles" data-head={hasHead(only) || undefined} style={placeStyle(only)}>
          {RESIZE_HANDLES.map((handle) => (
            <i key={handle} data-handle={handle} className={handle.length === 2 ? 'board-float' : undefined} />
          ))}
        </div>
      )}
      {sketch && (
        <div className="board-item" data-kind="shape" style={{ ...placeStyle(sketch), ...colorStyle(sketch) }}>
          <ShapeView it={sketch} />
        </div>
      )}
      {marquee && <div className="board-marquee" style={placeStyle(marquee)} />}
    </>
  );
}
