import {
  type Command,
  type CurvePoint,
  gestureCurve,
  type NewPoint,
  type PitchGesture,
  pointBefore,
  type TrailPoint,
  thinDrawnPoints,
  valueAtTick,
} from '@lumivane/core/music';
import Type from 'typebox';
import { oneOf } from '../../engine/index.ts';
import type { ScoreNote, VocalScore } from './score.ts';

const number = (minimum: number, maximum: number) => Type.Optional(Type.Number({ minimum, maximum }));
const cents = Type.Number({ minimum: -2400, maximum: 2400 });
const flag = Type.Optional(Type.Boolean());
const share = number(0, 1);

export const gesture = Type.Union([
  Type.Object({
    op: Type.Literal('vibrato'),
    depthCents: Type.Number({ minimum: 0, maximum: 1200 }),
    rateHz: Type.Number({ minimum: 0.1, maximum: 20 }),
    delayMs: number(0, 60_000),
    delayRatio: number(0, 1),
    fadeInRatio: number(0, 1),
    fadeOutRatio: number(0, 1),
    depthEndCents: number(0, 1200),
    rateEndHz: number(0.1, 20),
    phaseDeg: number(-360, 360),
    layered: flag,
    window: Type.Optional(Type.Object({ unit: oneOf('ms', 'ratio'), from: number(0, 60_000), to: number(0, 60_000) })),
  }),
  Type.Object({
    op: oneOf('scoop', 'fall'),
    cents,
    lengthMs: Type.Number({ minimum: 1, maximum: 10_000 }),
    layered: flag,
  }),
  Type.Object({
    op: Type.Literal('tail'),
    lengthMs: Type.Number({ minimum: 20, maximum: 10_000 }),
    fallCents: number(0, 2400),
    vibrato: Type.Optional(
      Type.Object({
        depthCents: Type.Number({ minimum: 0, maximum: 1200 }),
        rateHz: Type.Number({ minimum: 0.1, maximum: 20 }),
      }),
    ),
    loudness: share,
    voicing: share,
    tension: share,
  }),
]);

const STEP_MS = 10;
/** Closer to the curve than a hand would draw. */
const TOLERANCE_CENTS = 1.5;

/** One of a voice's lanes while it is drawn into, each time over what the time before has left. */
export class ExpressionLane {
  private readonly trackId: string;
  private readonly param: string;
  protected readonly points: CurvePoint[];
  private readonly drawn: { startTick: number; endTick: number }[] = [];

  constructor(trackId: string, param: string, points: readonly CurvePoint[]) {
    this.trackId = trackId;
    this.param = param;
    this.points = [...points];
  }

  /** All that was drawn, in as few pieces as leave the other points alone: each piece costs a look at the whole lane. */
  get commands(): Command[] {
    const pieces: typeof this.drawn = [];
    for (const { startTick, endTick } of this.drawn.toSorted((a, b) => a.startTick - b.startTick)) {
      const last = pieces.at(-1);
      if (last && (startTick <= last.endTick || this.countBefore(startTick) === this.countBefore(last.endTick)))
        last.endTick = Math.max(last.endTick, endTick);
      else pieces.push({ startTick, endTick });
    }
    const target = { kind: 'expression', trackId: this.trackId, param: this.param } as const;
    return pieces.map(({ startTick, endTick }) => {
      const inside = this.points.slice(this.countBefore(startTick), this.countBefore(endTick));
      const points = inside.map(({ tick, value, interp }) => ({ tick, value, interp }));
      return { cmd: 'replaceLaneRange', target, startTick, endTick, points };
    });
  }

  /** What the lane says, or leaves as it is. */
  protected valueAt = (tick: number): number => valueAtTick(this.points, tick) ?? 0;

