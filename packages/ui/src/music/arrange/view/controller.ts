/*
 * Paints the lanes and ruler of one arrangement and turns presses, double clicks and drops into
 * selections, seeks and new clips. The subscriptions set up in #follow bring the scene up to date,
 * then invalidate either the whole group, one painter or a few tracks; musicFrames does the
 * painting later. Sets of track ids carry work from one frame to the next, and the fade timer
 * doubles as the pace for an agent's edits. The scene is the shared state: painters read it, so it
 * has to be current before anything is invalidated.
 */
import { barStartTick, type EngineEvent } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { followDrag, isDraggedOver } from '../../../kit/drag/index.ts';
import {
  type CanvasPainter,
  canvasDensity,
  createPainter,
  createPaletteSource,
  type Layer,
  musicFrames,
  type PaletteSource,
} from '../../canvas/index.ts';
import { clickedTick } from '../../ruler/index.ts';
import { currentProject, seekToTick } from '../../session/index.ts';
import {
  type Arrangement,
  clamp,
  DRAG_START,
  type DropTarget,
  isTrackRow,
  rowAndLaneAt,
  rowIndexAt,
  setRowOrder,
  showEditor,
  useArrangeTools,
  useArrangeView,
  usePianoRoll,
  useRowLayout,
} from '../../state/index.ts';
import { newClip } from '../clips/edits.ts';
import type { LanePlace } from '../clips/LaneMenu.tsx';
import { freeRange } from '../clips/ranges.ts';
import { ClipToolHandler, type Hit, type ToolHost } from '../clips/tools.ts';
import { ClipPictures } from '../lanes/clip-pictures.ts';
import { paintClipRows } from '../lanes/clip-rows.ts';
import { touchedBars } from '../lanes/flashes.ts';
import { barOf } from '../lanes/model.ts';
import { isOverlayBlank, paintOverlay } from '../lanes/overlay.ts';
import { type Ghost, type Scene, tickAtX } from '../lanes/scene.ts';
import { TileCache } from '../lanes/tile-cache.ts';
import { drawRuler, RULER_LAYOUT } from '../ruler/draw.ts';
import { sectionLabel } from '../ruler/labels.ts';
import { type ArrangeElements, Viewport } from './viewport.ts';

/** The tiles of a few screens; less than this is never worth the saving. */
const SCREENS = 6;
const LEAST_BYTES = 24 * 2 ** 20;
/**
 * Counted from the last step of a zoom, since each step starts the wait again.
 */
const ZOOM_SETTLE_MS = 140;
const NEW_CLIP_BARS = 4;
/** So much later than in the roll, written notes show in the lanes. */
const WRITING_MS = 100;
/** Each step of a flash that fades paints the whole overlay, and what an agent has changed since the last one. */
const FADE_STEP_MS = 150;

/**
 * Asked at each event, so a change of the system setting counts at once.
 */
const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** The lanes and the ruler of one mounted arrangement: their canvases, playhead, pointer and wheel. */
export class ArrangeController extends Viewport implements ToolHost, Arrangement {
  readonly palette: PaletteSource;
  readonly cache = new TileCache();
  readonly painters: Record<'content' | 'overlay' | 'ruler', CanvasPainter>;
  readonly edit: ClipToolHandler;
  readonly #pictures: ClipPictures;
  readonly #ends: (() => void)[] = [];
  /** The tracks whose clips are to be painted again, and no others: after an edit, or because they lack pictures. */
  readonly #edited = new Set<string>();
  /**
   * Holds what a paint has handed back to #goOn, and tracks whose audio peaks have arrived; it is
   * emptied and tried again in a following frame.
   */
  readonly #unfinished = new Set<string>();
  /** An agent has changed what all lanes show, such as the song's length, and may do so again at once. */
  #isGrowing = false;
  /**
   * A layer without a canvas of its own: it paints single rows into the content canvas, so an edit
   * to one track does not repaint them all.
   */
  readonly #editedRows: Layer;
  /** The tracks of which only notes have changed. */
  readonly #written = new Set<string>();
  #writing: ReturnType<typeof setTimeout> | undefined;
  #hasRuler: boolean;
  #zoomEnd: ReturnType<typeof setTimeout> | undefined;
  /**
   * While this is set, an overlay paint is already on its way, and changes by an agent wait for
   * it.
   */
  #fading: ReturnType<typeof setTimeout> | undefined;

