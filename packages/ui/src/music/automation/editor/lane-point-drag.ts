/*
 * Turns presses, drags and keys on one automation lane into edits. down chooses a gesture, move
 * updates it, and up clears it and sends its result through LaneChanges; in between, points()
 * works out a preview, so the song is untouched until the button is released. Selection, tool and
 * active lane sit in a store shared by the lanes, so each editor compares the stored ref with its
 * own. Editors stay findable by ref from construction until dispose.
 */
import { tx } from '@lumivane/core/i18n';
import {
  type AutomationTarget,
  type BarMap,
  type ControlPointRow,
  snapStep,
  snapTick,
  type TimelineView,
  valueAtTick,
} from '@lumivane/core/music';
import { isMac } from '../../../kit/shortcuts/index.ts';
import { canEditProject } from '../../session/index.ts';
import { type LaneRef, type LaneTool, useAutomationLanes } from '../../state/index.ts';
import {
  addPointEdit,
  afterEdit,
  deletePointsEdit,
  type LaneEdit,
  type LaneSpec,
  lineEdit,
  movedPoints,
  type PointsMove,
  pointsLabel,
  shiftLimits,
  signatureOf,
  strokeEdit,
  type TrailPoint,
} from '../model/index.ts';
import { hitPoint, type LaneBox, tickOfX, usableHeight, valueOfY, xOfTick } from './geometry.ts';
import { LaneChanges } from './lane-changes.ts';

/**
 * What the editor asks of its lane. View, height and spec are functions because they can change in
 * the middle of a gesture. read is handed on without its object, so it must not rely on `this`.
 */
export interface LaneHost {
  ref: LaneRef;
  target(): AutomationTarget | undefined;
  spec(): LaneSpec;
  view(): TimelineView;
  height(): number;
  barMap(): BarMap;
  /** The lane's points in the song. */
  read(): readonly ControlPointRow[];
  invalidate(): void;
  /** What the undo history calls an edit here. */
  label?(usual: string): string;
}

/**
 * Pixels of travel below which a press is a click.
 */
const CLICK = 3;
/**
 * With Shift, the travel in pixels before a direction is chosen.
 */
const LOCK_AFTER = 4;
/**
 * The eraser tests places at most this many pixels apart, less than the reach of hitPoint, so no
 * point on its path is skipped.
 */
const ERASER_STEP = 4;
/** In pixels: who begins a stroke so near to a line of the grid means that line. */
const BESIDE = 4;
/** Drawn points are this far apart, in pixels. */
const DRAWN_APART = 6;

interface Place {
  x: number;
  y: number;
}

/** A place that stays on the lane while the view scrolls. */
interface Spot {
  tick: number;
  y: number;
}

/**
 * What the held button is doing. `base` is the signature of the points at the press; LaneChanges
 * refuses the move if they have become others by the time of release.
 */
type Gesture =
  | {
      kind: 'move';
      grab: ControlPointRow;
      sel: ReadonlySet<string>;
      base: string;
      from: Spot;
      at: Spot;
      free: boolean;
      shift: boolean;
      /**
       * A Shift press on a selected point takes it out of the selection only on release without a
       * drag, so that the group can still be dragged by it.
       */
      toggleOff: boolean;
    }
  | { kind: 'offset'; ids: ReadonlySet<string>; base: string; from: Spot; at: Spot; scale: boolean }
  | { kind: 'range'; t0: number; t1: number; add: boolean; moved: boolean }
  | { kind: 'draw'; trail: TrailPoint[]; moved: boolean }
  | { kind: 'line'; a: TrailPoint; b: TrailPoint }
  | { kind: 'erase'; ids: Set<string>; at: Spot };

const NONE: ReadonlySet<string> = new Set();
/** Ctrl lifts the grid; on a Mac, Ctrl and a press are the menu's. */
const isFree = (event: PointerEvent) => (isMac() ? event.metaKey : event.ctrlKey);

const editors = new Set<LanePointDrag>();
const sameLane = (a: LaneRef, b: LaneRef) => a.where === b.where && a.key === b.key;

/**
 * Undefined also when the active lane has no live editor.
 */
export function activeEditor(): LanePointDrag | undefined {
  const { active } = useAutomationLanes.getState();
  return active ? editorOf(active) : undefined;
}
export const editorOf = (ref: LaneRef): LanePointDrag | undefined => [...editors].find((one) => sameLane(one.ref, ref));

/** Turns the pointer and the keys on one lane into edits. */
export class LanePointDrag {
  readonly #host: LaneHost;
  readonly #changes: LaneChanges;
  #drag: Gesture | null = null;

