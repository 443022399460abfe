/*
 * Keeps the stretch of ticks and pitches that the roll shows, and moves it for the wheel, for
 * clips and notes to bring into view, and for the playhead. Every move goes to the piano roll
 * store, and follow copies the store's zoom, scrolling and size into the scene, from which
 * positions on screen are worked out. So the store is the source and the scene's view a copy,
 * which is right only once follow or copyStore has run after a change. The set of seen tracks
 * outlives each viewport.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import {
  clamp,
  fitRollToRange,
  KEYS,
  moveRollView,
  rollTimeline,
  rollViewWasSaved,
  saveRollView,
  useArrangeView,
  usePianoRoll,
} from '../state/index.ts';
import { UNPITCHED } from './columns.ts';
import { firstNotes } from './first-notes.ts';
import { noteWidth, rowTop, xOf } from './geometry.ts';
import type { RollScene } from './scene.ts';

/**
 * In a view 1000 pixels wide, a followed playhead that reaches 750 makes the view move on until
 * the playhead stands at 100.
 */
const FOLLOW_AT = 0.75;
const FOLLOW_TO = 0.1;
const SAVE_MS = 600;
const LINE = 16;

/** Tracks whose notes were brought into view once. */
const seen = new Set<string>();

/** Which stretch of the notes the roll shows: zoom, scrolling, and following the playhead. */
export class RollViewport {
  readonly #scene: RollScene;
  readonly #project: ProjectClient;
  readonly #trackId: string;
  readonly #takeKeyboard: () => void;
  /** The height at which the wheel aims, between whole pixels. */
  #keyAim: number | null = null;
  /**
   * Set once there have been clips to show. From then on, a call without a request leaves the
   * scrolling of a known track alone.
   */
  #opened = false;
  #head = { playing: false, follows: true, jumpGen: -1 };
  #saving: ReturnType<typeof setTimeout> | undefined;

  constructor(scene: RollScene, project: ProjectClient, trackId: string, takeKeyboard: () => void) {
    this.#scene = scene;
    this.#project = project;
    this.#trackId = trackId;
    this.#takeKeyboard = takeKeyboard;
  }