  constructor(project: ProjectClient, els: ArrangeElements) {
    const palette = createPaletteSource(els.root);
    // The base class takes the first palette, and this cannot be used before super returns, hence
    // the local variable.
    super(project, els, palette.get());
    this.palette = palette;
    // The mark stays on the element when another project is opened in it; then the ruler is
    // painted from the start instead of waiting for the first clips.
    this.#hasRuler = els.lanes.dataset.painted !== undefined;
    this.#pictures = new ClipPictures(project, this.model);
    const painting = { cache: this.cache, pictures: this.#pictures };
    this.painters = {
      content: createPainter(els.content, 'arrange', (painter) => {
        // A full paint covers every row, so what was due for single rows is dropped first; what
        // this paint leaves open is then collected anew.
        this.#edited.clear();
        this.#unfinished.clear();
        this.#goOn(paintClipRows(painter, this.scene, painting, undefined, this.#isGrowing));
        this.#isGrowing = false;
        // Only the first paint on this element gets here. It ends the zoom state, so that pictures
        // are not held back, and lets the ruler follow in the next frame.
        if (els.lanes.dataset.painted === undefined) {
          els.lanes.dataset.painted = '';
          this.#endZoom();
          requestAnimationFrame(this.#showRuler);
        }
        this.#showPictures();
      }),
      overlay: createPainter(
        els.overlay,
        'arrange',
        (painter) => {
          // This keeps a flash going: as long as paintOverlay reports something fading, a timer is
          // set, and #fade invalidates the overlay again. The ??= keeps extra paints from starting
          // a second chain.
          if (paintOverlay(painter, this.scene, performance.now()))
            this.#fading ??= setTimeout(this.#fade, FADE_STEP_MS);
        },
        () => isOverlayBlank(this.scene),
      ),
      ruler: createPainter(
        els.ruler,
        'arrange',
        (painter) => this.#paintRuler(painter),
        () => !this.#hasRuler,
      ),
    };
    this.#editedRows = {
      group: 'arrange-rows',
      paint: () => {
        // Unfinished tracks come before edited ones. A track that is left over from either round
        // goes back into #unfinished.
        for (const tracks of [this.#unfinished, this.#edited]) {
          // Copied and cleared before painting, because #goOn may add to the very set being worked
          // on; those tracks then wait for the next frame.
          const due = new Set(tracks);
          tracks.clear();
          if (due.size === 0) continue;
          this.painters.content.wake();
          this.#goOn(paintClipRows(this.painters.content, this.scene, painting, due, tracks === this.#edited));
        }
      },
    };
    this.#ends.push(musicFrames.add(this.#editedRows));
    this.edit = new ClipToolHandler(this);
    // Comes last, as the callbacks it registers use the painters and the row layer made above.
    this.#follow();
  }

  get lanes(): HTMLElement {
    return this.els.lanes;
  }

  get dragging(): boolean {
    return isDraggedOver(this);
  }

  dispose(): void {
    // A running gesture is stopped while the painters it may invalidate still exist.
    this.cancelGesture();
    clearTimeout(this.#zoomEnd);
    clearTimeout(this.#fading);
    clearTimeout(this.#writing);
    // splice empties the list, so a second dispose does not call the same functions again.
    for (const end of this.#ends.splice(0)) end();
    for (const painter of Object.values(this.painters)) painter.dispose();
    this.line.dispose();
    this.palette.dispose();
    this.cache.clear();
  }

  /** Fits the canvases to the lanes. */
  measure(entry?: ResizeObserverEntry): void {
    const { clientWidth: width, clientHeight: height } = this.els.lanes;
    const device = window.devicePixelRatio || 1;
    const formerDensity = this.dpr;
    this.dpr = canvasDensity();
    // The observer's box counts real device pixels, so it is of use only when the canvas density
    // equals the device's own ratio.
    const [box] = (device === this.dpr && entry?.devicePixelContentBoxSize) || [];
    // One pixel of difference is allowed for rounding: 801 CSS pixels at 1.25 make 1001.25, so a
    // box of 1002 is taken. A box further off belongs to another size, and the rounded product is
    // used.
    const near = (size: number, css: number) => Math.abs(size - css * this.dpr) <= 1;
    const exact = box && near(box.inlineSize, width) && near(box.blockSize, height);
    const size = exact
      ? { width: box.inlineSize, height: box.blockSize }
      : { width: Math.round(width * this.dpr), height: Math.round(height * this.dpr) };
    const { content, overlay, ruler } = this.painters;
    const { canvas } = content;
    // An observer begins by telling what is known.
    const isDrawn = canvas.width === size.width && canvas.height === size.height && this.dpr === formerDensity;
    // Resizing a canvas clears it, so nothing is touched when bitmap size, density and CSS size
    // are all unchanged.
    if (isDrawn && content.width === width && content.height === height) return;
    for (const painter of [content, overlay]) painter.resize(width, height, size);
    ruler.resize(width, RULER_LAYOUT.h, { width: size.width, height: Math.round(RULER_LAYOUT.h * this.dpr) });
    // Four bytes a pixel: a bitmap of 2560 × 1440 allows 88,473,600 bytes, while 1000 × 800 would
    // give 19,200,000 and is raised to the least of 25,165,824.
    this.cache.maxBytes = Math.max(LEAST_BYTES, size.width * size.height * 4 * SCREENS);
    this.lastX = null;
    this.move({ width, height });
    // The scene is read again explicitly, since a new density alone changes nothing in the view
    // state that would trigger it.
    this.#readView();
    musicFrames.invalidateGroup('arrange');
  }

  /** Lets the bars flash that an agent has changed. */
  onEngineEvent(event: EngineEvent): void {
    // Only patches to this project count; the next line lets undo, changes not made by an agent
    // and users who want less motion go without flashes.
    if (event.ev !== 'patch' || event.project !== this.project.handle) return;
    if (event.actor.kind !== 'agent' || event.kind === 'undo' || reducedMotion()) return;
    // The mirror takes the change in first.
    queueMicrotask(() => {
      const touched = touchedBars(event, this.project.mirror, this.barMap);
      if (touched.size === 0) return;
      // The bars of one change share their start time and so fade together.
      const t0 = performance.now();
      this.scene.flashes.push(...[...touched].map(([trackId, [lo, hi]]) => ({ trackId, lo, hi, t0 })));
      // With a fade running, its next step paints the new flashes too.
      if (this.#fading === undefined) this.painters.overlay.invalidate();
    });
  }

  /**
   * Takes pixels within the lanes. An automation lane gives its track but no clip; a row that is
   * no track, and a place outside the rows, give null.
   */
  hit(x: number, y: number): Hit | null {
    const { layout, scrollY } = this.scene;
    const place = rowAndLaneAt(layout, y + scrollY);
    if (!place || !isTrackRow(layout.order[place.row])) return null;
    return place.lane >= 0 ? { trackId: layout.order[place.row], clipId: null } : this.edit.hitAt(x, y);
  }

  /**
   * Outside the rows there is no place, and -1 makes that count as not in a lane.
   */
  inAutoLane = (y: number): boolean => (rowAndLaneAt(this.scene.layout, y + this.scene.scrollY)?.lane ?? -1) >= 0;

  onForeignRow(y: number): boolean {
    const place = rowAndLaneAt(this.scene.layout, y + this.scene.scrollY);
    return place !== null && !isTrackRow(this.scene.layout.order[place.row]);
  }

  onLanesDown = (event: PointerEvent): void => {
    if (event.button !== 0) return;
    const { x, y } = this.xy(event);
    const hit = this.hit(x, y);
    if (useArrangeTools.getState().laneSel) useArrangeTools.setState({ laneSel: null });
    // The active tool has the first say. When it takes the press, neither the selection nor the
    // playhead is changed here.
    if (this.edit.down(event, hit)) {
      useArrangeView.setState({ focus: 'tracks' });
      return;
    }
    const clipId = hit?.clipId ?? null;
    // A press beside the clips takes the track away from the roll.
    usePianoRoll.setState({ rollTrack: clipId === null ? null : (hit?.trackId ?? null) });
    this.select(hit, event.shiftKey);
    this.edit.afterSelect(event, hit);
    // Only a plain press on empty space moves the playhead; on clips, automation lanes and rows
    // that are no tracks it does not.
    if (clipId === null && !event.shiftKey && !this.inAutoLane(y) && !this.onForeignRow(y)) this.seekOnClick(event, x);
  };

  /** What lies under a press for the menu, which acts on the clip there. */
  placeAt({ clientX, clientY }: { clientX: number; clientY: number }): LanePlace | null {
    const { x, y } = this.xy({ clientX, clientY });
    const hit = this.hit(x, y);
    if (!hit || this.inAutoLane(y)) return null;
    const tick = this.edit.tickAt(x);
    // A clip outside the selection becomes the only one selected; one within it keeps the others.
    this.select(hit, false);
    return { x: clientX, y: clientY, ...hit, bar: barOf(this.barMap, tick), tick };
  }

  select(hit: Hit | null, adds: boolean): void {
    const clipId = hit?.clipId ?? null;
    const { selClips } = useArrangeView.getState();
    let next: ReadonlySet<string> = new Set(clipId === null ? [] : [clipId]);
    // With clips a and b selected, adding b again leaves a, and adding c gives all three. Without
    // adds, a press on a keeps both, so they can be acted on together; a press on c leaves only c.
    if (clipId !== null && adds) {
      const changed = new Set(selClips);
      if (!changed.delete(clipId)) changed.add(clipId);
      next = changed;
    } else if (clipId !== null && selClips.has(clipId)) next = selClips;
    useArrangeView.setState({ selClips: next, selTrack: hit?.trackId ?? null, focus: 'tracks' });
  }

  /** Moves the playhead when the press ends where it began. */
  seekOnClick(event: PointerEvent, x: number): void {
    const { v } = this.scene;
    // The tick is worked out at the press, so a view that moves before the release does not change
    // the target.
    const tick = clickedTick(tickAtX(v, clamp(x, 0, v.width)), this.barMap, v);
    followDrag(event, { element: this.lanes, threshold: DRAG_START, click: () => void seekToTick(tick) });
  }

  onLanesDbl = (event: MouseEvent): void => {
    const { x, y } = this.xy(event);
    const hit = this.hit(x, y);
    if (!hit || this.inAutoLane(y)) return;
    const { mirror } = this.project;
    if (hit.clipId !== null) {
      // Audio clips are not in this table, so a double click on one does nothing.
      if (mirror.has('clips', hit.clipId)) this.openClip(hit.clipId);
      return;
    }
    const kind = this.edit.kindOf(hit.trackId);
    if (kind === undefined || kind === 'audio') return;
    // Rows the mirror does not have are dropped by flatMap.
    const taken = mirror.clipIdsOfTrack(hit.trackId).flatMap((id) => mirror.getRow('clips', id) ?? []);
    const bar = barOf(this.barMap, this.edit.tickAt(x));
    // Without a free range around the bar no clip is made.
    const range = freeRange(taken, this.barMap.totalBars, bar, NEW_CLIP_BARS);
    if (range) void newClip(hit.trackId, range);
  };

  /** Shows a clip's notes in the piano roll. */
  openClip(clipId: string): void {
    const clip = this.model.clip(clipId);
    if (!clip || clip.audio) return;
    // The track and the clip are set before the editor is shown, so that it opens on them.
    useArrangeView.setState({ selTrack: clip.trackId, selClips: new Set([clipId]) });
    usePianoRoll.setState({ rollTrack: clip.trackId, fitClip: clip.id });
    showEditor('roll');
  }

  /**
   * Takes page coordinates and tries the lanes, then the heads. Below the last row the answer is a
   * new track; on a row that is no track, or outside both, there is no target.
   */
  dropAt(x: number, y: number): DropTarget | null {
    const heads = this.els.root.querySelector('.mu-heads');
    for (const element of [this.els.lanes, heads]) {
      const box = element?.getBoundingClientRect();
      if (!box || x < box.left || x > box.right || y < box.top || y > box.bottom) continue;
      const { layout, scrollY } = this.scene;
      const row = rowIndexAt(layout, y - box.top + scrollY);
      if (row >= layout.n) return { kind: 'new' };
      // A row index below 0 counts as the first row.
      const id = layout.order[Math.max(0, row)];
      return isTrackRow(id) ? { kind: 'track', trackId: id } : null;
    }
    return null;
  }

  clipAt(clientX: number, clientY: number): string | null {
    const { x, y } = this.xy({ clientX, clientY });
    return this.hit(x, y)?.clipId ?? null;
  }

  /**
   * A place left of the lanes counts as their left edge.
   */
  barAtPage = (x: number): number =>
    barOf(this.barMap, this.edit.tickAt(Math.max(0, this.xy({ clientX: x, clientY: 0 }).x)));

  setDropTarget(target: DropTarget | null): void {
    this.scene.dropTarget = target;
    this.painters.overlay.invalidate();
  }

  setGhosts(ghosts: readonly Ghost[]): void {
    this.scene.ghosts = ghosts;
    this.painters.overlay.invalidate();
  }

  setCut(cut: Scene['cut']): void {
    this.scene.cut = cut;
    this.painters.overlay.invalidate();
  }

  cancelGesture(): boolean {
    // Read before it is called, so the result tells whether a gesture was running even if stopping
    // clears it.
    const { stop } = this.edit;
    stop?.();
    return stop !== null;
  }

  /** What the lanes show now, for tests and for looking into faults. */
  debug() {
    const { pxPerTick, originTick, scrollY, rowH, width, height } = useArrangeView.getState();
    const { content, ruler } = this.els;
    return {
      pxPerTick,
      originTick,
      scrollY,
      rowH,
      width,
      height,
      dpr: this.dpr,
      rows: this.scene.layout.n,
      totalBars: this.barMap.totalBars,
      totalTicks: barStartTick(this.barMap, this.barMap.totalBars + 1),
      bitmap: { w: content.width, h: content.height, rulerW: ruler.width, rulerH: ruler.height },
      playheadX: this.lastHidden ? null : this.lastX,
      zooming: this.scene.zooming,
      content: { ...this.scene.stats },
      cache: { n: this.cache.size, bytes: this.cache.bytes, max: this.cache.maxBytes },
      paletteGen: this.scene.pal.gen,
      flashes: this.scene.flashes.length,
      dropTarget: this.scene.dropTarget,
      ghosts: this.scene.ghosts.length,
    };
  }

  #readView(): void {
    const { pxPerTick, originTick, width, height, scrollY, rowH, selTrack, selClips } = useArrangeView.getState();
    const { scene } = this;
    // A fresh object each time, while the fields below are written into the scene that the
    // painters already hold.
    scene.v = { pxPerTick, originTick, width };
    Object.assign(scene, { dpr: this.dpr, height, scrollY, rowH, selTrack, selClips });
    scene.layout = useRowLayout.getState();
    const { root, marks } = this.els;
    // The marks and the rows are ordinary elements; these two variables let CSS place them in step
    // with the canvases.
    marks.style.setProperty('--mu-ppt', String(pxPerTick));
    root.style.setProperty('--mu-y', `${-scrollY}px`);
  }

  #zoomed(): void {
    this.scene.zooming = true;
    clearTimeout(this.#zoomEnd);
    this.#zoomEnd = setTimeout(this.#endZoom, ZOOM_SETTLE_MS);
  }

  /** Lets the clips have their pictures, which a zoom puts off. */
  #endZoom = (): void => {
    clearTimeout(this.#zoomEnd);
    // The first paint calls this too, and without a zoom there is nothing to repaint.
    if (!this.scene.zooming) return;
    this.scene.zooming = false;
    // The ruler too may still lack what an agent has changed.
    musicFrames.invalidateGroup('arrange');
  };

  /** What the clips hold comes after the clips themselves, and once the notes are here too. */
  #showPictures = (): void => {
    const { scene, els, project } = this;
    // Called after each content paint and each status change, as either condition may be the last
    // to come true. Clearing bare ensures that the extra paint happens once.
    if (!scene.bare || els.lanes.dataset.painted === undefined || project.status === 'resyncing') return;
    scene.bare = false;
    this.painters.content.invalidate();
  };

  /** It comes a frame after the clips. */
  #showRuler = (): void => {
    this.#hasRuler = true;
    this.painters.ruler.invalidate();
  };

  #paintRuler(painter: CanvasPainter): void {
    const { loop, loopOn, focus } = useArrangeView.getState();
    // endBar is inclusive, so a section ends where the next bar starts: with bars of 1920 ticks,
    // bars 1–4 run from 0 to 7680.
    const sections = this.project.mirror.list('sections').map(({ type, startBar, endBar }) => ({
      type,
      startTick: barStartTick(this.barMap, startBar),
      endTick: barStartTick(this.barMap, endBar + 1),
    }));
    const { v, pal } = this.scene;
    drawRuler(painter, {
      v,
      pal,
      layout: RULER_LAYOUT,
      loop,
      loopOn,
      barMap: this.barMap,
      sections,
      sectionLabel,
      focus: focus === 'tracks',
    });
  }

  /** Whoever writes notes looks at the roll, which would wait for the clip's new picture. */
  #paintSoon(tracks: Iterable<string>): void {
    for (const track of tracks) this.#written.add(track);
    // The wait is not extended by further notes, so the lanes catch up every 100 ms during steady
    // writing.
    this.#writing ??= setTimeout(() => {
      this.#writing = undefined;
      this.#paintAgain(this.#written);
      this.#written.clear();
    }, WRITING_MS);
  }

