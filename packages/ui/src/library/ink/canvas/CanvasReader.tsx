/*
 * Shows an ink canvas as one surface that can be moved and zoomed, written on, given another paper
 * and excerpted. The document comes from `useInkDoc`, and strokes and paper changes go back
 * through its `update`, while a previewed paper lives only in `live`. One `Camera` over the stage
 * and world elements ties the rest together: gestures, keys, the zoom bar, jumps to marks and the
 * ink surface all move it, and the paper pattern follows it. It exists only after the first layout
 * effect, so its users have to cope with null.
 */
import type { PageRect } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type BoardItem, gapFactor, parseInkCanvas } from '@lumivane/core/ink';
import { Palette } from 'lucide-react';
import {
  type ComponentType,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useMayDo } from '../../../frame/app/index.ts';
import { IconButton, MenuLayer } from '../../../kit/controls/index.ts';
import { Camera, FINE_WHEEL, panAndZoom, ZOOM_STEP, ZoomBar } from '../../pan-zoom/index.ts';
import { INK_UNITS, type ReaderProps } from '../../reading/index.ts';
import { useInkDoc } from '../document/use-ink-doc.ts';
import { AreaExcerpt } from '../excerpt/AreaExcerpt.tsx';
import { excerptInkArea } from '../excerpt/capture.ts';
import { InkMarks, useInkHighlights, useMarkJumps } from '../excerpt/marks.tsx';
import { InkFrame } from '../InkFrame.tsx';
import { strokeRect, union } from '../layer/content.ts';
import { InkLayer } from '../layer/InkLayer.tsx';
import { drawsWith } from '../layer/pointer.ts';
import { inkTargets, textRects } from '../layer/targets.ts';
import { useInkSurface } from '../native/use-ink-surface.ts';
import { PaperControls } from '../paper/PaperControls.tsx';
import { type Paper, paperBackground, paperStyle, SQUARE_STEP } from '../paper/paper.ts';
import { useInkStore } from '../tools/store.ts';
import { fitInk, MOST_ZOOM, toInkView, toViewport } from '../view.ts';

/** A pattern that is finer than this, in pixels, would only grey the paper. */
const FINEST = 8;

interface CanvasProps extends ReaderProps {
  /** Draws what a whiteboard holds beside its handwriting. */
  Items: ComponentType<{ set: string; items: BoardItem[] }>;
}

export default function CanvasReader(props: CanvasProps) {
  // The key remounts the canvas for another file, so the camera, the first fit, the open menu and
  // a previewed paper never carry over from the last one.
  return <Canvas key={`${props.set}/${props.source.path}`} {...props} />;
}