  get #smallestKey(): number {
    return this.#scene.isVocal ? KEYS.vocalMin : KEYS.min;
  }

  /**
   * Passes on the smallest key height, which differs for vocal tracks, so moves should go through
   * here and not straight to moveRollView.
   */
  move(to: Parameters<typeof moveRollView>[1]): void {
    moveRollView(this.#scene.map, to, this.#smallestKey);
  }

  /** Takes the stored view into the scene. Tells whether it differs. */
  follow(now: ReturnType<typeof usePianoRoll.getState>, before: typeof now): boolean {
    // Stands before the comparison of fields, since a request to fit a clip may come without any
    // change of zoom or size.
    if (now.fitClip !== before.fitClip && now.fitClip !== null) this.fitWaiting();
    const fields = ['pxPerTick', 'originTick', 'keyH', 'scrollY', 'width', 'height'] as const;
    if (fields.every((field) => now[field] === before[field])) return false;
    this.copyStore();
    clearTimeout(this.#saving);
    // Each change starts the wait anew, so a long scroll is saved once, 600 ms after its last
    // step.
    this.#saving = setTimeout(() => saveRollView(this.#project.path), SAVE_MS);
    return true;
  }

  copyStore(): void {
    const store = usePianoRoll.getState();
    this.#scene.view = rollTimeline(store);
    this.#scene.rows = { keyH: store.keyH, scrollY: store.scrollY, height: store.height };
  }

  /** Brings into view what was asked for; a track seen for the first time shows its notes. */
  fitWaiting(): void {
    const { fitClip, width, height } = usePianoRoll.getState();
    const { rooms } = this.#scene;
    // Without a size nothing can be fitted. Leaving here keeps the request and marks nothing as
    // seen, so a later call can still do the work.
    if (width <= 0 || height <= 0) return;
    const key = `${this.#project.path}/${this.#trackId}`;
    // True while no track of this project has been seen. A saved view then wins over fitting the
    // first clip.
    const isFirst = ![...seen].some((each) => each.startsWith(`${this.#project.path}/`));
    const asked = rooms.find(({ clipId }) => clipId === fitClip);
    if (asked) {
      this.fitClip(asked.clipId);
      // Whoever opens a clip goes on with its notes.
      this.#takeKeyboard();
    } else if (!seen.has(key) && rooms.length > 0 && !(isFirst && rollViewWasSaved())) {
      const { selClips } = useArrangeView.getState();
      this.fitClip((rooms.find(({ clipId }) => selClips.has(clipId)) ?? rooms[0]).clipId);
    } else if (!this.#opened) {
      const { view } = this.#scene;
      // Blank means that no clip overlaps the view sideways. A clip that ends exactly at the left
      // edge counts as outside.
      const isBlank = !rooms.some(({ first, last }) => xOf(view, last) > 0 && xOf(view, first) < view.width);
      if (isBlank) this.revealClips(new Set(rooms.map(({ clipId }) => clipId)));
      this.revealPitches();
    }
    this.#opened ||= rooms.length > 0;
    if (rooms.length > 0) seen.add(key);
    // Clears the request in a microtask, after the store's current round of listeners, even where
    // no clip matched it.
    if (fitClip !== null) queueMicrotask(() => usePianoRoll.setState({ fitClip: null }));
  }

  fitClip(clipId: string): void {
    const { cols, rooms, map, noteNames } = this.#scene;
    const place = rooms.findIndex((room) => room.clipId === clipId);
    if (place < 0) return;
    // The clip column holds the place of a note's clip in rooms, not its id.
    const pitches = [...cols.pitch].filter((_, i) => cols.clip[i] === place);
    const pitched = pitches.filter((pitch) => pitch !== UNPITCHED);
    const { instrument } = this.#project.mirror.getRow('tracks', this.#trackId) ?? {};
    // An empty clip gets the instrument's own first range, and one with nothing but unpitched
    // notes gets that single row.
    let range = firstNotes(instrument).range;
    if (pitched.length > 0) range = [Math.min(...pitched), Math.max(...pitched)];
    else if (pitches.length > 0) range = [UNPITCHED, UNPITCHED];
    const { first, last } = rooms[place];
    // The names of a kit's sounds need room.
    const smallestKey = noteNames.size > 0 ? KEYS.height : this.#smallestKey;
    fitRollToRange(map, [first, last], range, smallestKey);
  }

  /** Scrolls to the notes' height where none of them can be seen. */
  revealPitches(): void {
    const { cols, rows } = this.#scene;
    const tops = Array.from(cols.pitch.subarray(0, cols.n), (pitch) => rowTop(rows, pitch)).sort((a, b) => a - b);
    const isSeen = tops.some((top) => top >= 0 && top + rows.keyH <= rows.height);
    // Puts the middle one of the sorted tops at half height. With tops of -300, -200 and -100, a
    // scrollY of 1000 and a height of 400, scrollY becomes 1000 - 200 - 200 = 600.
    if (tops.length > 0 && !isSeen) this.move({ scrollY: rows.scrollY + tops[tops.length >> 1] - rows.height / 2 });
  }

  /** Scrolls until a note can be seen. */
  reveal(id: string): void {
    const rect = this.noteRect(id);
    if (!rect) return;
    const { width, height, originTick, pxPerTick, scrollY } = usePianoRoll.getState();
    const { x, y, w, h } = rect;
    // A long note needs only half a view's width on screen. In a view of 800, a note 2000 wide at
    // 300 stays, as 300 + 400 fits; at 500 it would be moved to 200.
    const dx = x < 0 || x + Math.min(w, width / 2) > width ? x - width * 0.25 : 0;
    const dy = y < 0 || y + h > height ? y - height / 2 : 0;
    if (dx !== 0 || dy !== 0) this.move({ originTick: originTick + dx / pxPerTick, scrollY: scrollY + dy });
  }

  /** Scrolls to the first of these clips, unless one of them shows from its beginning or in half of the view. */
  revealClips(ids: ReadonlySet<string>): void {
    const { view, rooms } = this.#scene;
    const chosen = rooms.filter(({ clipId }) => ids.has(clipId));
    const isSeen = chosen.some(({ first, last }) => {
      const from = xOf(view, first);
      const to = xOf(view, last);
      const shown = Math.min(to, view.width) - Math.max(from, 0);
      // In a view of 800, a clip from 100 to 150 is seen, for it shows whole. One from 700 to 1500
      // is not, as its 100 pixels are less than a quarter of the view.
      return shown >= view.width / 2 || (from >= 0 && shown >= Math.min(to - from, view.width / 4));
    });
    if (chosen.length > 0 && !isSeen) this.move({ originTick: chosen[0].first - 12 / view.pxPerTick });
  }

  revealTick(tick: number): void {
    const { view } = this.#scene;
    const x = xOf(view, tick);
    if (x < 0 || x > view.width - 40) this.move({ originTick: tick - (view.width * 0.25) / view.pxPerTick });
  }

  noteRect(id: string): { x: number; y: number; w: number; h: number } | null {
    const { cols, view, rows } = this.#scene;
    const i = cols.index.get(id);
    if (i === undefined) return null;
    return {
      x: xOf(view, cols.tick[i]),
      y: rowTop(rows, cols.pitch[i]),
      w: noteWidth(view, cols.dur[i]),
      h: rows.keyH,
    };
  }

  zoomAt(factor: number, x = this.#scene.view.width / 2): void {
    const { originTick, pxPerTick } = usePianoRoll.getState();
    // The tick under x has to stay there. From origin 0 at 0.1 pixels per tick, x = 200 is tick
    // 2000; at double zoom the origin becomes 2000 - 200 / 0.2 = 1000.
    const tick = originTick + x / pxPerTick;
    this.move({ pxPerTick: pxPerTick * factor });
    // Reads the zoom back from the store, since the move may have limited it.
    this.move({ originTick: tick - x / usePianoRoll.getState().pxPerTick });
  }

  setKeyHeight(wanted: number, y = this.#scene.rows.height / 2): void {
    const { keyH, scrollY } = usePianoRoll.getState();
    // Counts in rows and fractions of a row, so the same spot of a key stays under y at the height
    // that the store really took.
    const row = (scrollY + y) / keyH;
    this.move({ keyH: wanted });
    this.move({ scrollY: row * usePianoRoll.getState().keyH - y });
  }

  wheel(event: WheelEvent, box: DOMRect): void {
    const { height, originTick, pxPerTick, keyH, scrollY } = usePianoRoll.getState();
    // Wheel deltas come in pixels, lines or pages, depending on the device and browser.
    const scale = event.deltaMode === 1 ? LINE : event.deltaMode === 2 ? height : 1;
    const dx = event.deltaX * scale;
    const dy = event.deltaY * scale;
    if (event.ctrlKey || event.metaKey) {
      // Browsers report a trackpad pinch as a wheel with ctrlKey set. Its deltas are small, so it
      // gets the stronger factor.
      const pinch = event.ctrlKey && !event.metaKey && Math.abs(dy) < 40;
      this.zoomAt(Math.exp(-dy * (pinch ? 0.012 : 0.003)), clamp(event.clientX - box.left, 0, box.width));
    } else if (event.altKey) {
      // Keeps the fractions that whole key heights would lose. From 16, two steps of -5 aim at
      // 16.32 and 16.65, and only the second rounds to 17. If the height was changed elsewhere,
      // the aim no longer matches and is dropped.
      const from = this.#keyAim !== null && Math.round(this.#keyAim) === keyH ? this.#keyAim : keyH;
      this.#keyAim = clamp(from * Math.exp(-dy * 0.004), this.#smallestKey, KEYS.max);
      this.setKeyHeight(this.#keyAim, clamp(event.clientY - box.top, 0, box.height));
    } else {
      const across = dx + (event.shiftKey ? dy : 0);
      this.move({
        originTick: originTick + across / pxPerTick,
        scrollY: event.shiftKey ? scrollY : scrollY + dy,
      });
      if (across !== 0) this.userMoved();
    }
  }

  /** Whoever scrolls during playback looks at something else. */
  userMoved(): void {
    this.#head.follows = false;
  }

  /** Where the playhead is on screen; while the song plays, the view goes on with it. */
  playheadX(mayFollow: boolean): number {
    const head = this.#head;
    const { tick, playing, jumpGen } = this.#project.playhead.read();
    // Starting or stopping playback takes up following again, whatever the user scrolled before.
    if (playing !== head.playing) {
      head.playing = playing;
      head.follows = true;
    }
    const jumped = jumpGen !== head.jumpGen;
    head.jumpGen = jumpGen;
    const { view } = this.#scene;
    const x = xOf(view, tick);
    if (!playing || !mayFollow || view.width <= 0 || !usePianoRoll.getState().follow) return x;
    const isOut = x < 0 || x > view.width;
    // A playhead in view resumes following, so scrolling away holds only as long as the playhead
    // is out of sight.
    if (!isOut) head.follows = true;
    if (!head.follows || !(x >= view.width * FOLLOW_AT || (jumped && isOut) || x < 0)) return x;
    this.move({ originTick: tick - (view.width * FOLLOW_TO) / view.pxPerTick });
    // Reads the scene again, because copyStore puts a new view object there and the one taken
    // above is the old one.
    return xOf(this.#scene.view, tick);
  }

  dispose(): void {
    clearTimeout(this.#saving);
    // Saves at once, since the pending save was just cancelled and would be lost.
    saveRollView(this.#project.path);
  }
}