  /** Goes down by so much until the end of a note; the next one begins as before. */
  sink({ start, end }: Pick<ScoreNote, 'start' | 'end'>, from: number, by: number): void {
    const tick = Math.min(Math.max(start, from), end - 2);
    const value = this.valueAt(tick);
    const lowest = { tick: end - 1, value: Math.max(-1, value - by), interp: 'linear' as const };
    this.lay([{ tick, value, interp: 'smooth' }, lowest]);
  }

  /** Takes away all that is drawn in a note. */
  clear({ start, end }: Pick<ScoreNote, 'start' | 'end'>): void {
    const before = this.heldAt(start - 1);
    const after = this.heldAt(end);
    const held = [...(before ? [{ ...before, interp: 'gap' as const }] : []), ...(after ? [after] : [])];
    this.replace(before ? start - 1 : start, after ? end + 1 : end, held);
  }

  /** What lies before and behind goes on as it was. */
  lay(drawn: readonly NewPoint[]): void {
    const before = this.heldAt(drawn[0].tick - 1);
    const closing = drawn.at(-1)!;
    const after = this.heldAt(closing.tick + 1);
    const last = after ? closing : { ...closing, interp: 'gap' as const };
    const points = [
      ...(before ? [{ ...before, interp: 'linear' as const }] : []),
      ...drawn.slice(0, -1),
      ...[last, ...(after ? [after] : [])],
    ];
    this.replace(points[0].tick, points.at(-1)!.tick + 1, points);
  }

  /** A point that says what the lane says there already. */
  private heldAt(tick: number): NewPoint | undefined {
    const value = tick < 0 ? undefined : valueAtTick(this.points, tick);
    return value === undefined
      ? undefined
      : { tick, value, interp: this.points[pointBefore(this.points, tick)].interp };
  }

  protected countBefore(tick: number): number {
    return pointBefore(this.points, tick - 1) + 1;
  }

  private replace(startTick: number, endTick: number, points: NewPoint[]): void {
    this.drawn.push({ startTick, endTick });
    const from = this.countBefore(startTick);
    this.points.splice(from, this.countBefore(endTick) - from, ...points);
  }
}

/** The lane that bends a voice's pitch. */
export class PitchLane extends ExpressionLane {
  private readonly tickAt: VocalScore['tickAt'];

  constructor(trackId: string, points: readonly CurvePoint[], { tickAt }: Pick<VocalScore, 'tickAt'>) {
    super(trackId, 'pitch', points);
    this.tickAt = tickAt;
  }

  /** Bends one note; all before and after the gesture stays as it is. False where there is no room for it. */
  draw({ start, end, from, to }: ScoreNote, one: PitchGesture): boolean {
    const noteMs = (to - from) * 1000;
    const { span, points: curve } = gestureCurve(one, noteMs, Math.max(8, Math.ceil(noteMs / STEP_MS)));
    if (!span || end - start < 2) return false;
    const tickOf = (ms: number) => Math.min(Math.max(start, this.tickAt(from + ms / 1000)), end - 1);
    // A tail that is drawn once more doesn't fall twice as far.
    const held = one.op === 'tail' ? this.valueAt(tickOf(span[0])) : undefined;
    const isAlone = one.op !== 'tail' && one.layered === false;
    this.trace(
      curve.map(({ ms, cents: value }) => {
        const tick = tickOf(ms);
        return { tick, value: value + (isAlone ? 0 : (held ?? this.valueAt(tick))) };
      }),
    );
    return true;
  }

  /** Moves a whole note, with all that is drawn in it. */
  shift({ start, end }: ScoreNote, by: number): void {
    const inside = this.points.slice(this.countBefore(start + 1), this.countBefore(end - 1)).map(({ tick }) => tick);
    this.trace([start, ...inside, end - 1].map((tick) => ({ tick, value: this.valueAt(tick) + by })));
  }

  private trace(trail: readonly TrailPoint[]): void {
    this.lay(thinDrawnPoints(trail, TOLERANCE_CENTS).map((point) => ({ ...point, interp: 'linear' })));
  }
}
