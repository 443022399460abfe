/*
 * Computes the points that an operator puts over one note and the range of ticks they replace. It
 * first reads how the former curve behaves at the note's end, then shapes by operator. A last
 * point usually leads back into the former curve.
 */
import { type CurvePoint, type NewPoint, pointBefore, valueAtTick } from '@lumivane/core/music';
import type { OperatorRecord } from './records.ts';

/** What an operator makes of a stretch of a curve; the stretch goes up to its end, not into it. */
export interface ShapedStretch {
  startTick: number;
  endTick: number;
  points: NewPoint[];
}

/** Points of a wave's turn; smooth curves between them are round. */
const STEPS = 4;

/** Shapes the curve over one note. What comes after the note stays as it was. */
export function shapeNote(
  record: OperatorRecord,
  { tick, dur }: { tick: number; dur: number },
  former: readonly CurvePoint[],
  ticksPerSecond: number,
): ShapedStretch {
  const end = tick + dur;
  const before = (at: number) => valueAtTick(former, at) ?? 0;
  const runsOn = valueAtTick(former, end) !== undefined;
  // The end is exclusive: a note at 960 lasting 480 ticks ends at 1440, so its last point may lie
  // at 1439.
  const last = end - 1;
  /** How the curve goes on behind the note. */
  const onward = runsOn ? (former[pointBefore(former, last)]?.interp ?? 'step') : 'gap';
  // If the former curve has no value at the end, this point opens a gap; otherwise the new curve
  // would run on behind the note.
  const back: NewPoint = { tick: last, value: before(last), interp: onward };
  const whole = (points: NewPoint[]): ShapedStretch => ({ startTick: tick, endTick: end, points });
  const point = (at: number, value: number, interp: NewPoint['interp'] = 'smooth'): NewPoint => ({
    tick: at,
    value,
    interp,
  });
  switch (record.op) {
    case 'vibrato': {
      const start = Math.round(tick + dur * record.delayRatio);
      // At 960 ticks per second and 5 Hz, points lie 48 ticks apart.
      const step = ticksPerSecond / record.rateHz / STEPS;
      const fadeIn = (last - start) * record.fadeInRatio;
      const points: NewPoint[] = [];
      for (let n = 0; start + n * step < last; n++) {
        const at = Math.round(start + n * step);
        const strength = fadeIn > 0 ? Math.min(1, (at - start) / fadeIn) : 1;
        // Quarter turns give 0, 1, 0, −1; rounding removes the sine's tiny remainders.
        const wave = Math.round(Math.sin((n * 2 * Math.PI) / STEPS));
        points.push(point(at, before(at) + record.depthCents * strength * wave));
      }
      return { startTick: start, endTick: end, points: [...points, back] };
    }
    case 'scoop': {
      // In a short note the scoop is cut off at the last tick.
      const to = Math.min(tick + record.lengthTicks, last);
      const goesOn = former[pointBefore(former, to)]?.interp ?? (runsOn ? 'step' : 'gap');
      return {
        startTick: tick,
        endTick: to + 1,
        points: [point(tick, record.fromCents), point(to, before(to), goesOn)],
      };
    }
    case 'fall': {
      const from = Math.max(tick, last - record.lengthTicks);
      return {
        startTick: from,
        endTick: end,
        points: [point(from, before(from)), point(last, record.toCents, onward)],
      };
    }
    case 'set':
      return whole([point(tick, record.value, 'step'), back]);
    case 'ramp':
      return whole([point(tick, record.from, record.interp), point(last, record.to, onward)]);
    case 'clear':
      return whole([]);
    default: {
      const change = (value: number) => (record.op === 'shift' ? value + record.delta : value * record.factor);
      // Both edges are left out, since the first point and the closing one already stand there.
      const inside = former.filter((each) => each.tick > tick && each.tick < last);
      const interp = former[Math.max(0, pointBefore(former, tick))]?.interp ?? 'step';
      // A gap at the start becomes a step, so that the first value holds up to the next point.
      const shaped = [{ tick, value: before(tick), interp: interp === 'gap' ? ('step' as const) : interp }, ...inside];
      return whole([...shaped.map((each) => point(each.tick, change(each.value), each.interp)), back]);
    }
  }
}
