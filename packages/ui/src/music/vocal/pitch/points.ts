/*
 * Holds the pitch points of a track and turns moves, strokes, additions, removals and smoothing
 * into edits of its two lanes. Reading starts at #stored, which joins the lanes from the mirror;
 * LaneChanges serves the points with its edits on top, and split parts them again by lane. Edits
 * go either through LaneChanges.move with new rows or through #change with commands, and both ways
 * end in #sent, which has the roll repainted. pitchPoints hands out one shared instance per mirror
 * and track.
 */
import { tx } from '@lumivane/core/i18n';
import {
  type AutomationTarget,
  type Command,
  type ControlPointRow,
  type LaneRow,
  valueAtTick,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { LaneChanges } from '../../automation/editor/lane-changes.ts';
import {
  afterEdit,
  laneIndex,
  smoothPointValues,
  type TrailPoint,
  thinDrawnPoints,
} from '../../automation/model/index.ts';
import { musicFrames } from '../../canvas/index.ts';
import { clamp } from '../../state/index.ts';
import { addedPoint, isUnnamed, type NoteSpan, type PointsChange, removedPoints, shiftWithinBends } from './bends.ts';

type Points = readonly ControlPointRow[];
/**
 * One shared array, so a missing lane compares equal at every read and the cache in #stored holds.
 */
const NONE: Points = [];

/** Two octaves either way of what is written. */
const REACH = 2400;
/**
 * Keeps values to one decimal: 12.34 becomes 12.3.
 */
export const tenth = (value: number): number => Math.round(value * 10) / 10;
export const withinReach = (cents: number): number => clamp(cents, -REACH, REACH);

export interface PitchLanes {
  lane: LaneRow | undefined;
  /** Offsets from the score. */
  pts: Points;
  /** Pitches that hold whatever the score says. */
  abs: Points;
}

/** The two lanes of a voice that bend its pitch. */
export function pitchLanesOf({ mirror }: Pick<ProjectClient, 'mirror'>, trackId: string): PitchLanes {
  const { byOwner, pts } = laneIndex(mirror);
  const lanes = byOwner.get(trackId);
  const lane = lanes?.get('expr.pitch');
  const pointsOf = (id: string | undefined) => pts.get(id ?? '') ?? NONE;
  return { lane, pts: pointsOf(lane?.id), abs: pointsOf(lanes?.get('expr.pitch_abs')?.id) };
}

/** The points of both lanes as the user sees them, and the edits on their way into the song. */
export class PitchPoints {
  readonly #project: Pick<ProjectClient, 'mirror'>;
  readonly #trackId: string;
  readonly #changes: LaneChanges;
  /**
   * Both caches are checked by the identity of arrays, so the points in them must not be changed
   * in place.
   */
  #read: { lanes: PitchLanes; all: Points } | null = null;
  #split: { all: Points; relative: Points; absolute: Points } | null = null;

  constructor(project: Pick<ProjectClient, 'mirror'>, trackId: string) {
    this.#project = project;
    this.#trackId = trackId;
    this.#changes = new LaneChanges(
      () => this.#stored(),
      () => musicFrames.invalidateGroup('roll'),
    );
  }

  #stored(): Points {
    const lanes = pitchLanesOf(this.#project, this.#trackId);
    // The joined array stays the same object until one of the two lanes comes as another array.
    if (this.#read?.lanes.pts !== lanes.pts || this.#read.lanes.abs !== lanes.abs)
      this.#read = { lanes, all: [...lanes.pts, ...lanes.abs] };
    return this.#read.all;
  }

  get target(): AutomationTarget {
    return { kind: 'expression', trackId: this.#trackId, param: 'pitch' };
  }

  all = (): Points => this.#changes.points();

  /** Both lanes, each in the order of time. */
  split(all: Points = this.all()): { relative: Points; absolute: Points } {
    // Holds one result only. Asking for a moved list replaces it, and the next call without an
    // argument sorts anew.
    if (this.#split?.all === all) return this.#split;
    // The lane is known from its first stored point. While the absolute lane has none, the points
    // all count as relative.
    const absoluteLane = pitchLanesOf(this.#project, this.#trackId).abs[0]?.laneId;
    const isAbsolute = ({ laneId }: ControlPointRow) => absoluteLane !== undefined && laneId === absoluteLane;
    const inTime = (points: Points) => points.toSorted((a, b) => a.tick - b.tick);
    this.#split = {
      all,
      relative: inTime(all.filter((point) => !isAbsolute(point))),
      absolute: inTime(all.filter(isAbsolute)),
    };
    return this.#split;
  }

  /** As a move would leave them; the others stay the same objects. */
  moved(ids: ReadonlySet<string>, ticks: number, cents: number): Points {
    const all = this.all();
    const split = this.split();
    const absolute = new Set(split.absolute);
    // The bends of the relative lane may shorten the way, and selected absolute points then get
    // the same shorter one. If the middle of a bend at 0, 480 and 960 should go 900 ticks, it gets
    // 479.
    const way = shiftWithinBends(split.relative, ids, Math.round(ticks));
    return all.map((point) => {
      if (!ids.has(point.id)) return point;
      // Tick and value are limited point by point: tick 100 moved by -240 ends at 0. The lookup in
      // absolute works because split keeps the very objects of all().
      const value = tenth(point.value + cents);
      return {
        ...point,
        tick: Math.max(0, point.tick + way),
        value: absolute.has(point) ? clamp(value, 0, 12_700) : withinReach(value),
      };
    });
  }

  /** Steps that come while one is on its way add up. */
  move(ids: ReadonlySet<string>, ticks: number, cents: number, base?: string): void {
    const to = this.moved(ids, ticks, cents);
    // moved() keeps the order, so the same index means the same point. A move that the limits have
    // used up sends nothing.
    const all = this.all();
    if (to.some((point, at) => point.tick !== all[at].tick || point.value !== all[at].value))
      void this.#sent(this.#changes.move(ids, to, tx('改音高'), base));
  }

  /** Bends a note. Resolves once the song has the point, or has refused it. */
  add(point: TrailPoint, note: NoteSpan, label = tx('加音高点')): Promise<void> {
    // Whole ticks from 0 on, and at most REACH either way: an offset of 2500 becomes 2400.
    const exact = { tick: Math.max(0, Math.round(point.tick)), value: tenth(withinReach(point.value)) };
    const { relative } = this.split();
    return this.#change(this.#commands(addedPoint(relative, exact, note)), label, () =>
      this.#region(note.start, note.end),
    );
  }

  /**
   * The deletions go ahead of the additions, and an empty list gives no command at all.
   */
  #commands({ remove, add }: PointsChange): Command[] {
    return [
      ...(remove.length > 0 ? [{ cmd: 'deletePoints' as const, pointIds: remove }] : []),
      ...(add.length > 0 ? [{ cmd: 'addPoints' as const, target: this.target, points: add }] : []),
    ];
  }

  /** A stroke takes the place of what the lane held there. */
  draw(trail: readonly TrailPoint[], noteAt: (tick: number) => NoteSpan | undefined): void {
    const points = thinDrawnPoints(trail);
    const [first] = points;
    const last = points.at(-1);
    if (!first || !last) return;
    // A plain click with the pencil ends up here. It bends the note below like a double click
    // does, and does nothing where there is no note.
    if (points.length === 1) {
      const note = noteAt(first.tick);
      if (note) void this.add(first, note, tx('画音高'));
      return;
    }
    // What was sung as written behind the stroke still is.
    const isSilentAfter = valueAtTick(this.split().relative, last.tick + 1) === undefined;
    // A stroke from 960 to 1440 gets endTick 1441, the tick that isSilentAfter has looked at. If
    // nothing sounded there, the last point closes with a gap.
    const command: Command = {
      cmd: 'replaceLaneRange',
      target: this.target,
      startTick: first.tick,
      endTick: last.tick + 1,
      points: points.map((point) => ({ ...point, interp: point === last && isSilentAfter ? 'gap' : 'smooth' })),
    };
    void this.#change([command], tx('画音高'), () => this.#region(first.tick, last.tick));
  }

  remove(ids: Iterable<string>, label = tx('删除音高点')): void {
    // Ids that have gone meanwhile are dropped. If none is left, no edit is made.
    const there = new Set(this.all().flatMap((point) => (isUnnamed(point) ? [] : point.id)));
    const gone = new Set([...ids].filter((id) => there.has(id)));
    if (gone.size === 0) return;
    // removedPoints may take more than was asked for, such as the zero ends of a bend that lost
    // its middle.
    void this.#change(this.#commands(removedPoints(this.split().relative, gone)), label, () => null);
  }

  /** Evens out points of each lane; tells whether any changed. */
  smooth(ids: ReadonlySet<string>): boolean {
    const { relative, absolute } = this.split();
    // Each lane is smoothed by itself, as offsets and pitches must not be averaged together.
    const values = new Map(
      [relative, absolute]
        .flatMap((lane) => smoothPointValues(lane, ids))
        .map(({ pointId, value }) => [pointId, value]),
    );
    if (values.size === 0) return false;
    const to = this.all().map((point) => ({ ...point, value: values.get(point.id) ?? point.value }));
    void this.#sent(this.#changes.move(new Set(values.keys()), to, tx('平滑音高')));
    return true;
  }

  /** Equal as long as nobody touches the points of this stretch. */
  #region(first: number, last: number): string {
    // Reads the stored lanes rather than all(), so edits that have not got there yet do not count
    // as a change.
    const inside = this.#stored().filter(({ tick }) => tick >= first && tick <= last);
    return inside.map(({ id, tick, value, interp }) => `${id} ${tick} ${value} ${interp}`).join();
  }

  #change(commands: Command[], label: string, guard: () => unknown): Promise<void> {
    if (commands.length === 0) return Promise.resolve();
    const { relative, absolute } = this.split();
    const edit = { commands, label, snapshot: true as const };
    // afterEdit works out the preview for the relative lane. The absolute points are carried over
    // beside it, less those that a command deletes, or they would vanish from the preview.
    const kept = absolute.filter(
      ({ id }) => !commands.some((command) => command.cmd === 'deletePoints' && command.pointIds.includes(id)),
    );
    return this.#sent(this.#changes.change(edit, guard, [...afterEdit(relative, edit), ...kept]));
  }

  /**
   * Repaints at once instead of waiting for the promise, which is passed on untouched.
   */
  #sent(done: Promise<void>): Promise<void> {
    musicFrames.invalidateGroup('roll');
    return done;
  }
}

/**
 * Keyed weakly by the mirror, so the lists of a project can go together with it.
 */
const made = new WeakMap<object, Map<string, PitchPoints>>();

/** The one list of edits for a track's pitch, whoever makes them. */
export function pitchPoints(project: Pick<ProjectClient, 'mirror'>, trackId: string): PitchPoints {
  // Callers with the same mirror and track share an instance, and with it the edits still on their
  // way.
  const tracks = made.get(project.mirror) ?? new Map<string, PitchPoints>();
  made.set(project.mirror, tracks);
  const points = tracks.get(trackId) ?? new PitchPoints(project, trackId);
  tracks.set(trackId, points);
  return points;
}
