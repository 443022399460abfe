/*
 * Keeps automation as points in lanes, where a lane belongs to one target on a track or strip.
 * Commands that write points by target go through laneOf, which finds or makes the lane, and then
 * addPoints, which fits the values to the target's range. The clip commands come in from the other
 * side: carryAutomation turns bars into spans of ticks, and carrySpans moves or copies the points
 * under them. Ranges of ticks include their start and leave out their end throughout.
 */
import {
  type AutomationCommand,
  type AutomationTarget,
  barStartTick,
  type ClipRow,
  type LaneRow,
  LEVEL_DB,
  type NewPoint,
  PAN,
  REFUSALS,
  sameValue,
} from '@lumivane/core/music';
import Type from 'typebox';
import { refusal } from '../../engine/index.ts';
import { type Commands, type Edit, withFields } from '../edit.ts';
import { flag, id, ids, list, optional, points, record, target, tick } from '../schemas.ts';

const SWITCH = { minimum: 0, maximum: 1 };
/**
 * Looked up by a target's kind or, for a strip, by its param. A target without an entry here has
 * no limits.
 */
const RANGES: Record<string, typeof SWITCH> = {
  fader_db: LEVEL_DB,
  send: LEVEL_DB,
  pan: PAN,
  sendPan: PAN,
  mute: SWITCH,
  sendMute: SWITCH,
};

/** Values stay in the range of what they move; the ranges of effects are the effect's own business. */
function kept(value: number, { kind, ...rest }: AutomationTarget): number {
  const range = RANGES[kind === 'strip' && 'param' in rest ? rest.param : kind];
  // Out of range is clamped, not refused: a mute of 1.4 becomes 1.
  return range ? Math.min(range.maximum, Math.max(range.minimum, value)) : value;
}

/**
 * A target with a trackId needs just its track. Others need their strip and, where they name a bus
 * or an insert, that send or insert on it.
 */
function checkTarget(edit: Edit, wanted: AutomationTarget): void {
  if ('trackId' in wanted) {
    edit.need('tracks', wanted.trackId);
    return;
  }
  const strip = edit.need('strips', wanted.stripId);
  const missing =
    ('bus' in wanted && !strip.sends?.some((send) => send.bus === wanted.bus)) ||
    ('insertId' in wanted && !strip.inserts?.some((insert) => insert.id === wanted.insertId));
  if (missing)
    throw refusal(
      REFUSALS.notFound,
      '要自动化的发送或效果不在这条条带上',
      'The strip has no such send or insert to automate',
      `track:${wanted.stripId}`,
    );
}

/** The lane of a target, made if need be. */
function laneOf(edit: Edit, wanted: AutomationTarget): LaneRow {
  const owner = 'stripId' in wanted ? wanted.stripId : wanted.trackId;
  const known = edit.store.rowsOf('lanes', owner).find((lane) => sameValue(lane.target, wanted));
  // A known lane is returned without checkTarget; the check guards the making of a new one.
  if (known) return known;
  checkTarget(edit, wanted);
  const lane = { id: edit.freeId('lanes'), target: wanted };
  edit.put('lanes', lane);
  return lane;
}

/**
 * Doesn't look for points already at the same tick, so replaceLaneRange has to clear its range
 * before calling this.
 */
function addPoints(edit: Edit, lane: LaneRow, added: readonly NewPoint[]): void {
  for (const point of added)
    edit.put('controlPoints', {
      ...point,
      value: kept(point.value, lane.target),
      id: edit.freeId('controlPoints'),
      laneId: lane.id,
    });
}

/** Where automation follows the clips, takes (or copies) what lies under a clip along with it. */
export function carryAutomation(edit: Edit, clips: readonly ClipRow[], deltaBars: number, copy: boolean): void {
  // A distance of 0 ends here for copies too, so copying in place doesn't double the points.
  if (edit.store.project.mixer?.automationFollowsClips === false || deltaBars === 0) return;
  const spans = clips.map((clip) => {
    const [start, end] = edit.ticksOfClip(clip);
    // Bars can differ in length, so the distance is measured between the two starts: two bars of
    // 1920 ticks further on gives 3840.
    return { trackId: clip.trackId, start, end, by: barStartTick(edit.bars, clip.startBar + deltaBars) - start };
  });
  carrySpans(edit, spans, copy);
}

/**
 * A stretch of one track in ticks, `end` not included, and how far its points go; `by` is negative
 * towards the beginning.
 */