  constructor(host: LaneHost) {
    this.#host = host;
    this.#changes = new LaneChanges(host.read, () => this.#settled());
    editors.add(this);
  }

  get ref(): LaneRef {
    return this.#host.ref;
  }

  get dragging(): boolean {
    return this.#drag !== null;
  }

  get target(): AutomationTarget | undefined {
    return this.#host.target();
  }

  get spec(): LaneSpec {
    return this.#host.spec();
  }

  get box(): LaneBox {
    return { view: this.#host.view(), height: this.#host.height(), spec: this.spec };
  }

  get canEdit(): boolean {
    return this.target !== undefined && canEditProject();
  }

  dispose(): void {
    this.cancel();
    editors.delete(this);
  }

  /** The lane as the user sees it: with what is under the pointer and on its way. */
  points(): readonly ControlPointRow[] {
    // Builds on edits still on their way, not on the song alone, so a new gesture continues from
    // what is seen.
    const points = this.#changes.points();
    const drag = this.#drag;
    if (!drag || drag.kind === 'range') return points;
    if (drag.kind === 'move') return movedPoints(this.spec, points, drag.sel, this.#moveDelta(drag));
    if (drag.kind === 'offset') return movedPoints(this.spec, points, drag.ids, this.#offsetDelta(drag));
    const edit = this.#drawnEdit(drag);
    return edit ? afterEdit(points, edit) : points;
  }

  selIds(): ReadonlySet<string> {
    const { sel } = useAutomationLanes.getState();
    // The store holds one selection for all lanes; for any other lane this one has none.
    return sel && sameLane(sel.ref, this.ref) ? sel.ids : NONE;
  }

  /** The selected stretch, also while it is drawn. */
  selRange(): [number, number] | null {
    // Until the pointer has moved, the earlier range keeps showing.
    if (this.#drag?.kind === 'range' && this.#drag.moved) {
      const { t0, t1 } = this.#drag;
      return [Math.min(t0, t1), Math.max(t0, t1)];
    }
    const { sel } = useAutomationLanes.getState();
    return sel && sameLane(sel.ref, this.ref) ? sel.range : null;
  }

  /**
   * Replaces the selection whichever lane had it. A range without points is still a selection;
   * with neither, the store gets null.
   */
  setSel(ids: ReadonlySet<string>, range: [number, number] | null = null): void {
    const sel = ids.size > 0 || range ? { ref: this.ref, ids, range } : null;
    useAutomationLanes.setState({ sel });
    this.#host.invalidate();
  }

  activate(): void {
    const { active } = useAutomationLanes.getState();
    if (!active || !sameLane(active, this.ref)) useAutomationLanes.setState({ active: this.ref });
  }

  /** Tells whether a gesture began. */
  down(event: PointerEvent, at: Place): boolean {
    // Comes before the check of the button, so a right press makes the lane active too.
    this.activate();
    if (event.button !== 0) return false;
    const tool: LaneTool = useAutomationLanes.getState().tool;
    const { box } = this;
    const points = this.#changes.points();
    const hit = hitPoint(box, points, at.x, at.y);
    // Without the right to edit, the pointer can still select a point, but no gesture begins.
    if (!this.canEdit) {
      if (tool === 'pointer' && hit) this.setSel(new Set([hit.id]));
      return false;
    }
    const tick = tickOfX(box.view, at.x);
    const value = valueOfY(box, at.y);
    const spot = { tick, y: at.y };
    const { shiftKey: shift } = event;
    // Only gathers points; they are deleted together on release.
    if (tool === 'eraser') this.#drag = { kind: 'erase', ids: new Set(hit ? [hit.id] : []), at: spot };
    else if (hit && tool !== 'line') {
      const known = this.selIds().has(hit.id);
      // A point outside the selection replaces it, or joins it with Shift. Pressing a selected
      // point changes nothing, so the whole group can be dragged.
      if (!known) this.setSel(new Set([...(shift ? this.selIds() : []), hit.id]));
      // Read again, as the line above may have changed it.
      const sel = this.selIds();
      const base = signatureOf(points, sel);
      const free = isFree(event);
      this.#drag = { kind: 'move', grab: hit, sel, base, from: spot, at: spot, free, shift, toggleOff: shift && known };
    } else if (tool === 'pencil')
      this.#drag = { kind: 'draw', trail: [{ tick: this.#besideGrid(tick, event), value }], moved: false };
    else if (tool === 'line') {
      const a = { tick: this.#snap(tick, event), value };
      this.#drag = { kind: 'line', a, b: a };
    } else this.#drag = this.#pressEmpty(event, spot);
    this.#host.invalidate();
    return true;
  }

  move(event: PointerEvent, at: Place): void {
    const drag = this.#drag;
    if (!drag) return;
    const { box } = this;
    const tick = tickOfX(box.view, at.x);
    const value = valueOfY(box, at.y);
    const spot = { tick, y: at.y };
    // The grid can be lifted or brought back during the drag, while Shift counts as it was at the
    // press.
    if (drag.kind === 'move') Object.assign(drag, { at: spot, free: isFree(event) });
    else if (drag.kind === 'offset') Object.assign(drag, { at: spot, scale: event.altKey });
    else if (drag.kind === 'line') drag.b = { tick: this.#snap(tick, event), value };
    else if (drag.kind === 'draw') {
      // Only the first place of a stroke is drawn to the grid; the rest stay as drawn.
      drag.trail.push({ tick, value });
      drag.moved = true;
    } else if (drag.kind === 'range') {
      const t1 = this.#snap(tick, event);
      drag.moved ||= t1 !== drag.t1;
      drag.t1 = t1;
    } else this.#erase(drag, spot);
    this.#host.invalidate();
  }

  up(): void {
    const drag = this.#drag;
    if (!drag) return;
    // Cleared before the edit is handed on, or a redraw would add the gesture to points that
    // already contain it.
    this.#drag = null;
    this.#host.invalidate();
    if (drag.kind === 'range') this.#selectRange(drag);
    else if (drag.kind === 'move') this.#endMove(drag);
    else if (drag.kind === 'offset') this.movePoints(drag.ids, this.#offsetDelta(drag), drag.base);
    else this.commit(this.#drawnEdit(drag));
  }

  /**
   * Nothing has been sent yet, so dropping the gesture is enough. A selection made by the press
   * stays.
   */
  cancel(): void {
    if (!this.#drag) return;
    this.#drag = null;
    this.#host.invalidate();
  }

  /** A double click sets a point, or takes one away. */
  dbl({ x, y }: Place): void {
    const { target, box, spec } = this;
    // The other tools already edit on a single press.
    if (!target || !this.canEdit || useAutomationLanes.getState().tool !== 'pointer') return;
    const hit = hitPoint(box, this.#changes.points(), x, y);
    if (hit) this.commit(deletePointsEdit([hit.id]));
    else this.commit(addPointEdit(target, spec, { tick: tickOfX(box.view, x), value: valueOfY(box, y) }));
  }

  /** Before a menu opens at a place: what it acts on. */
  selectAt({ x, y }: Place): void {
    this.activate();
    const hit = hitPoint(this.box, this.#changes.points(), x, y);
    // A point within the selection keeps the whole of it for the menu, and so does an empty place.
    if (hit && !this.selIds().has(hit.id)) this.setSel(new Set([hit.id]));
  }

  selectAll(): void {
    this.setSel(new Set(this.#changes.points().map(({ id }) => id)));
  }

  /**
   * Goes on from the outer end of the selection: with points 2 and 3 selected, forward gives 4 and
   * back gives 1. With none selected, it takes the nearest point at the playhead or beyond it in
   * that direction.
   */
  keySelect(direction: 1 | -1, playhead: number): void {
    const points = this.#changes.points();
    const selected = this.selIds();
    const at =
      direction > 0
        ? points.findLastIndex(({ id }) => selected.has(id))
        : points.findIndex(({ id }) => selected.has(id));
    const nearest =
      direction > 0
        ? points.findIndex(({ tick }) => tick >= playhead)
        : points.findLastIndex(({ tick }) => tick <= playhead);
    const next = points[at < 0 ? nearest : at + direction];
    // Past the first or last point there is no next, and the selection stays.
    if (next) this.setSel(new Set([next.id]));
  }

  keyAdd(playhead: number): void {
    const { target, spec } = this;
    if (!target || !this.canEdit) return;
    // Takes the curve's own value at the playhead, and the default where the lane gives none.
    const value = valueAtTick(this.#changes.points(), playhead) ?? spec.default;
    this.commit(addPointEdit(target, spec, { tick: playhead, value }));
  }

  /** One step of the grid, or some way up or down as a share of the lane's height. */
  keyNudge(direction: -1 | 0 | 1, value: number): void {
    const selected = this.selIds();
    // The first selected point sets the size of the grid step for the whole group.
    const first = this.#changes.points().find(({ id }) => selected.has(id));
    if (!first || !this.canEdit) return;
    const step =
      direction === 0 ? 0 : Math.round(snapStep(first.tick, this.#host.barMap(), this.#host.view(), 'smart'));
    this.movePoints(selected, { ticks: this.#limited(selected, direction * step), value });
  }

  deleteSelected(label?: string): void {
    const ids = [...this.selIds()];
    if (ids.length === 0 || !this.canEdit) return;
    const edit = deletePointsEdit(ids);
    this.commit(label === undefined ? edit : { ...edit, label });
  }

  /** `base` is how the points were when a gesture took hold of them. */
  movePoints(ids: ReadonlySet<string>, by: PointsMove, base?: string): void {
    const points = this.#changes.points();
    const to = movedPoints(this.spec, points, ids, by);
    // Compares by identity and position, so movedPoints has to return unmoved points as the same
    // objects for an empty move to be dropped here.
    if (to.every((point, index) => point === points[index])) return;
    void this.#changes.move(ids, to, this.#label(pointsLabel(by)), base);
    this.#host.invalidate();
  }

  /** Gives the selected points one value; without any, sets a point at the playhead. */
  setValue(value: number, playhead: number): void {
    const { target, spec } = this;
    const ids = this.selIds();
    if (!target || !this.canEdit) return;
    if (ids.size === 0) {
      this.commit(addPointEdit(target, spec, { tick: playhead, value }));
      return;
    }
    // Brought to a value the lane accepts before the move, which sends values as they are given.
    const exact = spec.normalize(value);
    const to = this.#changes.points().map((point) => (ids.has(point.id) ? { ...point, value: exact } : point));
    void this.#changes.move(ids, to, this.#label(tx('上下拉')));
    this.#host.invalidate();
  }

  commit(edit: LaneEdit | undefined): void {
    if (!edit) return;
    const points = this.#changes.points();
    // Worked out from what the lane shows, so earlier edits still waiting remain visible.
    const shown = afterEdit(points, edit);
    const [command] = edit.commands;
    // The guard for sending again: the points in the stretch to be replaced, without its end tick,
    // or those to be deleted. Any other command depends on no point and gives an empty list. Only
    // the edit's first command is looked at.
    const touched = (now: readonly ControlPointRow[]) => {
      if (command.cmd === 'replaceLaneRange')
        return now.filter(({ tick }) => tick >= command.startTick && tick < command.endTick);
      return command.cmd === 'deletePoints' ? now.filter(({ id }) => command.pointIds.includes(id)) : [];
    };
    void this.#changes.change({ ...edit, label: this.#label(edit.label) }, touched, shown);
    this.#host.invalidate();
  }

  #label = (usual: string) => this.#host.label?.(usual) ?? usual;

  /** A stroke that began a hair behind the beat would let through how loud the fader stands. */
  #besideGrid(tick: number, event: PointerEvent): number {
    const line = this.#snap(tick, event);
    return Math.abs(line - tick) * this.#host.view().pxPerTick <= BESIDE ? line : tick;
  }

  #snap(tick: number, event: PointerEvent): number {
    return snapTick(tick, this.#host.barMap(), this.#host.view(), isFree(event) ? 'off' : 'smart');
  }

  /**
   * Limits the group as a whole, so distances within it stay: with limits of -100 and 240, a wish
   * for 480 ticks becomes 240.
   */
  #limited(ids: ReadonlySet<string>, ticks: number): number {
    const [least, most] = shiftLimits(this.#changes.points(), ids);
    return Math.min(Math.max(ticks, least), most);
  }

  /** On an empty place: takes hold of the selected stretch, or begins a new one. */
  #pressEmpty(event: PointerEvent, at: Spot): Gesture {
    const { tick } = at;
    const range = this.selRange();
    const points = this.#changes.points();
    // The end tick is outside, as in #selectRange.
    if (range && tick >= range[0] && tick < range[1]) {
      // Takes what lies in the stretch now, whichever points are selected. If it is empty, a new
      // range begins.
      const inside = points.filter((point) => point.tick >= range[0] && point.tick < range[1]);
      const ids = new Set(inside.map(({ id }) => id));
      if (ids.size > 0)
        return { kind: 'offset', ids, base: signatureOf(points, ids), from: at, at, scale: event.altKey };
    }
    const t0 = this.#snap(tick, event);
    return { kind: 'range', t0, t1: t0, add: event.shiftKey, moved: false };
  }

  #moveDelta({ from, at, shift, free, grab, sel }: Gesture & { kind: 'move' }): PointsMove {
    const view = this.#host.view();
    // Comes from ticks, so scrolling under a held pointer counts as travel.
    let dx = (at.tick - from.tick) * view.pxPerTick;
    let dy = at.y - from.y;
    const way = Math.hypot(dx, dy);
    if (way < (shift ? LOCK_AFTER : CLICK)) return {};
    // The longer way wins, and sideways on a tie. This is decided anew at each call, so the
    // direction can still change during the drag.
    if (shift && Math.abs(dx) >= Math.abs(dy)) dy = 0;
    else if (shift) dx = 0;
    const goal = grab.tick + dx / view.pxPerTick;
    // Snaps the goal of the grabbed point, not the distance: from tick 100 towards 930, a line at
    // 960 gives 860 ticks for the whole group. Without sideways travel nothing snaps, so a point
    // off the grid keeps its tick.
    const ticks = dx === 0 ? 0 : snapTick(goal, this.#host.barMap(), view, free ? 'off' : 'smart') - grab.tick;
    // Pixels grow downwards, hence the minus: 50 pixels up in a usable height of 100 is 0.5.
    return { ticks: this.#limited(sel, ticks), value: -dy / usableHeight(this.#host.height()) };
  }

  #offsetDelta({ from, at, scale }: Gesture & { kind: 'offset' }): PointsMove {
    const value = (from.y - at.y) / usableHeight(this.#host.height());
    // Half the height up gives factor 2, half the height down gives 0, and further down it stays
    // 0.
    return scale ? { factor: Math.max(0, 1 + 2 * value) } : { value };
  }

  #drawnEdit(drag: Gesture & { kind: 'draw' | 'line' | 'erase' }): LaneEdit | undefined {
    const { target, spec } = this;
    // Erasing goes by ids and needs no target, unlike the other kinds.
    if (drag.kind === 'erase') return drag.ids.size > 0 ? deletePointsEdit([...drag.ids]) : undefined;
    if (!target) return undefined;
    if (drag.kind === 'line') return lineEdit(target, spec, drag.a, drag.b);
    // A pencil press without a drag sets a single point.
    if (!drag.moved) return addPointEdit(target, spec, drag.trail[0]);
    // The distance is turned into ticks: 6 pixels at 0.05 pixels per tick are 120.
    return strokeEdit(target, spec, drag.trail, Math.round(DRAWN_APART / this.#host.view().pxPerTick));
  }

  /** Also finds what lies between two reports of a fast pointer. */
  #erase(drag: Gesture & { kind: 'erase' }, to: Spot): void {
    const { box } = this;
    const points = this.#changes.points();
    const from = drag.at;
    const dx = (to.tick - from.tick) * box.view.pxPerTick;
    const dy = to.y - from.y;
    // A way of 30 by 40 pixels is 50 long and gives 13 steps. At least one keeps the division
    // below valid when the pointer stood still.
    const steps = Math.max(1, Math.ceil(Math.hypot(dx, dy) / ERASER_STEP));
    // Begins at 1 because the starting place was already tested by the press or the last move.
    for (let step = 1; step <= steps; step++) {
      const share = step / steps;
      const hit = hitPoint(box, points, xOfTick(box.view, from.tick) + dx * share, from.y + dy * share);
      if (hit) drag.ids.add(hit.id);
    }
    drag.at = to;
  }

  #endMove(drag: Gesture & { kind: 'move' }): void {
    const dx = (drag.at.tick - drag.from.tick) * this.#host.view().pxPerTick;
    // With Shift, a travel from 3 up to 4 pixels is neither a click nor a move, and #moveDelta
    // then gives an empty one.
    const clicked = Math.hypot(dx, drag.at.y - drag.from.y) < CLICK;
    if (!clicked) this.movePoints(drag.sel, this.#moveDelta(drag), drag.base);
    else if (drag.toggleOff) this.setSel(new Set([...drag.sel].filter((id) => id !== drag.grab.id)));
  }

  #selectRange({ t0, t1, add, moved }: Gesture & { kind: 'range' }): void {
    const kept = add ? this.selIds() : NONE;
    const range: [number, number] = [Math.min(t0, t1), Math.max(t0, t1)];
    // A plain click on an empty place clears the selection. With Shift the points stay selected,
    // but the range goes.
    if (!moved || range[0] === range[1]) {
      this.setSel(kept);
      return;
    }
    // Leaves out the end tick, so two ranges that meet do not share a point.
    const inside = this.#changes.points().filter(({ tick }) => tick >= range[0] && tick < range[1]);
    this.setSel(new Set([...kept, ...inside.map(({ id }) => id)]), range);
  }

  #settled(): void {
    // Runs once no edits are left waiting. Selected points that are gone by then leave the
    // selection, while its range stays.
    const ids = this.selIds();
    const there = new Set(this.#changes.points().flatMap(({ id }) => (ids.has(id) ? id : [])));
    if (there.size < ids.size) this.setSel(there, this.selRange());
    this.#host.invalidate();
  }
}
