/*
 * Draws the pitch curve of a sung track over the piano roll and turns pointer gestures and key
 * commands into edits of its points. A press picks one gesture from the tool, the right to edit
 * and what lies below the pointer; moves feed that gesture, and the release hands the result to
 * the track's PitchPoints or to a selection. Painting goes through #placed, which settles the
 * points for the frame in #shownNow before the curve is sampled from them. The selection lives in
 * useVocalEditor and the view in usePianoRoll, so the methods read them from there rather than
 * keep copies.
 */
import { type ControlPointRow, snapStep, valueAtTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { followDrag } from '../../../kit/drag/index.ts';
import { signatureOf, type TrailPoint } from '../../automation/model/index.ts';
import { type CanvasPainter, createPainter, createPaletteSource, musicFrames } from '../../canvas/index.ts';
import type { PianoRollController } from '../../roll/controller.ts';
import { rollController } from '../../roll/current.ts';
import { hitNote, rowTop, tickAtX, xOf } from '../../roll/geometry.ts';
import { canEditProject } from '../../session/index.ts';
import { rollTimeline, usePianoRoll, useVocalEditor } from '../../state/index.ts';
import { isUnnamed } from './bends.ts';
import { curveAt, loadPitchCurve, usePitchCurve } from './curve.ts';
import { paintPitch } from './paint.ts';
import { type PitchPoints, pitchPoints, tenth, withinReach } from './points.ts';
import { noteSpanAt, scorePitchAt } from './score.ts';

interface Place {
  x: number;
  y: number;
}

/** A place that stays on the notes while the view scrolls. */
interface Spot {
  tick: number;
  cents: number;
}

/**
 * In a draw, stroke is the raw path to paint, while trail holds offsets from the notes and so gets
 * no entry in a rest. In a move, ids and base are fixed at the press and only the target spot
 * changes.
 */
type Gesture =
  | { kind: 'draw'; trail: TrailPoint[]; stroke: Spot[] }
  | { kind: 'erase'; hits: Set<string>; last: Spot }
  | { kind: 'move'; ids: ReadonlySet<string>; base: string; from: Spot; to: Spot }
  | { kind: 'box'; from: Spot; to: Spot; add: boolean };

type Shown = Record<'relative' | 'absolute', readonly ControlPointRow[]>;

/**
 * Pixels; a point exactly 7 away can still be hit.
 */
const HIT = 7;
/**
 * A box under 3 pixels in both directions counts as a click.
 */
const CLICK = 3;
/**
 * Pixels between two tests of an eraser stroke. It is below HIT, so the tested circles overlap.
 */
const ERASE_STEP = 4;
const DEBUG_STEP = 8;

const yOfCents = (cents: number) => {
  const { keyH, scrollY } = usePianoRoll.getState();
  return rowTop({ keyH, scrollY }, cents / 100) + keyH / 2;
};
/**
 * Takes back what yOfCents does. With keyH 20 and scrollY 0, y 1350 gives 127.5 - 67.5 = 60, so
 * 6000 cents; y 1340 lies half a key higher and gives 6050.
 */
const centsAtY = (y: number) => {
  const { keyH, scrollY } = usePianoRoll.getState();
  return (127.5 - (y + scrollY) / keyH) * 100;
};

let current: PitchCurveEditor | null = null;
/** The one over the roll that shows. */
export const pitchEditor = (): PitchCurveEditor | null => current;

/**
 * Makes a new set on each call. The subscription in the constructor and the check in #double
 * notice a change of selection by the object, not by its contents.
 */
const select = (ids: Iterable<string>) => {
  useVocalEditor.setState({ pitchSel: new Set(ids) });
  musicFrames.invalidateGroup('roll');
};

/** Shows and changes the pitch of a sung track on top of its notes. */
export class PitchCurveEditor {
  readonly #canvas: HTMLCanvasElement;
  readonly #project: ProjectClient;
  readonly #painter: CanvasPainter;
  readonly #ends: (() => void)[];
  #drag: Gesture | null = null;
  /** One reading for all of a frame. */
  #shownNow: Shown = { relative: [], absolute: [] };

  constructor(canvas: HTMLCanvasElement, project: ProjectClient, probes: HTMLElement) {
    this.#canvas = canvas;
    this.#project = project;
    const palette = createPaletteSource(probes);
    // The picture's points are worked out before paintPitch runs, and #placed fills #shownNow on
    // the way. curveAt reads that field, so it must not be called ahead of them.
    this.#painter = createPainter(canvas, 'roll', (painter) =>
      paintPitch(painter, {
        pal: palette.get(),
        points: this.#placed(),
        selected: useVocalEditor.getState().pitchSel,
        curveAt: (x) => this.#sounding(tickAtX(this.#view, x)),
        modelAt: (x) => this.#model(tickAtX(this.#view, x)),
        yOfCents,
        stroke: this.#drag?.kind === 'draw' ? this.#drag.stroke.map(this.#placeOf) : null,
        box: this.#drag?.kind === 'box' ? this.#box(this.#drag) : null,
      }),
    );
    const measure = () => this.#painter.resize(canvas.clientWidth, canvas.clientHeight);
    const observer = new ResizeObserver(measure);
    observer.observe(canvas);
    // Gives the painter a size at once, without waiting for the observer's first report.
    measure();
    const listening = new AbortController();
    const { signal } = listening;
    // These listeners sit on the canvas itself, so they still run although the same events are
    // stopped from reaching the elements around it.
    canvas.addEventListener('pointerdown', (event) => this.#down(event), { signal });
    canvas.addEventListener('dblclick', (event) => this.#double(this.#at(event)), { signal });
    // The notes below are not what the pointer is on.
    for (const type of ['pointerdown', 'pointermove', 'pointerup', 'dblclick'])
      canvas.addEventListener(type, (event) => event.stopPropagation(), { signal });
    // From tick 960, a width of 800 pixels at 0.5 pixels per tick shows the ticks 960 to 2560.
    const visible = () => {
      const { originTick, width, pxPerTick } = usePianoRoll.getState();
      return [originTick, originTick + width / pxPerTick] as const;
    };
    // Run in this order by dispose. The painter goes last, after the subscriptions, the observer
    // and the listeners that could still ask it to draw or resize.
    this.#ends = [
      loadPitchCurve(project, () => this.#roll?.trackId ?? null, visible),
      useVocalEditor.subscribe((now, before) => now.pitchSel !== before.pitchSel && this.#painter.invalidate()),
      palette.subscribe(() => this.#painter.invalidate()),
      () => palette.dispose(),
      () => observer.disconnect(),
      () => listening.abort(),
      () => this.#painter.dispose(),
    ];
    current = this;
  }

  /**
   * A roll that is not vocal counts as none. #points is null then, so a press on the canvas does
   * nothing.
   */
  get #roll(): PianoRollController | null {
    const roll = rollController();
    return roll?.isVocal ? roll : null;
  }

  get #view() {
    return rollTimeline(usePianoRoll.getState());
  }

  get #points(): PitchPoints | null {
    const roll = this.#roll;
    return roll && pitchPoints(this.#project, roll.trackId);
  }

  dispose(): void {
    for (const end of this.#ends) end();
    // A newer editor may have taken the place already, and it must stay reachable.
    if (current === this) current = null;
  }

  #score(tick: number): number | undefined {
    const cols = this.#roll?.cols;
    return cols && scorePitchAt(cols, tick);
  }

  #noteAt = (tick: number) => {
    const cols = this.#roll?.cols;
    return cols && noteSpanAt(cols, tick);
  };

  /**
   * The loaded curve can belong to another track than the one on show, so the tracks are compared
   * first. Its values are semitones: 60.5 becomes 6050 cents.
   */
  #model(tick: number): number | undefined {
    const { curve } = usePitchCurve.getState();
    const semitones = curve && curve.track === this.#roll?.trackId ? curveAt(curve, tick) : undefined;
    return semitones === undefined ? undefined : semitones * 100;
  }

  /** The points as they are shown: also those that are just being moved. */
  #shown(): Shown {
    const points = this.#points;
    if (!points) return { relative: [], absolute: [] };
    const drag = this.#drag;
    // A move is previewed through the same moved() as the final edit, so its limits already show
    // during the drag. Points swept by the eraser stay in the picture until the release.
    if (drag?.kind !== 'move') return points.split();
    return points.split(points.moved(drag.ids, ...this.#way(drag)));
  }

  #sounding(tick: number): number | undefined {
    const { relative, absolute } = this.#shownNow;
    // An absolute point wins over the model, and the model over the score; the relative offset is
    // added to whichever was found. A model at 6010 with an offset of 50 sounds at 6060. Without a
    // base the result is undefined, even where an offset exists.
    const base = valueAtTick(absolute, tick) ?? this.#model(tick) ?? this.#score(tick);
    return base === undefined ? undefined : base + (valueAtTick(relative, tick) ?? 0);
  }

  #placed() {
    this.#shownNow = this.#shown();
    const { relative, absolute } = this.#shownNow;
    // Absolute values are pitches already, so nothing is added. Relative ones need the note at
    // their tick: 50 over a note at 6000 stands at 6050, and where no pitch is written y stays
    // undefined.
    const place = (point: ControlPointRow, abs: boolean) => {
      const score = abs ? 0 : this.#score(point.tick);
      const y = score === undefined ? undefined : yOfCents(score + point.value);
      return { ...point, abs, x: xOf(this.#view, point.tick), y };
    };
    return [...relative.map((point) => place(point, false)), ...absolute.map((point) => place(point, true))];
  }

  #hit({ x, y }: Place): string | undefined {
    let nearest = HIT;
    let found: string | undefined;
    // The limit shrinks to the nearest point so far. An equal distance replaces the earlier find,
    // so an absolute point wins over a relative one at the same place.
    for (const point of this.#placed()) {
      const distance = point.y === undefined ? Number.POSITIVE_INFINITY : Math.hypot(point.x - x, point.y - y);
      if (distance > nearest || isUnnamed(point)) continue;
      nearest = distance;
      found = point.id;
    }
    return found;
  }

  /** What a stroke at a place says of the note below it. */
  #drawn({ x, y }: Place): TrailPoint[] {
    const tick = tickAtX(this.#view, x);
    const score = this.#score(tick);
    // A pointer at 6130 over a note at 6000 gives 130. Without a written pitch there is nothing to
    // measure from, and the empty list lets a stroke run across a rest without adding points.
    return score === undefined ? [] : [{ tick, value: withinReach(centsAtY(y) - score) }];
  }

  /** How far a drag goes, in ticks and cents. */
  #way({ from, to }: Gesture & { kind: 'move' }): [number, number] {
    return [to.tick - from.tick, to.cents - from.cents];
  }

  #at({ clientX, clientY }: MouseEvent): Place {
    const { left, top } = this.#canvas.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  }

  #spotAt = ({ x, y }: Place): Spot => ({ tick: tickAtX(this.#view, x), cents: centsAtY(y) });
  #placeOf = ({ tick, cents }: Spot): Place => ({ x: xOf(this.#view, tick), y: yOfCents(cents) });

  #box({ from, to }: Gesture & { kind: 'box' }) {
    const { x: x0, y: y0 } = this.#placeOf(from);
    const { x: x1, y: y1 } = this.#placeOf(to);
    return { x0, y0, x1, y1 };
  }

  #down(event: PointerEvent): void {
    const roll = this.#roll;
    const points = this.#points;
    if (event.button !== 0 || !roll || !points) return;
    event.preventDefault();
    roll.takeKeyboard();
    const { tool } = usePianoRoll.getState();
    const at = this.#at(event);
    const spot = this.#spotAt(at);
    const { shiftKey } = event;
    const hit = this.#hit(at);
    // Without the right to edit, the pencil, the eraser and a press on a point all fall through to
    // the box, so points can still be selected.
    if (tool === 'pencil' && canEditProject()) this.#drag = { kind: 'draw', trail: this.#drawn(at), stroke: [spot] };
    else if (tool === 'eraser' && canEditProject())
      this.#drag = { kind: 'erase', hits: new Set(hit === undefined ? [] : [hit]), last: spot };
    else if (hit !== undefined && canEditProject()) {
      const { pitchSel } = useVocalEditor.getState();
      // A point that is already selected leaves the selection alone, so several can be dragged
      // together. Otherwise Shift adds the point, and without Shift it stands alone.
      if (!pitchSel.has(hit)) select(shiftKey ? [...pitchSel, hit] : [hit]);
      // Read again, since select has put another set in the store.
      const ids = useVocalEditor.getState().pitchSel;
      // The signature is taken before anything moves and goes to points.move at the release,
      // together with these ids.
      this.#drag = { kind: 'move', ids, base: signatureOf(points.all(), ids), from: spot, to: spot };
    } else this.#drag = { kind: 'box', from: spot, to: spot, add: shiftKey };
    // Nothing is sent while the drag goes on. The release leads to #up, and a cancel just forgets
    // the gesture.
    followDrag(event, {
      element: this.#canvas,
      scroll: roll,
      move: (moved) => this.#move(moved),
      done: (last) => this.#up(this.#at(last)),
      cancel: () => {
        this.#drag = null;
        this.#painter.invalidate();
      },
    });
    this.#painter.invalidate();
  }

  #move(event: PointerEvent): void {
    const drag = this.#drag;
    if (!drag) return;
    const at = this.#at(event);
    const spot = this.#spotAt(at);
    if (drag.kind === 'move') {
      const from = this.#placeOf(drag.from);
      // Compared in pixels, as ticks and cents have no common scale. With Shift, 30 across and 10
      // down keeps the starting cents; equal distances count as vertical and keep the tick.
      const isAcross = Math.abs(at.x - from.x) > Math.abs(at.y - from.y);
      const along = isAcross ? { cents: drag.from.cents } : { tick: drag.from.tick };
      drag.to = event.shiftKey ? { ...spot, ...along } : spot;
    } else if (drag.kind === 'box') drag.to = spot;
    else if (drag.kind === 'draw') {
      drag.trail.push(...this.#drawn(at));
      drag.stroke.push(spot);
    } else this.#erase(drag, at);
    this.#painter.invalidate();
  }

  #erase(drag: Gesture & { kind: 'erase' }, to: Place): void {
    const { hits } = drag;
    const last = this.#placeOf(drag.last);
    // A move of 10 pixels gives ceil(2.5) = 3 tests, at one third, two thirds and the end. One
    // test is made even when the pointer has not moved.
    const steps = Math.max(1, Math.ceil(Math.hypot(to.x - last.x, to.y - last.y) / ERASE_STEP));
    for (let step = 1; step <= steps; step++) {
      const share = step / steps;
      const hit = this.#hit({ x: last.x + (to.x - last.x) * share, y: last.y + (to.y - last.y) * share });
      if (hit !== undefined) hits.add(hit);
    }
    // Kept as a spot, so scrolling before the next move does not shift where the sweep goes on.
    drag.last = this.#spotAt(to);
  }

  #up(at: Place): void {
    const drag = this.#drag;
    const points = this.#points;
    // Cleared before the early return, so the gesture is over even when the track has gone.
    this.#drag = null;
    this.#painter.invalidate();
    if (!drag || !points) return;
    if (drag.kind === 'move') {
      const from = this.#placeOf(drag.from);
      const to = this.#placeOf(drag.to);
      // Below one pixel both ways this was a click on a point. #down has dealt with the selection
      // already, so no edit is sent.
      if (Math.abs(to.x - from.x) >= 1 || Math.abs(to.y - from.y) >= 1)
        points.move(drag.ids, ...this.#way(drag), drag.base);
    } else if (drag.kind === 'draw') points.draw(drag.trail, this.#noteAt);
    else if (drag.kind === 'erase') {
      // The last stretch up to the release is swept before the hits are removed as one edit.
      this.#erase(drag, at);
      points.remove(drag.hits);
    } else {
      const { x0, y0, x1, y1 } = this.#box(drag);
      if (Math.abs(x1 - x0) < CLICK && Math.abs(y1 - y0) < CLICK) this.#click(drag);
      else this.#selectBox(drag);
    }
  }

  /** A click that meets no point is meant for the notes. */
  #click({ from, add }: Gesture & { kind: 'box' }): void {
    const roll = this.#roll;
    if (!roll) return;
    // The pitch selection goes even with Shift, which keeps the chosen notes only.
    select([]);
    const { cols, view, rows, mask, selected } = roll.ctx();
    const { x, y } = this.#placeOf(from);
    const hit = hitNote(cols, view, rows, x, y, mask);
    const kept = add ? selected : [];
    roll.select(hit.kind === 'note' ? [...kept, cols.id[hit.i]] : kept);
  }

  #selectBox(drag: Gesture & { kind: 'box' }): void {
    const { x0, y0, x1, y1 } = this.#box(drag);
    // A drag may go up or to the left, so the corners are put in order first. Points on the edges
    // count as inside.
    const [left, right] = x0 < x1 ? [x0, x1] : [x1, x0];
    const [top, bottom] = y0 < y1 ? [y0, y1] : [y1, y0];
    const inside = this.#placed().filter(
      (point) =>
        !isUnnamed(point) &&
        point.y !== undefined &&
        point.x >= left &&
        point.x <= right &&
        point.y >= top &&
        point.y <= bottom,
    );
    select([...(drag.add ? useVocalEditor.getState().pitchSel : []), ...inside.map(({ id }) => id)]);
  }

  /** Takes a point away, or sets one. The pencil's own clicks do that already. */
  #double(at: Place): void {
    const points = this.#points;
    if (!points || !canEditProject() || usePianoRoll.getState().tool !== 'pointer') return;
    const hit = this.#hit(at);
    if (hit !== undefined) {
      points.remove([hit]);
      return;
    }
    // A place left of the song's start is brought to tick 0.
    const [drawn] = this.#drawn({ ...at, x: Math.max(at.x, xOf(this.#view, 0)) });
    if (!drawn) return;
    // PitchPoints.add rounds the tick in the same way, so the new point can be found by it
    // afterwards.
    const tick = Math.round(drawn.tick);
    const note = this.#noteAt(tick);
    if (!note) return;
    // The set itself is kept for comparison. A later call of select gives another object, even for
    // the same points.
    const before = useVocalEditor.getState().pitchSel;
    void points.add(drawn, note).then(() => {
      // The keys go on with the new point, unless somebody has chosen others meanwhile.
      const made = points.split().relative.flatMap((point) => (point.tick === tick ? point.id : []));
      if (useVocalEditor.getState().pitchSel === before) select(made);
    });
  }

  // Keys

  selectAll(): void {
    // Takes in the relative lane only; absolute points have to be picked by hand or with a box.
    select((this.#points?.split().relative ?? []).flatMap((point) => (isUnnamed(point) ? [] : point.id)));
  }

  deleteSelected(): void {
    // The ids must be read before the next line empties the selection.
    this.#points?.remove(useVocalEditor.getState().pitchSel);
    select([]);
  }

  /** Steps of the roll's grid, and cents. */
  nudge(steps: number, cents: number): void {
    const { pitchSel } = useVocalEditor.getState();
    const points = this.#points;
    const roll = this.#roll;
    const first = points?.all().find(({ id }) => pitchSel.has(id));
    if (!points || !roll || !first || !canEditProject()) return;
    // The first selected point decides how wide a grid step is, and the whole selection gets that
    // one shift. A change of cents alone does not ask the grid.
    const ticks = steps === 0 ? 0 : steps * snapStep(first.tick, roll.model.barMap, this.#view, 'smart');
    points.move(pitchSel, ticks, cents);
  }

  /** Goes from the selected point to its neighbour. */
  step(by: 1 | -1): boolean {
    const { pitchSel } = useVocalEditor.getState();
    const relative = this.#points?.split().relative ?? [];
    const chosen = relative.flatMap(({ id }, at) => (pitchSel.has(id) ? at : []));
    // Goes forward from the last chosen point or back from the first: with indexes 2 and 4 chosen,
    // to 5 or to 1. With none chosen the index is negative and finds nothing.
    const next = relative[(by > 0 ? (chosen.at(-1) ?? -2) : (chosen[0] ?? -2)) + by];
    if (chosen.length === 0) return false;
    if (next && !isUnnamed(next)) select([next.id]);
    // Also true at either end of the lane, where the selection stays as it is.
    return true;
  }

  /** What is drawn, for tests and for looking into a fault. */
  debug = () => {
    const { curve } = usePitchCurve.getState();
    const track = this.#roll?.trackId ?? null;
    // Must come before the sampling below, since it refreshes #shownNow for #sounding.
    const points = this.#placed();
    // A painter 20 pixels wide is sampled at 0, 8 and 16.
    const places = Array.from({ length: Math.floor(this.#painter.width / DEBUG_STEP) + 1 }, (_, at) => at * DEBUG_STEP);
    const sample = (valueAt: (tick: number) => number | undefined) =>
      places.flatMap((x) => {
        const cents = valueAt(tickAtX(this.#view, x));
        return cents === undefined ? [] : { x, cents: tenth(cents) };
      });
    return {
      track,
      lane: points.find(({ abs }) => !abs)?.laneId ?? null,
      points,
      curve: sample((tick) => this.#sounding(tick)),
      model: sample((tick) => this.#model(tick)),
      selected: [...useVocalEditor.getState().pitchSel],
      gesture: this.#drag?.kind ?? null,
      info: curve?.track === track ? curve : null,
    };
  };
}