export interface Span {
  trackId: string;
  start: number;
  end: number;
  by: number;
}

export function carrySpans(edit: Edit, spans: readonly Span[], copy: boolean): void {
  for (const trackId of new Set(spans.map((span) => span.trackId))) {
    const own = spans.filter((span) => span.trackId === trackId);
    for (const lane of edit.store.rowsOf('lanes', trackId)) {
      const rows = edit.store.rowsOf('controlPoints', lane.id);
      // Where spans overlap, the first one that holds the point decides, so the point goes along
      // once.
      const spanOf = (at: number) => own.find(({ start, end }) => start <= at && at < end);
      const moving = rows.flatMap((point) => {
        const span = spanOf(point.tick);
        return span ? [{ point, to: point.tick + span.by }] : [];
      });
      // With nothing to bring, the points at the destination stay as well.
      if (moving.length === 0) continue;
      // Points that move away are spared from the clearing below, since they are put again under
      // the same id. When copying, none are spared.
      const left = new Set(copy ? [] : moving.map(({ point }) => point.id));
      // The destination is cleared so that old and arriving points don't mix. Copying 0 to 1920 by
      // 960 clears 960 to 2880: of points at 480 and 1200 the second goes, and copies land at 1440
      // and 2160.
      const covered = (at: number) => own.some(({ start, end, by }) => start + by <= at && at < end + by);
      for (const point of rows)
        if (!left.has(point.id) && covered(point.tick)) edit.store.remove('controlPoints', point.id);
      for (const { point, to } of moving)
        edit.put('controlPoints', { ...point, tick: to, ...(copy && { id: edit.freeId('controlPoints') }) });
    }
  }
}

export const automationCommands: Commands<AutomationCommand['cmd']> = {
  addPoints: {
    fields: { target, points },
    run(edit, { target: wanted, points: added }) {
      // Calls the function above, not this method: a method's name isn't in scope inside its own
      // body.
      addPoints(edit, laneOf(edit, wanted), added);
    },
  },

  updatePoints: {
    fields: {
      edits: list(record({ pointId: id, tick: optional(tick), value: optional(Type.Number()) }), { minItems: 1 }),
    },
    run(edit, { edits }) {
      for (const { pointId, value, ...rest } of edits) {
        const point = edit.need('controlPoints', pointId);
        const lane = edit.need('lanes', point.laneId);
        // The value is clamped again even if just the tick changes, and `rest` carries that tick
        // if one was given.
        edit.put('controlPoints', { ...point, ...rest, value: kept(value ?? point.value, lane.target) });
      }
    },
  },

  deletePoints: {
    fields: { pointIds: ids },
    run(edit, { pointIds }) {
      // The Set keeps an id named twice from being looked up again after its point is gone.
      for (const pointId of new Set(pointIds)) {
        edit.need('controlPoints', pointId);
        edit.store.remove('controlPoints', pointId);
      }
    },
  },

  replaceLaneRange: {
    fields: { target, startTick: tick, endTick: tick, points },
    run(edit, { target: wanted, startTick, endTick, points: added }) {
      const inside = (at: number) => startTick <= at && at < endTick;
      // Checked before laneOf, so a refused command makes no lane. An empty list passes and simply
      // clears the range; for 0 to 1920, a point at 1920 is refused.
      if (!added.every((point) => inside(point.tick)))
        throw refusal(
          REFUSALS.outOfRange,
          '自动化点不在要替换的范围里',
          'A point lies outside of the range to replace',
        );
      const lane = laneOf(edit, wanted);
      for (const point of edit.store.rowsOf('controlPoints', lane.id))
        if (inside(point.tick)) edit.store.remove('controlPoints', point.id);
      addPoints(edit, lane, added);
    },
  },

  setLane: {
    fields: { laneId: id, off: flag },
    run(edit, { laneId, off }) {
      // Switching back on passes null instead of storing false.
      edit.put('lanes', withFields(edit.need('lanes', laneId), { off: off || null }));
    },
  },

  deleteLane: {
    fields: { laneId: id },
    run(edit, { laneId }) {
      edit.need('lanes', laneId);
      // Points refer to their lane by id, so they go with it.
      for (const point of edit.store.rowsOf('controlPoints', laneId)) edit.store.remove('controlPoints', point.id);
      edit.store.remove('lanes', laneId);
    },
  },
};
