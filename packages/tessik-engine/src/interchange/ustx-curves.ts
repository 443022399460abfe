import { type CurvePoint, type NewPoint, type Tables, thinDrawnPoints, valueAtTick } from '@lumivane/core/music';

/** A curve as USTX files hold it: whole values at ticks of its part, its usual value everywhere else. */
interface UstxCurve {
  xs: number[];
  ys: number[];
  abbr: string;
}

interface Kind {
  abbr: string;
  usual: number;
  least: number;
  most: number;
  to(value: number): number;
  from(value: number): number;
}

const percent = (abbr: string, sign = 1): Kind => ({
  ...{ abbr, usual: 0, least: -100, most: 100 },
  to: (value) => 100 * sign * value,
  from: (value) => (sign * value) / 100,
});

/** By our own parameter. Their dynamics are tenths of a decibel, and their gender grows the other way. */
const KINDS: Record<string, Kind> = {
  pitch: { abbr: 'pitd', usual: 0, least: -1200, most: 1200, to: (cents) => cents, from: (cents) => cents },
  loudness: {
    ...{ abbr: 'dyn', usual: 0, least: -240, most: 120 },
    to: (value) => value * (value > 0 ? 60 : 240),
    from: (tenths) => Math.min(1, tenths / (tenths > 0 ? 60 : 240)),
  },
  tension: percent('tenc'),
  breathiness: percent('brec'),
  gender: percent('genc', -1),
  voicing: {
    ...{ abbr: 'voic', usual: 100, least: 0, most: 100 },
    to: (value) => 100 + 100 * value,
    from: (value) => value / 100 - 1,
  },
};

/** Curves have a value every so many ticks of the file. */
const STEP = 5;
/** No ear needs more for a song. */
const MOST_POINTS = 5000;
const thinned = (trail: { tick: number; value: number }[]) => thinDrawnPoints(trail, 1, MOST_POINTS);
const clamp = (value: number, { least, most }: Kind) => Math.min(most, Math.max(least, Math.round(value)));

interface SungNote {
  tick: number;
  durationTicks: number;
  midiPitch?: number;
}

/** What is drawn for a voice whose notes are given in the order of time. `scale` makes our ticks the file's. */
export function curvesOf(tables: Tables, trackId: string, notes: readonly SungNote[], scale: number): UstxCurve[] {
  const last = notes.at(-1);
  const end = last ? last.tick + last.durationTicks : 0;
  const pointsOf = (param: string): CurvePoint[] => {
    const lane = Object.values(tables.lanes).find(
      ({ target, off }) => target.kind === 'expression' && target.trackId === trackId && target.param === param && !off,
    );
    const points = lane ? Object.values(tables.controlPoints).filter(({ laneId }) => laneId === lane.id) : [];
    return points.sort((a, b) => a.tick - b.tick);
  };
  const fixed = pointsOf('pitch_abs');
  return Object.entries(KINDS).flatMap(([param, kind]) => {
    const points = pointsOf(param);
    const others = param === 'pitch' ? fixed : [];
    const from = Math.min(...[...points, ...others].map(({ tick }) => tick));
    let at = 0;
    const trail = [];
    for (let x = STEP * Math.ceil((from * scale) / STEP); x <= end * scale; x += STEP) {
      const tick = x / scale;
      while (at + 1 < notes.length && notes[at + 1].tick <= tick) at++;
      const pitch = valueAtTick(others, tick);
      // Fixed pitches are told by how far they lie from the note.
      const beside = pitch === undefined ? 0 : pitch - 100 * (notes[at].midiPitch ?? pitch / 100);
      trail.push({ tick: x, value: clamp(kind.to((valueAtTick(points, tick) ?? 0) + beside), kind) });
    }
    const kept = thinned(trail);
    if (kept.every(({ value }) => value === kind.usual)) return [];
    return { xs: kept.map(({ tick }) => tick), ys: kept.map(({ value }) => Math.round(value)), abbr: kind.abbr };
  });
}

/** The points of a curve from a file, up to a tick, and for which parameter; undefined for one that no voice here has. */
export function readCurve(
  { abbr, xs, ys }: Record<string, unknown>,
  tickOf: (x: number) => number,
  end: number,
): { param: string; points: NewPoint[] } | undefined {
  const [param, kind] = Object.entries(KINDS).find(([, one]) => one.abbr === abbr) ?? [];
  if (!param || !kind || !Array.isArray(xs) || !Array.isArray(ys)) return undefined;
  const all = thinned(xs.map((x, index) => ({ tick: tickOf(Number(x)), value: clamp(Number(ys[index]), kind) })));
  const trail = all.filter(({ tick }) => tick < end);
  const atEnd = valueAtTick(
    all.map((point) => ({ ...point, interp: 'linear' })),
    end,
  );
  if (atEnd !== undefined && trail.length < all.length) trail.push({ tick: end, value: atEnd });
  const points = trail.map(({ tick, value }, index): NewPoint => {
    // Behind its last value a curve has its usual one.
    return { tick, value: kind.from(value), interp: index === trail.length - 1 ? 'gap' : 'linear' };
  });
  return points.length > 0 ? { param, points } : undefined;
}