function Canvas({ set, source, pane, Items }: CanvasProps) {
  const { path } = source;
  const [canvas, update, problem] = useInkDoc(set, path, parseInkCanvas);
  const stage = useRef<HTMLDivElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const [areaMode, setAreaMode] = useState(false);
  const [live, setLive] = useState<Paper | null>(null);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const mayWrite = useMayDo('operate');
  const tool = useInkStore((ink) => (ink.active ? ink.tool : undefined));
  const camera = useCanvasGestures(stage, world);
  // `live` is spread last, so a paper tried out in the menu wins over the stored one. Spreading
  // null adds nothing.
  const paper = { bg: canvas?.bg, paper: canvas?.paper, gap: canvas?.gap, ...live };
  usePattern(camera, paper);
  useInkSurface(stage, 'canvas', {
    view: camera ? () => toInkView(camera.view) : undefined,
    onView: (view) => camera?.set(toViewport(view)),
  });

  // The bounds of strokes, items and text boxes together. `inkTargets` is shared by the whole
  // module, so the target of this canvas is found by its element lying inside this stage.
  const written = () => {
    const target = [...inkTargets.values()].find(({ element }) => stage.current?.contains(element));
    return union([
      ...(canvas?.ink ?? []).map((stroke) => strokeRect(stroke)),
      ...(canvas?.items ?? []).map(({ x, y, w, h }): PageRect => [x, y, w, h]),
      ...(target ? textRects(target).values() : []),
    ]);
  };
  // Fitting needs the document for its bounds and the camera for its size, whichever comes last.
  // As the effect depends on this flag alone, later edits don't move the view under the writer's
  // hand.
  const isReady = canvas !== null && camera !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the first sight is fitted
  useEffect(() => camera?.set(toViewport(fitInk(written(), camera.size, 1))), [isReady]);
  const marks = useInkHighlights(set, path);
  const flashed = useMarkJumps(marks, isReady, ({ rect }) => camera?.glideTo(toViewport(fitInk(rect, camera.size, 1))));

  const showAll = () => camera?.glideTo(toViewport(fitInk(written(), camera.size)));
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, target, currentTarget, ctrlKey, metaKey, altKey } = event;
    // Keys that bubble up from something inside the stage are left alone, or typing a 0 or a minus
    // there would zoom. Names such as "Enter" are no part of the string, so they fall through too.
    if (!camera || target !== currentTarget || ctrlKey || metaKey || altKey || !'0+=-'.includes(key)) return;
    event.preventDefault();
    if (key === '0') showAll();
    else camera.glideZoom(camera.view.zoom * ZOOM_STEP ** (key === '-' ? -1 : 1));
  };

  const heading = (
    <>
      {mayWrite && (
        <IconButton
          label={tx('换纸')}
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            // The menu opens 4 pixels below the button, at its left edge.
            setMenu({ x: left, y: bottom + 4 });
          }}
        >
          <Palette size={17} aria-hidden />
        </IconButton>
      )}
      {camera && <ZoomBar camera={camera} onShowAll={showAll} />}
    </>
  );
  return (
    <InkFrame {...{ source, pane, heading, areaMode, problem }} view={stage} tools={[]} onAreaMode={setAreaMode}>
      <div
        ref={stage}
        className="ink-stage"
        role="application"
        aria-label={source.name}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the surface takes keys
        tabIndex={0}
        onKeyDown={onKeyDown}
        data-tool={tool}
        style={{ colorScheme: paperStyle(paper, 0).colorScheme }}
      >
        <div ref={world} className="ink-world">
          {canvas?.items && <Items set={set} items={canvas.items} />}
          <InkMarks marks={marks} unit={INK_UNITS} flashed={flashed} />
          {canvas && (
            <InkLayer
              set={set}
              ink={canvas.ink}
              texts={canvas.texts}
              stage={stage}
              paused={areaMode}
              onEdit={(change, label) => update((now) => ({ ...now, ...change(now) }), label)}
            />
          )}
        </div>
        {areaMode && (
          <AreaExcerpt
            set={set}
            path={path}
            capture={(box) => excerptInkArea(stage.current!, paper.paper, box)}
            onEnd={() => setAreaMode(false)}
          />
        )}
      </div>
      {canvas && menu && (
        <MenuLayer
          {...menu}
          role="dialog"
          label={tx('换纸')}
          onClose={() => {
            setMenu(null);
            // Without this a paper that was only previewed would go on covering the stored one
            // after the menu has closed.
            setLive(null);
          }}
        >
          <PaperControls
            value={canvas}
            onLive={setLive}
            onChange={(change, label) => update((now) => ({ ...now, ...change }), label)}
          />
        </MenuLayer>
      )}
    </InkFrame>
  );
}

/** The wheel and two fingers move the canvas at all times; a drag does when it neither writes nor holds something. */
function useCanvasGestures(stage: RefObject<HTMLElement | null>, world: RefObject<HTMLElement | null>): Camera | null {
  // Kept as state and not in a ref, so that the views that need the camera are rendered again once
  // it is there.
  const [camera, setCamera] = useState<Camera | null>(null);
  // The elements exist only after the commit. A layout effect sets the camera before the browser
  // paints, so no frame is shown without it.
  useLayoutEffect(() => {
    const made = new Camera(stage.current!, world.current!, MOST_ZOOM);
    const mayPan = (event: PointerEvent) => {
      // A finger may start a pan on a text box, where a mouse or pen may not. Own ink controls and
      // the excerpt area hold every pointer.
      const held = event.pointerType === 'touch' ? '.ink-own, .ink-area' : '.ink-own, .ink-text, .ink-area';
      return event.button <= 1 && !drawsWith(event) && !(event.target as Element).closest(held);
    };
    const end = panAndZoom(stage.current!, made, { mayPan, wheel: FINE_WHEEL });
    setCamera(made);
    return () => {
      end();
      made.stop();
    };
  }, [stage, world]);
  return camera;
}

/** Paints the stage with the paper, whose pattern moves with the canvas. */
function usePattern(camera: Camera | null, { bg, paper, gap }: Paper): void {
  // Runs again when a member of the paper changes; camera moves in between reach `paint` through
  // the listener, without a React render.
  useLayoutEffect(() => {
    if (!camera) return;
    const paint = () => {
      const { x, y, zoom } = camera.view;
      // The step grows with the zoom. If it is 10 pixels at zoom 1, it is 5 at zoom 0.5, which is
      // below `FINEST`, so the pattern is dropped and plain paper remains.
      const step = SQUARE_STEP * INK_UNITS * zoom * gapFactor(gap);
      const background = paperBackground(step < FINEST ? undefined : bg, paper, step, step);
      // The offset of the view keeps the pattern fixed to the canvas origin; otherwise the ink
      // would slide over it while panning.
      Object.assign(camera.stage.style, background, { backgroundPosition: `${x}px ${y}px` });
    };
    paint();
    // What `listen` returns serves as the effect's cleanup, so an old `paint` doesn't go on with a
    // former paper.
    return camera.listen(paint);
  }, [camera, bg, paper, gap]);
}