  #fade = (): void => {
    // Cleared first, because the overlay paint sets a new timer only when none is there.
    this.#fading = undefined;
    this.painters.overlay.invalidate();
    // A change to all lanes needs the full paint; otherwise the empty list just releases the
    // tracks gathered in #edited during the fade.
    if (this.#isGrowing) musicFrames.invalidateGroup('arrange');
    else this.#paintAgain([]);
  };

  #paintAgain(tracks: Iterable<string>): void {
    for (const track of tracks) this.#edited.add(track);
    if (this.#edited.size > 0) musicFrames.invalidate(this.#editedRows);
  }

  /**
   * Unlike #paintAgain, this marks tracks as unfinished, so they reach paintClipRows with false as
   * the last argument.
   */
  #goOn(tracks: readonly string[]): void {
    for (const track of tracks) this.#unfinished.add(track);
    if (this.#unfinished.size > 0) musicFrames.invalidate(this.#editedRows);
  }

  /** Keeps the canvases in step with the song, the view and the theme. */
  #follow(): void {
    const { project, model, painters } = this;
    const all = () => musicFrames.invalidateGroup('arrange');
    this.#ends.push(
      musicFrames.onFrame(() => this.frame()),
      musicFrames.follow(project.playhead),
      project.onStatus(this.#showPictures),
      project.mirror.subscribe((change) => {
        if (change.tables.has('sections') || change.reset) painters.ruler.invalidate();
        const changed = model.update(change);
        const { tables, reset } = change;
        // The buses are passed along with the order, so a change in strips sets it again even when
        // no clip has changed.
        if (changed === 'all' || tables.has('strips')) setRowOrder(model.order, model.buses());
        if (changed === 'all') {
          this.move({});
          this.#isGrowing = change.byAgent;
          // During a fade an agent's change to all lanes waits for the next step, where #isGrowing
          // leads to the full paint. A user's change is painted at once.
          if (!change.byAgent || this.#fading === undefined) all();
        } else if (change.byAgent && this.#fading !== undefined) {
          // It may edit many times a second.
          for (const track of changed) this.#edited.add(track);
        } else if (changed.size > 0) {
          // Only notes on their own may wait; a reset or a change in other tables also concerns
          // the clips and the overlay, and is painted in the next frame.
          if (!reset && tables.size === 1 && tables.has('notes')) this.#paintSoon(changed);
          else {
            this.#paintAgain(changed);
            painters.overlay.invalidate();
          }
        }
      }),
      project.onPeaks(({ kind, id }) => {
        if (kind !== 'audioClip') return;
        // undefined means that no track has to be repainted for these peaks.
        const track = model.redraw(id);
        if (track !== undefined) this.#goOn([track]);
      }),
      this.palette.subscribe(() => {
        this.scene.pal = this.palette.get();
        all();
      }),
      useRowLayout.subscribe(() => {
        this.#readView();
        all();
      }),
      useArrangeView.subscribe((now, before) => {
        // A new row height counts as a zoom, just as a new time scale does.
        const zoomed = now.pxPerTick !== before.pxPerTick || now.rowH !== before.rowH;
        const moved = zoomed || now.originTick !== before.originTick || now.scrollY !== before.scrollY;
        // Must come before the invalidations, or the next frame would paint the former view.
        this.#readView();
        if (zoomed) this.#zoomed();
        if (moved) {
          // The playhead's last position belongs to the former view, so it is forgotten.
          this.lastX = null;
          all();
        } else if (now.selClips !== before.selClips) painters.overlay.invalidate();
        // The ruler shows the loop and the focus, so these repaint it even when nothing has moved.
        if (now.loop !== before.loop || now.loopOn !== before.loopOn || now.focus !== before.focus)
          painters.ruler.invalidate();
      }),
    );
  }
}

/**
 * Without an open project the playhead counts as standing at 0.
 */
export const playheadTick = (): number => currentProject()?.playhead.read().tick ?? 0;
