/*
 * Mounts the arrangement: its canvases, ruler, track heads and the layers over them. The effect
 * makes one ArrangeController for each project, hands it the mounted elements and ties it to size,
 * wheel, engine events and the saved view; its cleanup undoes all this before the next project.
 * React handlers only pass pointer events on to the controller. The corner, marks, bands and
 * layers wait for isSettled, so the first clips need not wait for them.
 */
import '../arrange.css';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useDeferredValue, useEffect, useRef, useState } from 'react';
import { onPixelRatioChange } from '../../../kit/appearance/index.ts';
import { PaletteProbes, prepareCanvas } from '../../canvas/index.ts';
import { PanelResizer } from '../../panels/index.ts';
import { laneBandOf, lanesLayers, rulerLayers } from '../../places/index.ts';
import { keepTransport, musicClient, musicContextLines } from '../../session/index.ts';
import {
  arrangeViewWasSaved,
  EDITOR_AREAS,
  HEADS,
  lanesOfRow,
  ownerOfRow,
  rowTop,
  saveArrangeView,
  showArrangement,
  useArrangeTools,
  useArrangeView,
  usePanels,
  useRowLayout,
} from '../../state/index.ts';
import { LaneMenu, type LanePlace } from '../clips/LaneMenu.tsx';
import { dropAudioFiles, onFilesOver } from '../drops/files.ts';
import { TrackHeads } from '../heads/TrackHeads.tsx';
import { watchTransients } from '../lanes/transients.ts';
import { RulerCorner } from '../ruler/RulerCorner.tsx';
import { RulerMarks } from '../ruler/RulerMarks.tsx';
import { aiLines } from './ai-lines.ts';
import { ArrangeController } from './controller.ts';
import { setArrangeController } from './current.ts';
import { rehearseOpening } from './rehearsal.ts';

/**
 * Counted from the first change that is not yet saved.
 */
const SAVE_MS = 600;

/** The open automation lanes, each in its band. They move with the rows. */
function Bands({ project }: { project: ProjectClient }) {
  const layout = useRowLayout();
  const width = useArrangeView((view) => view.width);
  return (
    <div className="mu-bands">
      {layout.order.flatMap((id, row) =>
        lanesOfRow(layout, id).map((lane, index) => {
          // Lanes stack below the row's own height: with a row top of 120, rowH 64 and laneH 40,
          // the second lane starts at 120 + 64 + 40 = 224. A lane without a registered band still
          // gets its empty box.
          const Band = laneBandOf(lane)?.band;
          return (
            <div
              key={`${id}/${lane}`}
              className="mu-band"
              style={{ top: rowTop(layout, row) + layout.rowH + index * layout.laneH, height: layout.laneH }}
            >
              {Band && <Band project={project} trackId={ownerOfRow(id)} lane={lane} width={width} />}
            </div>
          );
        }),
      )}
    </div>
  );
}

