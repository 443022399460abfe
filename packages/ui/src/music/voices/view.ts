/*
 * Draws the notes of one voice over time and pitch, and turns pointer, wheel and toolbar input
 * into store changes or into edits sent with applySurgery. Most input ends in kick, which drops
 * the cached scene and invalidates the canvas group; the next reader builds the scene again from
 * the vocal editor's store, the project's rows and the current drag. A drag lives in the view
 * alone until the pointer is released, and then becomes either a selection or a preview with an
 * edit. The view holds subscriptions, listeners and painters from its construction on, so its
 * owner has to call dispose.
 */
import { PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { followDrag } from '../../kit/drag/index.ts';
import {
  type CanvasPainter,
  createPainter,
  createPaletteSource,
  musicFrames,
  type PaletteSource,
  PlayheadLine,
  TRACK_SLOTS,
} from '../canvas/index.ts';
import { dragLoopOnRuler, EDITOR_RULER, paintRuler } from '../ruler/index.ts';
import { canEditProject } from '../session/index.ts';
import { clamp, KEYS, type SungBlob, useArrangeView, useVocalEditor, zoomLimits } from '../state/index.ts';
import { applySurgery, type BlobEdit, currentCenters, landingCents, moveEdits, shiftBlobs } from './blobs.ts';
import { type BlobScene, blobAt, blobBox, blobsWithin, fitBlobs, PITCHES, soundClock } from './geometry.ts';
import { drawNames, paintBlobs } from './paint.ts';

export interface BlobElements {
  main: HTMLCanvasElement;
  names: HTMLCanvasElement;
  ruler: HTMLCanvasElement;
  playhead: HTMLElement;
  /** Holds the palette's probes. */
  probes: HTMLElement;
}

/** A place that stays on the notes while the view scrolls. */
interface Spot {
  /**
   * Can be a fraction, as it is worked out from a pixel.
   */
  tick: number;
  /** Semitones from the top. */
  row: number;
}

/**
 * The key is the recording's blobsKey at the press; a drag whose key no longer matches the store
 * is dropped. For a move, grab is the centre in cents of the pressed note: that note decides where
 * to land, and the other ids move by the same distance.
 */
type Drag = { key: string; from: Spot; to: Spot } & (
  | { kind: 'move'; grab: number; ids: Set<string>; fine: boolean }
  | { kind: 'box'; add: boolean }
);

/**
 * In CSS pixels, like the other sizes here. The main canvas doesn't include this column, so
 * measure adds it before it compares with NARROW.
 */
const NAMES_WIDTH = 44;
const NARROW = 560;
/**
 * Vertical pixels that a note has to be dragged before it moves at all, so that a slightly shaky
 * click edits nothing.
 */
const MIN_MOVE = 2;
/**
 * A box that is smaller than this in both directions counts as a click on empty ground.
 */
const MIN_BOX = 3;

const { getState: get, setState: set } = useVocalEditor;

/** The notes of a recorded voice over time and pitch, and what the pointer does with them. */
export class AudioPitchView {
  readonly #project: ProjectClient;
  readonly #els: BlobElements;
  readonly #palette: PaletteSource;
  readonly #layers: Record<'main' | 'names' | 'ruler', CanvasPainter>;
  readonly #line: PlayheadLine;
  readonly #offs: (() => void)[];
  #drag: Drag | null = null;
  /**
   * The last recording that fit has zoomed to. The store's listener calls fit after each change,
   * so without this the user's own zoom would be undone at once.
   */
  #fittedKey = '';
  /**
   * Null means out of date; the getter builds it on demand.
   */
  #scene: BlobScene | null = null;

  constructor(els: BlobElements, project: ProjectClient) {
    this.#els = els;
    this.#project = project;
    this.#palette = createPaletteSource(els.probes);
    this.#line = new PlayheadLine(els.playhead);
    // The three layers share one group, so a single invalidation repaints them together and the
    // names and the ruler can't lag behind the notes.
    const layer = (name: 'main' | 'names' | 'ruler', paint: (painter: CanvasPainter) => void) =>
      createPainter(els[name], 'blobs', paint);
    this.#layers = {
      main: layer('main', (painter) => this.#paint(painter)),
      names: layer('names', (painter) => drawNames(painter, this.scene, this.#palette.get())),
      ruler: layer('ruler', (painter) => this.#paintRuler(painter)),
    };
    const observer = new ResizeObserver(() => this.measure());
    observer.observe(els.main);
    // One signal takes off all the DOM listeners below when it is aborted.
    const listening = new AbortController();
    const { signal } = listening;
    const { main, names, ruler } = els;
    main.addEventListener('pointerdown', (event) => this.down(event), { signal });
    main.addEventListener('pointermove', (event) => this.#hover(event), { signal });
    main.addEventListener('dblclick', (event) => this.dbl(event), { signal });
    ruler.addEventListener('pointerdown', (event) => this.#onRuler(event), { signal });
    // The handler calls preventDefault, which a passive listener may not do; the page would scroll
    // or zoom along with the notes.
    for (const canvas of [main, names, ruler])
      canvas.addEventListener('wheel', (event) => this.wheel(event), { passive: false, signal });
    // Each entry undoes one subscription or listener. Whatever is subscribed to later belongs in
    // this list too, or it outlives the view.
    this.#offs = [
      () => listening.abort(),
      () => observer.disconnect(),
      this.#palette.subscribe(this.kick),
      useVocalEditor.subscribe(this.#onStore),
      useArrangeView.subscribe((now, before) => {
        // That store also changes for reasons that don't show here; only the loop and the focus
        // are drawn, so the rest causes no repaint.
        if (now.loop !== before.loop || now.loopOn !== before.loopOn || now.focus !== before.focus) this.kick();
      }),
      project.mirror.subscribe(this.kick),
      musicFrames.onFrame(() => this.#moveHead()),
      musicFrames.follow(project.playhead),
    ];
    // Comes last: a new size goes into the store, which calls #onStore and so fit and kick, and
    // these need the layers and the subscriptions.
    this.measure();
  }

  /** Draws again what is new by then. */
  kick = (): void => {
    // Has to go before the next paint, as the getter would otherwise return positions from before
    // the change.
    this.#scene = null;
    musicFrames.invalidateGroup('blobs');
  };

  #onStore = (now: ReturnType<typeof get>): void => {
    // Another recording came under the pointer: what is dragged is none of its notes.
    if (this.#drag && this.#drag.key !== now.blobsKey) this.#drag = null;
    // Before kick, so that a newly fitted zoom is already in the store when the scene is built for
    // painting.
    this.fit();
    this.kick();
  };

  /**
   * Built once between two kicks, so hit tests and painting work with the same positions. Don't
   * keep the result across a set(), which makes it stale.
   */
  get scene(): BlobScene {
    this.#scene ??= this.#newScene();
    return this.#scene;
  }

  #newScene(): BlobScene {
    const { mirror } = this.#project;
    const { blobs, preview, pxPerTick, originTick, width, height, keyH, scrollY } = get();
    // A voice without a recorded clip gives null here, and the clock is then made from the project
    // row alone.
    const clip = blobs?.clipId ? (mirror.getRow('audioClips', blobs.clipId) ?? null) : null;
    const centers = currentCenters(blobs ?? { blobs: [], surgery: null });
    // A drag under way wins over the stored preview. The preview takes over when the drag ends,
    // which keeps the notes where they were dropped.
    return {
      view: { pxPerTick, originTick, width },
      rows: { keyH, scrollY },
      height,
      clock: soundClock(mirror.getRow('project', PROJECT_ROW), clip),
      blobs: blobs?.blobs ?? [],
      centers,
      moved: this.#dragged() ?? preview,
    };
  }

  measure(): void {
    const { clientWidth: width, clientHeight: height } = this.#els.main;
    const { main, names, ruler } = this.#layers;
    main.resize(width, height);
    names.resize(NAMES_WIDTH, height);
    ruler.resize(width, EDITOR_RULER.h);
    // A main canvas of 500 pixels makes 544 with the names and is narrow; one of 516 makes exactly
    // 560 and is not.
    const narrow = width + NAMES_WIDTH < NARROW;
    const now = get();
    // Written only on a real change, so that observer calls with the same size don't wake the
    // store's listeners.
    if (now.width !== width || now.height !== height || now.narrow !== narrow) set({ width, height, narrow });
    this.kick();
  }

  /** Shows all notes of a recording that was not seen before. */
  fit(): void {
    const { blobs, blobsKey, width, height } = get();
    // Without a size the key isn't marked as fitted, so the recording gets its turn once measure
    // has stored a real size.
    if (!blobs || width <= 0 || height <= 0 || this.#fittedKey === blobsKey) return;
    // Marked before set(), because the store calls #onStore, which calls fit again; that inner
    // call has to return here instead of going round for ever.
    this.#fittedKey = blobsKey;
    // fit runs before kick, so the cached scene may still hold the clock of the former recording.
    this.#scene = null;
    const { clock } = this.scene;
    set(fitBlobs(blobs, clock, { width, height }, zoomLimits(clock.map, width)));
  }

  #paint(painter: CanvasPainter): void {
    const { blobs, blobSel } = get();
    const { loop, loopOn } = useArrangeView.getState();
    const pal = this.#palette.get();
    const { mirror } = this.#project;
    const track = blobs ? mirror.getRow('tracks', blobs.trackId) : undefined;
    // Stands in for a missing colour slot. A track that isn't in the order would give -1, which is
    // lifted to 0 as a negative index finds no colour.
    const place = track ? Math.max(0, mirror.trackOrder().indexOf(track.id)) : 0;
    paintBlobs(painter, this.scene, blobs ?? { step: 0.01, pitch: [], edited: null }, {
      pal,
      slot: pal.slots[(track?.colorSlot ?? place) % TRACK_SLOTS],
      selected: blobSel,
      box: this.#drag?.kind === 'box' ? this.#box(this.#drag) : null,
      loop: loopOn ? loop : null,
    });
  }

  #paintRuler(painter: CanvasPainter): void {
    const { view, clock } = this.scene;
    const { loop, loopOn, focus } = useArrangeView.getState();
    const pal = this.#palette.get();
    paintRuler(painter, { view, map: clock.map, pal, loop, loopOn, focus: focus === 'blobs' });
  }

  #moveHead(): void {
    const { playhead } = this.#project;
    const { originTick, pxPerTick, width } = this.scene.view;
    // With the view starting at tick 480 and 0.1 pixels per tick, a playhead at tick 960 stands at
    // x = 48.
    const x = (playhead.read().tick - originTick) * pxPerTick;
    const isHidden = x < -1 || x > width + 1;
    // Hidden means more than a pixel outside. The line then gets no speed, so it can't glide into
    // view from its parking place far to the left.
    const speed = isHidden ? 0 : playhead.ticksPerSecond * pxPerTick;
    this.#line.place(isHidden ? -1e4 : x, speed, this.#layers.main.density);
  }

  #onRuler(event: PointerEvent): void {
    const { map } = this.scene.clock;
    // The view is passed as a function because the drag can scroll through this object, and the
    // origin has to be read afresh after that. The tempo map is taken once, at the press.
    const ruler = { view: () => this.scene.view, map, layout: EDITOR_RULER, scroll: this };
    dragLoopOnRuler(this.#els.ruler, ruler, event);
  }

  // The pointer

  box = (): DOMRect => this.#els.main.getBoundingClientRect();

  /**
   * Moves by pixels and tells whether the view really moved, so a caller learns when an edge is
   * reached. At 0.1 pixels per tick a canvas 800 wide shows 8000 ticks; a song that ends at tick
   * 38400 then scrolls no further than an origin of 34400.
   */
  scrollBy(dx: number, dy: number): boolean {
    const { map } = this.scene.clock;
    const { pxPerTick, originTick, keyH, scrollY, width, height } = get();
    // The song's end can come to the middle.
    const last = Math.max(0, map.starts[map.totalBars] - width / 2 / pxPerTick);
    set({
      originTick: clamp(originTick + dx / pxPerTick, 0, last),
      scrollY: clamp(scrollY + dy, 0, Math.max(0, PITCHES * keyH - height)),
    });
    // Read again after the clamping, which may have left both values as they were.
    const now = get();
    return now.originTick !== originTick || now.scrollY !== scrollY;
  }

  #placeOf({ clientX, clientY }: MouseEvent): { x: number; y: number } {
    const { left, top } = this.#els.main.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  #spotOf(event: MouseEvent): Spot {
    const { x, y } = this.#placeOf(event);
    const { originTick, pxPerTick, scrollY, keyH } = get();
    // The reverse of what #box does. With y = 30, scrollY = 90 and keys 20 pixels high, the row is
    // 6.
    return { tick: originTick + x / pxPerTick, row: (y + scrollY) / keyH };
  }

  /**
   * Uses the scroll position of now, not that of the press, so the starting corner stays on its
   * notes. The corners aren't sorted: x1 is less than x0 after a drag to the left.
   */
  #box({ from, to }: Drag) {
    const { originTick, pxPerTick, scrollY, keyH } = get();
    const xOf = ({ tick }: Spot) => (tick - originTick) * pxPerTick;
    const yOf = ({ row }: Spot) => row * keyH - scrollY;
    return { x0: xOf(from), y0: yOf(from), x1: xOf(to), y1: yOf(to) };
  }

  /** Where the dragged notes show. */
  #dragged(): BlobScene['moved'] {
    const drag = this.#drag;
    const rows = drag ? drag.to.row - drag.from.row : 0;
    // Measured in pixels and not in rows, so the threshold feels the same at every zoom.
    if (drag?.kind !== 'move' || Math.abs(rows) * get().keyH < MIN_MOVE) return null;
    // Rows count downwards and cents upwards, hence the minus. A note at 6000 dragged up by 1.2
    // rows asks for 6120; if landingCents answers 6100, all the dragged notes move by 100 and keep
    // their intervals.
    const target = landingCents(drag.grab - rows * 100, drag.fine);
    return { ids: drag.ids, cents: target - drag.grab };
  }

  down(event: PointerEvent): void {
    if (event.button !== 0) return;
    const { blobSel, blobsKey: key } = get();
    const { x, y } = this.#placeOf(event);
    const { centers } = this.scene;
    const blob = blobAt(this.scene, x, y);
    // While cutting, a press either cuts the note below it or does nothing; it neither selects nor
    // starts a drag.
    if (this.#cuts) {
      const { clock, view } = this.scene;
      // #cut takes only a second strictly between the note's start and end, so a press right on an
      // edge cuts nothing.
      if (blob) void this.#cut([blob], clock.secondOf(view.originTick + x / view.pxPerTick));
      return;
    }
    let selected = blobSel;
    // Shift adds a note or takes it out: with a and b selected, b leaves a alone. A plain press on
    // a selected note changes nothing, so that the whole group can be dragged by it.
    if (blob && event.shiftKey) selected = blobSel.symmetricDifference(new Set([blob.id]));
    else if (blob && !blobSel.has(blob.id)) selected = new Set([blob.id]);
    set({ blobSel: selected });
    const grab = blob && centers.get(blob.id);
    const from = this.#spotOf(event);
    // Stays null when the pressed note has no centre, the project can't be edited, or Shift has
    // just taken the note out of the selection; the press then only selects.
    this.#drag = null;
    if (!blob) this.#drag = { kind: 'box', key, from, to: from, add: event.shiftKey };
    else if (grab !== undefined && canEditProject() && selected.has(blob.id)) {
      // Selected notes without a centre can't be given a new pitch, so they are left out of the
      // move.
      const ids = new Set([...selected].filter((id) => centers.has(id)));
      this.#drag = { kind: 'move', key, from, to: from, grab, ids, fine: event.altKey };
    }
    this.kick();
    if (!this.#drag) return;
    // Notes follow the vertical axis only, while a box is free in both. Cancelling sends no edit,
    // but the selection made at the press stays.
    followDrag(event, {
      element: this.#els.main,
      axis: blob ? 'y' : undefined,
      scroll: this,
      move: (moved) => this.move(moved),
      done: (last) => this.up(last),
      cancel: () => {
        this.#drag = null;
        this.kick();
      },
    });
  }

  /** Only notes of recordings can be cut and joined: those of a sung track are written in the piano roll. */
  get #isRecorded(): boolean {
    return typeof get().blobs?.clipId === 'string';
  }

  get #cuts(): boolean {
    return get().cutting && this.#isRecorded;
  }

  move(event: PointerEvent): void {
    // #onStore may have dropped the drag in the meantime, while the pointer is still being
    // followed.
    if (!this.#drag) return;
    const to = this.#spotOf(event);
    // Alt is read on each move, so fine movement can be switched on and off in the middle of a
    // drag.
    this.#drag = this.#drag.kind === 'move' ? { ...this.#drag, to, fine: event.altKey } : { ...this.#drag, to };
    this.kick();
  }

  #hover(event: PointerEvent): void {
    const { x, y } = this.#placeOf(event);
    const blob = blobAt(this.scene, x, y);
    // Notes without a centre can be selected but not moved or cut, so they keep the plain cursor.
    const isNote = blob && this.scene.centers.has(blob.id);
    this.#els.main.style.cursor = isNote ? (this.#cuts ? 'col-resize' : 'ns-resize') : '';
  }

  up(event: PointerEvent): void {
    if (!this.#drag) return;
    // Takes in the final position first. The distance has to be read after this and before #drag
    // is cleared, because #dragged works from that field.
    this.move(event);
    const drag = this.#drag;
    const moved = this.#dragged();
    const { centers } = this.scene;
    this.#drag = null;
    this.kick();
    if (drag.kind === 'move') {
      if (!moved || moved.cents === 0) return;
      // Holds the notes at their new place while the edit is on its way; with the drag gone they
      // would otherwise jump back.
      set({ preview: moved });
      void applySurgery(this.#project, moveEdits(centers, moved.ids, moved.cents), {}, drag.key);
      return;
    }
    const { x0, y0, x1, y1 } = this.#box(drag);
    // A click on empty ground finds nothing and so clears the selection, unless Shift was held at
    // the press, which keeps it.
    const isClick = Math.abs(x1 - x0) < MIN_BOX && Math.abs(y1 - y0) < MIN_BOX;
    const found = new Set(isClick ? [] : blobsWithin(this.scene, x0, y0, x1, y1));
    set(({ blobSel }) => ({ blobSel: drag.add ? blobSel.union(found) : found }));
  }

  dbl(event: MouseEvent): void {
    // Two quick presses while cutting are two cuts and must not snap the note as well.
    if (this.#cuts) return;
    const { x, y } = this.#placeOf(event);
    const blob = blobAt(this.scene, x, y);
    if (blob) void this.snap([blob.id]);
  }

  wheel(event: WheelEvent): void {
    event.preventDefault();
    const { pxPerTick, originTick, keyH, scrollY, width, height } = get();
    const { x, y } = this.#placeOf(event);
    const { map } = this.scene.clock;
    const limits = zoomLimits(map, width);
    const bottom = (key: number) => Math.max(0, PITCHES * key - height);
    // Exponential, so equal turns back and forth cancel out: a deltaY of 100 gives about 0.82, and
    // -100 gives about 1.22.
    const factor = Math.exp(-event.deltaY * 0.002);
    // Browsers also report a pinch on a trackpad as a wheel event with ctrlKey set.
    if (event.ctrlKey || event.metaKey) {
      const next = clamp(pxPerTick * factor, limits.min, limits.max);
      // Keeps the tick below the pointer in place. From origin 1000 at x = 200, going from 0.5 to
      // 1 pixel per tick gives origin 1200; the pointer is on tick 1400 before and after.
      set({ pxPerTick: next, originTick: Math.max(0, originTick + x / pxPerTick - x / next) });
    } else if (event.altKey) {
      const next = clamp(keyH * factor, KEYS.min, KEYS.max);
      // The same for pitch: the row below the pointer stays, as far as the top and bottom edges
      // allow.
      set({ keyH: next, scrollY: clamp(((scrollY + y) / keyH) * next - y, 0, bottom(next)) });
    } else {
      // Shift turns a vertical wheel into sideways scrolling.
      const across = event.deltaX + (event.shiftKey ? event.deltaY : 0);
      this.scrollBy(across, event.shiftKey ? 0 : event.deltaY);
    }
  }

  // What the keys and the toolbar do

  selectAll(): void {
    set({ blobSel: new Set(this.scene.blobs.map(({ id }) => id)) });
  }

  selectStep(by: 1 | -1): void {
    const { blobs } = this.scene;
    const { blobSel } = get();
    // Steps on from the last selected note or back from the first. With nothing selected the index
    // is -1, and either direction ends at the first note; an empty recording selects nothing.
    const from =
      by > 0 ? blobs.findLastIndex(({ id }) => blobSel.has(id)) : blobs.findIndex(({ id }) => blobSel.has(id));
    const next = blobs[clamp(from + by, 0, blobs.length - 1)];
    if (next) set({ blobSel: new Set([next.id]) });
  }

  /**
   * Keeps the given order, which join needs: it passes the notes as the scene lists them and marks
   * all but the first, so a, b and c send a join for b and c.
   */
  #pitched = (ids: Iterable<string>) => [...ids].filter((id) => this.scene.centers.has(id));

  shift = async (cents: number): Promise<void> => {
    if (canEditProject()) await shiftBlobs(this.#project, this.#pitched(get().blobSel), cents);
  };

  /**
   * Not narrowed to notes with a centre, unlike the other edits of the selection.
   */
  reset = (): Promise<boolean> => this.#change([...get().blobSel].map((id) => ({ id, reset: true })));

  /** Evens out how much the selected notes waver, from 0 to 1. */
  steady = (steady: number): Promise<boolean> =>
    this.#change(this.#pitched(get().blobSel).map((id) => ({ id, steady })));

  /** How long the selected notes take to reach their pitch. */
  glide = (glideMs: number): Promise<boolean> =>
    this.#change(this.#pitched(get().blobSel).map((id) => ({ id, glideMs })));

  /** Whether the selected notes keep their colour when they are moved. */
  resynth = async (resynth: boolean): Promise<boolean> => {
    // The notes carry no edit of their own; the choice goes along as an option. With no fitting
    // note selected, the answer is false and nothing is sent.
    const notes = this.#pitched(get().blobSel).map((id) => ({ id }));
    return canEditProject() && notes.length > 0 && (await applySurgery(this.#project, notes, { resynth }));
  };

  moveBy = (cents: number): Promise<boolean> =>
    this.#change(moveEdits(this.scene.centers, this.#pitched(get().blobSel), cents));

  /** Cuts those of the notes that sound at a second of the recording. */
  #cut = (blobs: readonly SungBlob[], second: number): Promise<boolean> =>
    this.#change(
      blobs.flatMap(({ id, t0, t1 }) =>
        this.#isRecorded && this.scene.centers.has(id) && t0 < second && second < t1 ? { id, cutSeconds: second } : [],
      ),
    );

  /** Cuts the note below the playhead. */
  cutAtPlayhead = (): Promise<boolean> =>
    this.#cut(this.scene.blobs, this.scene.clock.secondOf(this.#project.playhead.read().tick));

  /** Makes one note of the selected ones. */
  join = (): Promise<boolean> =>
    this.#change(
      this.#pitched(this.scene.blobs.flatMap(({ id }) => (this.#isRecorded && get().blobSel.has(id) ? id : [])))
        .slice(1)
        .map((id) => ({ id, join: true })),
    );

  /** Moves notes to their next semitone. */
  snap(ids: Iterable<string> = get().blobSel): Promise<boolean> {
    const { centers } = this.scene;
    // #pitched has already dropped the ids without a centre, so the zero is never used.
    return this.#change(
      this.#pitched(ids).map((id) => ({ id, centerCents: landingCents(centers.get(id) ?? 0, false) })),
    );
  }

  /**
   * The permission check for the edits that pass through here; without permission the answer is
   * false and applySurgery isn't called.
   */
  #change = async (edits: BlobEdit[]) => canEditProject() && (await applySurgery(this.#project, edits));

  /** What is drawn where on the page, for tests and for looking into a fault. */
  describe = () => {
    // Positions are relative to the browser's viewport, so they change when the page scrolls. A
    // note without a centre has undefined there.
    const { left, top } = this.#els.main.getBoundingClientRect();
    return this.scene.blobs.map((blob) => {
      const { x, y, w, h } = blobBox(this.scene, blob);
      return { id: blob.id, center: this.scene.centers.get(blob.id), x: left + x, y: top + y, w, h };
    });
  };

  dispose(): void {
    // Subscriptions end first, so that no late event or frame reaches a painter that is already
    // disposed of.
    for (const off of this.#offs) off();
    this.#line.dispose();
    for (const layer of Object.values(this.#layers)) layer.dispose();
    this.#palette.dispose();
  }
}
