/*
 * Ties one track's notes to their canvases, pointer, sound, lyric entry and edits. One mutable
 * scene object is shared with the viewport, the edits, the pointer and the painters; it is changed
 * in place, and the layers concerned are then invalidated. A change in the project's mirror only
 * marks the notes stale; the next frame or read of `cols` rebuilds them and then repairs
 * selection, issues, lyric entry and preview. Scrolling and zooming go through the `usePianoRoll`
 * store, whose subscription decides which layers to repaint. The owner must call `dispose` at the
 * end.
 */
import { translated, tx } from '@lumivane/core/i18n';
import {
  type BarMap,
  barStartTick,
  buildBarMap,
  DRUM_NAMES,
  type EngineEvent,
  PROJECT_ROW,
  type SnapMode,
  snapStep,
  snapTick,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import type { MirrorChange } from '@lumivane/tessik-client/mirror';
import { useAppStore } from '../../frame/app/index.ts';
import { isDraggedOver } from '../../kit/drag/index.ts';
import {
  type CanvasPainter,
  createPainter,
  createPaletteSource,
  musicFrames,
  type PaletteSource,
  PlayheadLine,
  TRACK_SLOTS,
} from '../canvas/index.ts';
import { IssueIndex } from '../edits/index.ts';
import { EDITOR_RULER, paintRuler } from '../ruler/index.ts';
import { canEditProject } from '../session/index.ts';
import {
  clamp,
  giveKeyboard,
  type PianoRollState,
  type Roll,
  rollTimeline,
  setRollPrefs,
  useArrangeView,
  usePianoRoll,
  useRecording,
  VELOCITY_LANE,
} from '../state/index.ts';
import { indicesOf, lowerBound, type NoteColumns, readColumns } from './columns.ts';
import { drawnNotes, sceneState } from './diagnostics.ts';
import { RollEdits } from './edits.ts';
import { firstNotes } from './first-notes.ts';
import { hitNote, pitchAtY } from './geometry.ts';
import { dragOffsets, effectiveTool, type GestureContext, type RollTool } from './gestures.ts';
import { RollHearing } from './hearing.ts';
import { LyricEntry } from './lyrics.ts';
import { isOverlayBlank, paintGrid, paintNotes, paintOverlay } from './paint-notes.ts';
import { drawKeys, drawVelocityLane } from './paint-sides.ts';
import { RollPointer } from './pointer.ts';
import { BOUNCE_MS, FLASH_MS, type RollScene } from './scene.ts';
import { NoteSelection } from './selection.ts';
import { RollTips } from './tips.ts';
import { touchedBars } from './touched-bars.ts';
import { RollViewport } from './viewport.ts';

/**
 * The controller creates none of these. It reads their sizes, sets `--mu-keys` on the root and
 * writes the tool and the part of a note under the pointer into the area's dataset.
 */
export interface RollElements {
  root: HTMLElement;
  /** The note area, and the velocity lane below it. */
  area: HTMLElement;
  lane: HTMLElement;
  playhead: HTMLElement;
  canvases: Record<'grid' | 'notes' | 'overlay' | 'keys' | 'ruler' | 'vel', HTMLCanvasElement>;
}

const NARROW = 480;
/**
 * In CSS pixels. Named keys take the widest column even where the roll is narrow.
 */
const KEY_WIDTH = { narrow: 34, normal: 52, named: 104 };
/** Below this height the roll has no room for lanes. */
const MIN_FOR_LANES = 170;
/**
 * The quiet time after the last change before the lyrics are checked.
 */
const LINT_MS = 300;
/**
 * The order in which `cycleTool` goes round.
 */
const TOOLS: readonly RollTool[] = ['pointer', 'pencil', 'eraser'];

/**
 * Asked anew each time, so a change of the system's setting counts at once.
 */
const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;
const toast = (text: string) => useAppStore.getState().showToast(text);

/** The tables whose rows the roll draws. */
const SHOWN = ['project', 'clips', 'notes'] as const;

/** The notes of one track: their canvases, the gesture under the pointer, and the edits that follow from it. */
export class PianoRollController implements Roll {
  readonly trackId: string;
  readonly sel = new NoteSelection();
  readonly issues = new IssueIndex();
  readonly lyrics: LyricEntry;
  readonly sound: RollHearing;
  readonly view: RollViewport;
  readonly edits: RollEdits;
  readonly pointer: RollPointer;
  readonly tips: RollTips;
  readonly #project: ProjectClient;
  readonly #el: RollElements;
  readonly #palette: PaletteSource;
  readonly #layers: Record<keyof RollElements['canvases'], CanvasPainter>;
  readonly #ends: (() => void)[];
  /**
   * Filled in place and never replaced: the view, the edits and the pointer hold this same object.
   */
  readonly #scene: RollScene;
  /** From which the bars of the scene were made. */
  #timeline?: object;
  /**
   * While it is set, the scene's columns may lag behind the mirror. Read `cols`, which catches up
   * first.
   */
  #stale = false;
  #linting: ReturnType<typeof setTimeout> | undefined;
  /**
   * The playhead's drawn position, rounded to a device pixel, or null while it is out of view.
   * Only `debug` reads it.
   */
  #headX: number | null = null;
  readonly #line: PlayheadLine;

  /**
   * The order of construction matters: the scene needs the palette, the view and the edits need
   * the scene, and the pointer needs the layers too.
   */
  constructor(project: ProjectClient, trackId: string, elements: RollElements) {
    this.#project = project;
    this.trackId = trackId;
    this.#el = elements;
    this.#line = new PlayheadLine(elements.playhead);
    this.#palette = createPaletteSource(elements.root);
    this.#scene = this.#newScene();
    this.view = new RollViewport(this.#scene, project, trackId, () => this.takeKeyboard());
    this.sound = new RollHearing(project, trackId);
    this.tips = new RollTips(this);
    this.edits = new RollEdits(this, project, this.#scene);
    const { canvases } = elements;
    const layer = (name: keyof typeof canvases, paint: (painter: CanvasPainter) => void, isBlank?: () => boolean) =>
      createPainter(canvases[name], 'roll', paint, isBlank);
    // The painters look at the scene when they draw, not now, so a later change to it needs no new
    // layer.
    this.#layers = {
      grid: layer('grid', (painter) => paintGrid(painter, this.#scene)),
      notes: layer(
        'notes',
        (painter) => paintNotes(painter, this.#scene),
        () => this.#scene.cols.n === 0,
      ),
      overlay: layer(
        'overlay',
        (painter) => this.#paintOverlay(painter),
        () => isOverlayBlank(this.#scene),
      ),
      keys: layer('keys', (painter) => drawKeys(painter, this.#scene)),
      ruler: layer('ruler', (painter) => paintRuler(painter, this.#scene)),
      vel: layer('vel', (painter) => drawVelocityLane(painter, this.#scene)),
    };
    this.pointer = new RollPointer(this, this.#scene, elements, this.#layers);
    // Lyric entry reaches the roll through these callbacks alone. They read the controller when
    // called, so it sees the notes and the selection of that moment.
    this.lyrics = new LyricEntry({
      cols: () => this.cols,
      canStart: () => this.#scene.isVocal && this.canEdit(),
      firstSelected: () => this.selected()[0],
      prepare: () => {
        this.pointer.cancel();
        this.tips.hide();
      },
      reveal: (id) => {
        this.select([id]);
        this.view.reveal(id);
      },
      split: project.supports('lyrics.split')
        ? async (text) => (await project.splitLyrics(text, this.#scene.mainLang)).tokens
        : null,
      commit: (intent) => this.edits.commit(intent),
      unplaced: (text) => toast(tx('音符不够，这些词没有放下：{text}', { text })),
      changed: () => {
        // The painters know only the scene, so the place of the entry is copied there before both
        // layers are drawn again.
        this.#scene.lyricAt = this.lyrics.at;
        this.#layers.notes.invalidate();
        this.#layers.overlay.invalidate();
      },
    });
    // Takes the place of the empty map from `#newScene`, which ran before the lyric entry existed.
    this.#scene.preview = this.lyrics.preview;
    // Must come before the first `scheduleLint` below, which gives up unless `caps.lint` is set.
    usePianoRoll.setState({
      caps: {
        lint: project.supports('project.lintLyrics'),
        audition: project.supports('transport.audition'),
        split: project.supports('lyrics.split'),
      },
    });
    const { mirror } = project;
    // A fader or a name changes nothing here.
    const stale = ({ reset, tables }: MirrorChange) => {
      // `tracks` is not among the `SHOWN` tables, so a change to the track counts only if it
      // alters the colour or whether the track sings.
      const { isVocal, slot } = this.#trackLook();
      const looksSame = isVocal === this.#scene.isVocal && slot === this.#scene.slot;
      if (reset || !looksSame || SHOWN.some((table) => tables.has(table))) this.#markStale();
    };
    this.#ends = [
      mirror.subscribeTrack(trackId, stale),
      mirror.subscribeRow('project', PROJECT_ROW, stale),
      mirror.subscribeRow('tracks', trackId, stale),
      this.#palette.subscribe(() => {
        // New colours leave the notes as they are, so only the look is read again, but every layer
        // has to be redrawn.
        this.#readTrack();
        musicFrames.invalidateGroup('roll');
      }),
      usePianoRoll.subscribe((now, before) => {
        if (this.view.follow(now, before)) this.#moved(now, before);
      }),
      useRecording.subscribe(({ step }, before) => {
        if (step !== before.step) this.#showStep();
      }),
      useArrangeView.subscribe((now, before) => {
        if (now.loop !== before.loop || now.loopOn !== before.loopOn || now.focus !== before.focus) this.#readRuler();
        if (now.selClips !== before.selClips) this.view.revealClips(now.selClips);
      }),
      musicFrames.onFrame(() => this.frame()),
      musicFrames.follow(project.playhead),
      project.onLint((track) => {
        if (track === trackId) this.scheduleLint();
      }),
    ];
    // The subscriptions tell only of later changes, so the present state is read once here.
    this.#readRuler();
    this.#showStep();
    this.#readNoteNames();
    this.#takeLength();
    this.scheduleLint();
  }

  /**
   * Reading this may rebuild the notes, and places found before then no longer fit. A method
   * should take it once, before it reads other fields of the scene.
   */
  get cols(): NoteColumns {
    if (this.#stale) this.#refresh();
    return this.#scene.cols;
  }

  get model(): { barMap: BarMap } {
    return { barMap: this.#scene.map };
  }

  get isVocal(): boolean {
    return this.#scene.isVocal;
  }

  /** Whether there is room to see it. */
  get isShown(): boolean {
    return this.#scene.view.width > 0;
  }

  get dragging(): boolean {
    return this.pointer.gesture !== null;
  }

  /**
   * Asked at each use, since the right to edit, the connection and the track itself can all go
   * away while the roll is open. Whether a single note is locked stands in its flags.
   */
  canEdit(): boolean {
    return canEditProject() && this.#project.status === 'ready' && this.#project.mirror.has('tracks', this.trackId);
  }

  // The song

  #newScene(): RollScene {
    const { map, cols, rooms } = this.#readSong();
    const store = usePianoRoll.getState();
    const pal = this.#palette.get();
    return {
      view: rollTimeline(store),
      rows: { keyH: store.keyH, scrollY: store.scrollY, height: store.height },
      keyW: KEY_WIDTH.normal,
      laneH: store.laneH,
      map,
      cols,
      rooms,
      ...this.#trackLook(),
      mask: this.sel.mask(cols),
      live: null,
      selectedPitches: new Uint8Array(128),
      gesture: null,
      dragged: [],
      lifted: null,
      bounce: null,
      flashes: [],
      hoverPitch: null,
      preview: new Map(),
      lyricAt: null,
      // Looked up when asked, so new issues need no change to the scene.
      issuesOf: (id) => this.issues.of(id),
      noteNames: new Map(),
      stepAt: null,
      loop: null,
      loopOn: false,
      focus: false,
      pal,
      stats: { notes: 0, stems: 0 },
    };
  }

  /**
   * Also remembers the timeline object it read, by which `#refresh` tells whether the bars are
   * still the same.
   */
  #readSong() {
    const { mirror } = this.#project;
    const row = mirror.getRow('project', PROJECT_ROW);
    // A project without a timeline counts as one bar, so that a map can still be built.
    const timeline = row?.timelineMap ?? { totalBars: 1, meterChanges: [], tempoAutomation: [] };
    this.#timeline = timeline;
    const map = buildBarMap(timeline, row?.metadata.ppq);
    return { map, ...readColumns(mirror, this.trackId, map) };
  }

  /** Drawing goes on with the length of the track's last note. */
  #takeLength(): void {
    const { cols, map } = this.#scene;
    const { instrument } = this.#project.mirror.getRow('tracks', this.trackId) ?? {};
    // On an empty track the place is -1 and gives undefined, so the instrument's own length is
    // used: one quarter at 480 ticks a quarter makes 480.
    usePianoRoll.setState({ defDur: cols.dur[cols.n - 1] ?? firstNotes(instrument).quarters * map.ppq });
  }

  #trackLook() {
    const { mirror } = this.#project;
    const track = mirror.getRow('tracks', this.trackId);
    const { slots } = this.#palette.get();
    // A track without a colour takes its place in the order, and one not found there counts as the
    // first. The remainder below goes round: with 8 slots, place 9 takes slot 1.
    const place = track?.colorSlot ?? Math.max(0, mirror.trackOrder().indexOf(this.trackId));
    return {
      isVocal: track?.kind === 'vocal',
      slot: slots[place % TRACK_SLOTS],
      mainLang: mirror.getRow('project', PROJECT_ROW)?.metadata.primaryLanguage ?? 'zh',
    };
  }

  #readTrack(): void {
    Object.assign(this.#scene, this.#trackLook(), { pal: this.#palette.get() });
  }

  /** The notes are read anew at the next frame or question, not once for each patch. */
  #markStale(): void {
    this.#stale = true;
    musicFrames.request();
  }

  #refresh(): void {
    // Cleared first: what is called below may read `cols`, which would otherwise start another
    // refresh.
    this.#stale = false;
    // The old values, kept for the comparisons below before new ones are put into the scene.
    const { cols, rooms, slot } = this.#scene;
    const timeline = this.#timeline;
    Object.assign(this.#scene, this.#readSong());
    this.#readTrack();
    const { index } = this.#scene.cols;
    // Only notes that vanished leave something to tidy up. New ones can't be selected, have issues
    // or hold the lyric entry yet.
    const gone = cols.id.some((id) => !index.has(id));
    if (gone) {
      this.sel.prune((id) => index.has(id));
      this.issues.prune((id) => index.has(id));
      const { lyric } = usePianoRoll.getState();
      if (lyric && !index.has(lyric.id)) void this.lyrics.endLyric(true);
    }
    this.tips.forget();
    // A bounce names notes by their place in the old columns, which may now belong to others. It
    // has to go before `syncPreview` lifts notes by it.
    this.#scene.bounce = null;
    this.view.fitWaiting();
    // The mask goes by place as well, so it is rebuilt even if the same notes stay selected.
    this.afterSel();
    this.syncPreview();
    this.scheduleLint();
    // Compared by content, as each reading makes new room objects.
    const sameRooms = JSON.stringify(rooms) === JSON.stringify(this.#scene.rooms);
    // Grid and ruler depend on clips, bars and colour alone, so after a mere change of notes they
    // keep their picture.
    const sameGround = sameRooms && timeline === this.#timeline && slot === this.#scene.slot;
    musicFrames.invalidateGroup('roll', sameGround ? [this.#layers.grid, this.#layers.ruler] : []);
  }

  #showStep(): void {
    const { on, tick } = useRecording.getState().step;
    this.#scene.stepAt = on ? tick : null;
    if (on) this.view.revealTick(tick);
    this.#layers.overlay.invalidate();
  }

  #readRuler(): void {
    const { loop, loopOn, focus } = useArrangeView.getState();
    Object.assign(this.#scene, { loop, loopOn, focus: focus === 'roll' });
    this.#layers?.ruler.invalidate();
  }

  /** Kits name their sounds. */
  async #readNoteNames(): Promise<void> {
    // Without this the keys stay unnamed and the column keeps its plain width.
    if (!this.#project.supports('instrument.noteNames')) return;
    const { names } = await this.#project.noteNames(this.trackId).catch(() => ({ names: {} }));
    const noteNames = new Map(
      Object.entries(names).map(([pitch, name]) => {
        // A sound that bears the known English name of its drum is shown translated; any other
        // keeps the name the kit gave it.
        const known = DRUM_NAMES[pitch];
        return [Number(pitch), known?.en === name ? translated(known) : name];
      }),
    );
    // No names before and none now: the layout stays as it is.
    if (noteNames.size === 0 && this.#scene.noteNames.size === 0) return;
    // Another track may show by now, and the view is shared.
    if (!this.#el.root.isConnected) return;
    this.#scene.noteNames = noteNames;
    // Names widen the key column from 52 to 104 pixels, which leaves the notes less room, so
    // everything is measured again.
    this.measure();
  }

  // The view

  /** For an observer, which begins by telling what is known. */
  resized = (): void => {
    const { area, lane } = this.#el;
    const { grid, vel } = this.#layers;
    const isKnown = grid.width === area.clientWidth && grid.height === area.clientHeight;
    // The lane's canvas is never lower than one pixel, so a closed lane has to be compared as 1,
    // or it would always seem changed.
    if (!isKnown || vel.height !== Math.max(1, lane.clientHeight)) this.measure();
  };

  measure(): void {
    const { root, area, lane } = this.#el;
    // A width of 0 means that the roll is hidden, not that it is narrow.
    const narrow = root.clientWidth > 0 && root.clientWidth < NARROW;
    const laneAuto = root.clientHeight > 0 && root.clientHeight - EDITOR_RULER.h < MIN_FOR_LANES;
    const store = usePianoRoll.getState();
    // Written only on a change, so that subscribers are not woken by every measuring.
    if (store.narrow !== narrow || store.laneAuto !== laneAuto) usePianoRoll.setState({ narrow, laneAuto });
    const named = this.#scene.noteNames.size > 0;
    const keyW = named ? KEY_WIDTH.named : narrow ? KEY_WIDTH.narrow : KEY_WIDTH.normal;
    this.#scene.keyW = keyW;
    // Set before the area is measured: reading `clientWidth` makes the browser lay out with the
    // new value first.
    root.style.setProperty('--mu-keys', `${keyW}px`);
    const width = area.clientWidth;
    const height = area.clientHeight;
    const { grid, notes, overlay, keys, ruler, vel } = this.#layers;
    for (const layer of [grid, notes, overlay]) layer.resize(width, height);
    keys.resize(keyW, height);
    ruler.resize(width, EDITOR_RULER.h);
    vel.resize(width, Math.max(1, lane.clientHeight));
    // The scene keeps the true height, which may be 0, while the canvas above gets at least one
    // pixel.
    this.#scene.laneH = lane.clientHeight;
    this.view.move({ width, height });
    this.view.copyStore();
    this.view.fitWaiting();
    musicFrames.invalidateGroup('roll');
  }

  /** Up and down, the ruler and the lane below stay; to the side, the keys. */
  #moved(now: PianoRollState, before: PianoRollState): void {
    this.pointer.hold(now, before);
    const { ruler, vel, keys } = this.#layers;
    const isSame = (...fields: (keyof PianoRollState)[]) => fields.every((field) => now[field] === before[field]);
    const resting = [
      ...(isSame('originTick', 'pxPerTick', 'width') ? [ruler, vel] : []),
      ...(isSame('scrollY', 'keyH', 'height') ? [keys] : []),
    ];
    musicFrames.invalidateGroup('roll', resting);
  }

  onWheel = (event: WheelEvent): void => {
    // Keeps the browser from scrolling or zooming the page as well. The listener must not be
    // passive, or this has no effect.
    event.preventDefault();
    this.view.wheel(event, this.#el.area.getBoundingClientRect());
    // The pointer may rest while the notes move beneath it, so it has to look again at where it
    // is.
    this.pointer.moveAgain();
  };

  box = (): DOMRect => this.#el.area.getBoundingClientRect();

  /**
   * Tells whether the view has really moved. A drag of a velocity bar, or a pointer that is still
   * waiting, scrolls nothing.
   */
  scrollBy(dx: number, dy: number): boolean {
    const { originTick, pxPerTick, scrollY } = usePianoRoll.getState();
    const kind = this.pointer.gesture?.kind;
    // These go to the side alone, and the height of one velocity nowhere.
    const isFlat = kind === 'resize' || kind === 'draw' || kind === 'velLine';
    if (kind === 'velBar' || this.pointer.isWaiting) return false;
    // Pixels become ticks by the zoom: 24 pixels at 0.1 pixels a tick are 240 ticks.
    this.view.move({ originTick: originTick + dx / pxPerTick, scrollY: scrollY + (isFlat ? 0 : dy) });
    // Read back from the store, so that the answer rests on what the move did and not on what was
    // asked.
    const now = usePianoRoll.getState();
    if (now.originTick !== originTick) this.view.userMoved();
    return now.originTick !== originTick || now.scrollY !== scrollY;
  }

  // Every frame

  frame(): void {
    // Comes first, so that the gesture and the playhead of this frame work with the new notes.
    if (this.#stale) this.#refresh();
    this.pointer.step();
    const { width } = this.#scene.view;
    const x = this.view.playheadX(!isDraggedOver(this));
    const { density } = this.#layers.grid;
    const isHidden = x < -1 || x > width + 1;
    // Rounded to a device pixel: 10.3 at a density of 2 becomes 21 / 2 = 10.5.
    this.#headX = isHidden ? null : Math.round(x * density) / density;
    // Ticks a second times pixels a tick gives pixels a second: 960 at 0.1 makes 96.
    const speed = this.#project.playhead.ticksPerSecond * this.#scene.view.pxPerTick;
    // Out of view, the line is parked far to the left and stands still.
    this.#line.place(isHidden ? -1e4 : x, isHidden ? 0 : speed, density);
  }

  #paintOverlay(painter: CanvasPainter): void {
    const now = performance.now();
    const scene = this.#scene;
    // The bounce has no timer of its own; the paint that finds its time over ends it.
    // `syncPreview` then lets the notes layer show the lifted notes again.
    if (scene.bounce && now - scene.bounce.since >= BOUNCE_MS) {
      scene.bounce = null;
      this.syncPreview();
    }
    if (scene.flashes.length > 0) scene.flashes = scene.flashes.filter(({ since }) => now - since < FLASH_MS);
    // An effect that goes on asks for the next paint itself, one frame later. Once `paintOverlay`
    // answers false, the overlay rests.
    if (paintOverlay(painter, scene, now)) requestAnimationFrame(() => this.#layers.overlay.invalidate());
  }

  // Selection

  select = (ids: readonly string[]): void => {
    // Ids that no longer exist are dropped, and the follow-up runs only if the selection really
    // changed.
    if (this.sel.set(ids.filter((id) => this.cols.index.has(id)))) this.afterSel();
  };

  selected(): readonly string[] {
    const { cols } = this;
    return this.sel.indices(cols).map((i) => cols.id[i]);
  }

  /** Of the clips that are chosen, if any of them is here. */
  selectAll(): void {
    const { cols } = this;
    const { selClips } = useArrangeView.getState();
    // One answer for each clip, in the order of the rooms. `cols.clip` can index it because both
    // come from the same sorted clips.
    const chosen = this.#scene.rooms.map(({ clipId }) => selClips.has(clipId));
    this.select(chosen.includes(true) ? cols.id.filter((_, i) => chosen[cols.clip[i]]) : cols.id);
  }

  selectStep(by: 1 | -1): void {
    const { cols } = this;
    const places = this.sel.indices(cols);
    // Forward goes on from the last selected note and back from the first, so a step leaves a
    // selection of several.
    const from = by > 0 ? places.at(-1) : places[0];
    // The first one begins with what is in view, such as the clip that was just opened.
    const { originTick, width, pxPerTick } = this.#scene.view;
    // One place short of the wanted note, since `by` is added next. With starts at 0, 480 and 960
    // and a view from 480, forward gives 1 - 1 = 0, and the step lands on place 1.
    const outside =
      by > 0 ? lowerBound(cols.tick, originTick) - 1 : lowerBound(cols.tick, originTick + width / pxPerTick);
    const next = clamp((from ?? outside) + by, 0, cols.n - 1);
    const id = cols.id[next];
    // On an empty track there is no note to step to.
    if (id === undefined) return;
    this.select([id]);
    this.view.reveal(id);
    this.sound.touch(cols.pitch[next], cols.vel[next]);
  }

  selectionEnd(): number | null {
    const { cols } = this;
    // All ends are compared, as an early long note can outlast a later one: 0 to 1920 and 480 to
    // 960 end at 1920.
    const ends = this.sel.indices(cols).map((i) => cols.tick[i] + cols.dur[i]);
    return ends.length > 0 ? Math.max(...ends) : null;
  }

  stepTicks(tick: number): number {
    const { map, view } = this.#scene;
    return snapStep(tick, map, view, this.#snap());
  }

  /**
   * To be called after any change of the selection or the columns. It brings the mask, the lit
   * keys, the store and the tips in line.
   */
  afterSel(): void {
    const { cols, selectedPitches } = this.#scene;
    this.#scene.mask = this.sel.mask(cols);
    const places = this.sel.indices(cols);
    selectedPitches.fill(0);
    // A note without a pitch holds -1 and has no key to light.
    for (const i of places) if (cols.pitch[i] >= 0) selectedPitches[cols.pitch[i]] = 1;
    const { selCount, selRev } = usePianoRoll.getState();
    // The revision counts too: another selection of the same size leaves the count unchanged.
    if (selCount !== this.sel.size || selRev !== this.sel.rev)
      usePianoRoll.setState({ selCount: this.sel.size, selRev: this.sel.rev });
    this.tips.afterSel();
    const { notes, vel, keys } = this.#layers;
    musicFrames.invalidate(notes, vel, keys);
  }

  // Gestures

  #snap(): SnapMode {
    const { snap, triplet } = usePianoRoll.getState();
    if (snap === 'off' || snap === 'smart' || snap === 'bar') return snap;
    const { ppq } = this.#scene.map;
    // With 480 ticks a quarter, a snap of 8 gives 1920 / 8 = 240 ticks and `half` gives 960. A
    // triplet takes two thirds, so 240 becomes 160.
    const ticks = snap === 'half' ? 2 * ppq : (4 * ppq) / Number(snap);
    return { ticks: triplet ? (ticks * 2) / 3 : ticks };
  }

  ctx(): GestureContext {
    // Read before the scene: it may refresh, and the map and rooms taken next have to belong to
    // the same notes.
    const { cols } = this;
    const { view, rows, map, rooms, laneH, isVocal } = this.#scene;
    const { tool, defDur, defVel } = usePianoRoll.getState();
    // The start of the bar after the last is the end of the song.
    const totalTicks = barStartTick(map, map.totalBars + 1);
    return {
      cols,
      view,
      rows,
      map,
      snap: this.#snap(),
      tool,
      selected: this.sel.list(),
      mask: this.sel.mask(cols),
      trackId: this.trackId,
      rooms,
      // A clip without a known room lets its notes go anywhere in the song.
      roomOf: (clip) => rooms[clip] ?? { first: 0, last: totalTicks },
      totalTicks,
      defDur,
      defVel,
      laneH,
      canEdit: this.canEdit() && !this.edits.busy,
      speaks: isVocal,
    };
  }

  /** A press on the notes, or on a layer over them. */
  takeKeyboard(): void {
    giveKeyboard('roll');
    if (this.lyrics.lyricOpen) void this.lyrics.endLyric(true);
    this.tips.hide();
    // Focus would otherwise scroll the page to bring the root into view.
    this.#el.root.focus({ preventScroll: true });
  }

  /** What is drawn in place of the notes' own places: by id, so that others may change them meanwhile. */
  syncPreview(): void {
    const scene = this.#scene;
    const { cols } = scene;
    // The gesture under the pointer goes first. One that the edits still hold is drawn on after
    // it.
    const gesture = this.pointer.gesture ?? this.edits.held?.gesture ?? null;
    // The notes layer must also be redrawn when the last lifted note goes back to its place.
    const hadLifted = scene.lifted !== null;
    scene.gesture = gesture;
    scene.dragged = gesture && dragOffsets(gesture) && 'ids' in gesture ? indicesOf(cols, gesture.ids) : [];
    scene.lifted = null;
    // A bounce goes before a drag, since its notes are still on their way.
    const hidden = scene.bounce ? scene.bounce.indices : scene.dragged;
    const isCopy = scene.bounce?.isCopy ?? (gesture?.kind === 'move' && gesture.copy);
    if (hidden.length > 0 && !isCopy) {
      // One byte for each note, 1 where the notes layer must leave it out. A copy lifts nothing,
      // as its originals stay where they are.
      scene.lifted = new Uint8Array(cols.n);
      for (const i of hidden) scene.lifted[i] = 1;
    }
    if (hadLifted || scene.lifted) this.#layers.notes.invalidate();
    musicFrames.invalidate(this.#layers.overlay, this.#layers.vel);
  }

  onHover(event: PointerEvent): void {
    const { x, y, mods } = this.pointer.at(event, 'notes');
    const scene = this.#scene;
    const { cols } = this;
    const pitch = pitchAtY(scene.rows, y);
    if (pitch !== scene.hoverPitch) {
      scene.hoverPitch = pitch;
      this.#layers.keys.invalidate();
    }
    const hit = hitNote(cols, scene.view, scene.rows, x, y, this.sel.mask(cols));
    const note = hit.kind === 'note' ? hit.i : -1;
    const tool = effectiveTool(usePianoRoll.getState().tool, mods);
    // Flag 1 is `NOTE_FLAGS.locked`: such a note shows no part to take hold of.
    const editable = hit.kind === 'note' && tool !== 'eraser' && !(cols.flags[hit.i] & 1) && this.canEdit();
    const { dataset } = this.#el.area;
    dataset.part = editable ? hit.part : '';
    dataset.tool = tool;
    this.tips.hover(note);
  }

  onLeave(): void {
    if (this.#scene.hoverPitch !== null) {
      this.#scene.hoverPitch = null;
      this.#layers.keys.invalidate();
    }
    this.tips.hover(-1);
  }

  cycleTool = (): void => {
    const { tool } = usePianoRoll.getState();
    // After the eraser, place 2, the remainder of 3 by 3 is 0 and leads back to the pointer.
    usePianoRoll.setState({ tool: TOOLS[(TOOLS.indexOf(tool) + 1) % TOOLS.length] });
  };

  /** A press on the key column. */
  pressKey(y: number | null): void {
    // Null means that no key is held, and is passed on as such to the sound and the highlight.
    const pitch = y === null ? null : pitchAtY(this.#scene.rows, y);
    this.sound.press(pitch);
    if (this.#scene.hoverPitch === pitch) return;
    this.#scene.hoverPitch = pitch;
    this.#layers.keys.invalidate();
  }

  // What others do and say

  onEngineEvent(event: EngineEvent): void {
    // Patches of other projects come by here too.
    if (event.ev !== 'patch' || event.project !== this.#project.handle) return;
    if (event.issues) this.issues.feed(event.issues);
    // Issues are taken from anyone's patch, but only an agent's change flashes, and neither an
    // undo nor a wish for less motion lets it.
    if (event.actor.kind !== 'agent' || event.kind === 'undo' || reducedMotion()) return;
    // The mirror takes the patch first.
    setTimeout(() => {
      const { map } = this.#scene;
      const bars = touchedBars(event.patches, this.#project.mirror, this.trackId);
      if (!bars) return;
      // The end is the start of the bar after the last: bars 3 to 4 flash up to where bar 5
      // begins.
      const [from, to] = [barStartTick(map, bars[0]), barStartTick(map, bars[1] + 1)];
      this.#scene.flashes = [...this.#scene.flashes, { from, to, since: performance.now() }];
      this.#layers.overlay.invalidate();
    });
  }

  scheduleLint(): void {
    // Each call starts the wait again, so a burst of edits ends in one check. It is cleared before
    // the test below, so that a track which no longer sings drops its pending check.
    clearTimeout(this.#linting);
    const project = this.#project;
    if (!this.#scene.isVocal || !usePianoRoll.getState().caps.lint) return;
    this.#linting = setTimeout(async () => {
      const known = project.hasFeature('lyrics.lintEvent') ? project.lintIssues(this.trackId) : undefined;
      // An empty list that is already known counts as an answer; only undefined leads to a
      // request. If that fails, the former issues stay.
      const issues = known ?? (await project.lintLyrics(this.trackId).catch(() => null))?.issues;
      if (!issues) return;
      const { rev } = this.issues;
      this.issues.set('lint', this.trackId, issues);
      // The same revision means the same issues, so nothing needs drawing.
      if (this.issues.rev === rev) return;
      this.#layers.notes.invalidate();
      this.afterSel();
    }, LINT_MS);
  }

  // For others

  playheadOnGrid(): number {
    const { map, view } = this.#scene;
    // Snapped as an edit would be, so pasted notes begin on the grid that is set.
    return snapTick(Math.max(0, this.#project.playhead.read().tick), map, view, this.#snap());
  }

  /**
   * The end is exclusive: a room from 0 to 1920 takes 1919, but not 1920.
   */
  hasRoomAt = (tick: number): boolean => this.#scene.rooms.some(({ first, last }) => tick >= first && tick < last);

  setLaneHeight = (height: number): void => {
    setRollPrefs({ laneH: clamp(height, 0, VELOCITY_LANE.max) });
  };

  /** What is drawn and what goes on, for tests and for looking into a fault. */
  describe = () => {
    const selected = this.selected();
    return drawnNotes(this.#scene, this.view, selected);
  };

  debug = () => ({
    track: this.trackId,
    canEdit: this.canEdit(),
    selection: this.selected(),
    dragging: this.dragging,
    held: this.edits.held !== null,
    playhead: this.#headX,
    pending: this.edits.pending,
    issues: this.issues.size,
    ...sceneState(this.#scene),
  });

  dispose(): void {
    this.sound.press(null);
    void this.lyrics.endLyric(false);
    // The subscriptions end before the view and the layers go, so none of them can call into what
    // is already disposed.
    for (const end of this.#ends) end();
    clearTimeout(this.#linting);
    this.tips.hide();
    this.view.dispose();
    for (const layer of Object.values(this.#layers)) layer.dispose();
    this.#line.dispose();
    this.#palette.dispose();
    // The store outlives the controller, so what belonged to this roll is cleared for the next
    // reader.
    usePianoRoll.setState({ tip: null, lyric: null, quantHover: false, selCount: 0, capturing: false });
  }
}