/** The song's tracks and clips over time. */
export function ArrangeView({ project }: { project: ProjectClient | null }) {
  const root = useRef<HTMLDivElement>(null);
  const lanes = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLCanvasElement>(null);
  const overlay = useRef<HTMLCanvasElement>(null);
  const ruler = useRef<HTMLCanvasElement>(null);
  const marks = useRef<HTMLDivElement>(null);
  const playhead = useRef<HTMLDivElement>(null);
  // Kept as state, not as a ref, because the controls that wait for the controller must render
  // once it exists. Until then it is null, so the handlers below do nothing.
  const [controller, setController] = useState<ArrangeController | null>(null);
  // The clips are painted before the many controls around them are made.
  const isSettled = useDeferredValue(controller) !== null && project !== null;
  const [menu, setMenu] = useState<LanePlace | null>(null);
  const headsW = usePanels((panels) => panels.headersW);
  const tool = useArrangeTools((tools) => tools.tool);

  useEffect(() => {
    // The elements stay mounted when the project changes, so each new controller takes over the
    // same canvases.
    if (!root.current || !lanes.current || !content.current) return;
    if (!overlay.current || !ruler.current || !marks.current || !playhead.current) return;
    const lanesElement = lanes.current;
    const elements = {
      root: root.current,
      lanes: lanesElement,
      content: content.current,
      overlay: overlay.current,
      ruler: ruler.current,
      marks: marks.current,
      playhead: playhead.current,
    };
    // With no project yet there is nothing to control; what prepareCanvas returns serves as this
    // effect's cleanup.
    if (!project) {
      rehearseOpening(elements);
      return prepareCanvas(content.current, lanesElement);
    }
    const made = new ArrangeController(project, elements);
    // The lanes' size has to be in the view before showAll is called; a view that was saved is
    // left as it is.
    made.measure();
    if (!arrangeViewWasSaved()) made.showAll();
    setController(made);
    const listening = new AbortController();
    const { signal } = listening;
    // The wheel listeners are added by hand because React attaches its own as passive, and a
    // passive listener cannot keep the browser from scrolling or zooming the page.
    lanesElement.addEventListener('wheel', made.onWheel, { passive: false, signal });
    marks.current.addEventListener('wheel', made.onWheel, { passive: false, signal });
    const observer = new ResizeObserver(([entry]) => made.measure(entry));
    observer.observe(lanesElement);
    let saving: ReturnType<typeof setTimeout> | undefined;
    // Also called directly, by pagehide and by the cleanup, so it drops a waiting timer first.
    // Setting saving back to undefined lets the next change start a new one.
    const save = () => {
      clearTimeout(saving);
      saving = undefined;
      saveArrangeView();
    };
    // Each entry returns the function that undoes it; the cleanup calls them in this order.
    const ends = [
      onPixelRatioChange(() => made.measure()),
      setArrangeController(made),
      showArrangement(made),
      watchTransients(project),
      keepTransport(project),
      useArrangeView.subscribe(() => {
        // A running timer is not restarted: changes at 0, 200 and 500 ms give one save at 600 ms,
        // and a view that never rests is still saved.
        saving ??= setTimeout(save, SAVE_MS);
      }),
      musicClient().onEvent((event) => made.onEngineEvent(event)),
    ];
    // The bar map is read when the lines are asked for, not when the effect runs.
    const lines = () => aiLines(project.mirror, made.barMap);
    musicContextLines.add(lines);
    window.addEventListener('pagehide', save, { signal });
    return () => {
      // A change still waiting for its timer would otherwise be saved only after the view is gone,
      // or not at all.
      if (saving) save();
      listening.abort();
      observer.disconnect();
      musicContextLines.delete(lines);
      for (const end of ends) end();
      // Comes last, when no listener or subscription made here can call the controller any more.
      made.dispose();
    };
  }, [project]);

  return (
    // biome-ignore lint/a11y: files are also added from the track's menu
    <div
      ref={root}
      className="mu-arr"
      data-keys="tracks"
      style={{ gridTemplateColumns: `${headsW}px 1fr` }}
      onDragOver={onFilesOver}
      onDragLeave={() => controller?.setDropTarget(null)}
      onDrop={(event) => void dropAudioFiles(event)}
    >
      <PaletteProbes />
      {isSettled ? <RulerCorner /> : <div className="mu-corner" />}
      <div
        ref={marks}
        className="mu-ruler"
        data-keeps={EDITOR_AREAS}
        onScroll={({ currentTarget }) => {
          // The browser scrolls a mark into sight that gets the focus; the lanes must come along.
          const { scrollLeft } = currentTarget;
          // Setting scrollLeft back to 0 raises a second scroll event, which ends here.
          if (scrollLeft === 0) return;
          currentTarget.scrollLeft = 0;
          // What the browser scrolled is given to the shared view instead: 80 pixels here become
          // 80 pixels for ruler and lanes alike.
          controller?.scrollBy(scrollLeft, 0);
        }}
      >
        <canvas ref={ruler} aria-hidden />
        {isSettled && <RulerMarks project={project} />}
        {isSettled && rulerLayers.all().map(({ id, component: Layer }) => <Layer key={id} project={project} />)}
      </div>
      {project ? <TrackHeads project={project} filled={isSettled} /> : <div className="mu-heads mu-tracks" />}
      {/* biome-ignore lint/a11y: the track heads are what the keyboard and screen readers use */}
      <div
        ref={lanes}
        className="mu-lanes"
        data-tool={tool}
        onPointerDown={(event) => {
          // Layers over the lanes answer for themselves.
          if (event.target instanceof Element && event.target.closest('.mu-band')) return;
          controller?.onLanesDown(event.nativeEvent);
        }}
        onPointerMove={(event) => {
          // While a button is held the move belongs to a gesture, not to hovering.
          if (!controller || event.buttons !== 0) return;
          const { x, y } = controller.xy(event);
          controller.edit.hover(event.nativeEvent, controller.hit(x, y));
        }}
        onPointerLeave={() => controller?.setCut(null)}
        onDoubleClick={(event) => controller?.onLanesDbl(event.nativeEvent)}
        onContextMenu={(event) => {
          event.preventDefault();
          // A press where placeAt finds nothing gives null, which also closes a menu that is open.
          setMenu(controller?.placeAt(event) ?? null);
        }}
      >
        <canvas ref={content} role="img" aria-label={tx('编排')} />
        {isSettled && <Bands project={project} />}
        <canvas ref={overlay} aria-hidden />
        {isSettled && lanesLayers.all().map(({ id, component: Layer }) => <Layer key={id} project={project} />)}
        <div ref={playhead} className="mu-playhead" />
      </div>
      <PanelResizer
        axis="x"
        direction={1}
        value={headsW}
        min={HEADS.min}
        max={HEADS.max}
        onChange={(headersW) => usePanels.setState({ headersW })}
        className="mu-heads-resizer"
        label={tx('轨道头的宽度')}
      />
      {menu && project && <LaneMenu project={project} place={menu} onClose={() => setMenu(null)} />}
    </div>
  );
}
