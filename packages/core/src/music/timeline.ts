/*
 * Converts between bars, ticks, seconds and samples. Meter changes become a bar map of start
 * ticks, and that map places the tempo points, which become segments that each know the second
 * they start at. From both, a table of tick and sample pairs is built, so that later lookups need
 * only a binary search and a straight line. The bar map therefore comes first, and the segments
 * and the table have to be built anew when meters or tempo change.
 */
import { DEFAULT_PPQ, type MeterChange, type TempoPoint, type Timeline } from './rows.ts';

/** Where bars begin. Bars after the last one go on with its length. */
export interface BarMap {
  ppq: number;
  totalBars: number;
  /** The start tick of each bar, then the end of the last one. */
  starts: Int32Array;
  /** Sorted; the first is at bar 1. */
  meters: MeterChange[];
}

/**
 * Gives a list that is sorted, has one meter per bar and begins at bar 1, which the lookups rely
 * on.
 */
function cleanMeters(changes: readonly MeterChange[]): MeterChange[] {
  const byBar = new Map<number, MeterChange>();
  const usable = changes.filter((change) => change.numerator > 0 && change.denominator > 0);
  for (const change of usable.toSorted((a, b) => a.bar - b.bar)) {
    const bar = Math.max(1, Math.floor(change.bar));
    // Of several changes for one bar the last wins; bars below 1 count as bar 1.
    byBar.set(bar, { ...change, bar });
  }
  const meters = [...byBar.values()];
  if (meters[0]?.bar === 1) return meters;
  // The first meter also holds for the bars before it: a lone 3/8 at bar 3 makes bars 1 and 2 3/8
  // too.
  const { numerator, denominator } = meters[0] ?? { numerator: 4, denominator: 4 };
  return [{ bar: 1, numerator, denominator }, ...meters];
}

/**
 * At least one whole tick, so that bar starts keep rising and `barAt` never divides by zero. 7/8
 * at 960 ticks a beat gives 3360.
 */
const lengthOf = ({ numerator, denominator }: MeterChange, ppq: number) =>
  Math.max(1, Math.round((numerator * 4 * ppq) / denominator));

export function buildBarMap(
  { totalBars, meterChanges }: Pick<Timeline, 'totalBars' | 'meterChanges'>,
  ppq = DEFAULT_PPQ,
): BarMap {
  // A missing or NaN count becomes 0, and then at least one bar.
  const count = Math.max(1, Math.floor(totalBars || 0));
  const meters = cleanMeters(meterChanges ?? []);
  const starts = new Int32Array(count + 1);
  let meter = 0;
  for (let bar = 1; bar <= count; bar++) {
    while (meters[meter + 1] && meters[meter + 1].bar <= bar) meter++;
    // Index `bar` holds the end of that bar, which is the start of the next; bar 1 starts at index
    // 0.
    starts[bar] = starts[bar - 1] + lengthOf(meters[meter], ppq);
  }
  return { ppq, totalBars: count, starts, meters };
}

/** The bar's meter; bars past the song's end go on with that of its last bar. */
export const meterAt = (map: BarMap, bar: number): MeterChange =>
  map.meters.findLast((meter) => meter.bar <= Math.min(bar, map.totalBars)) ?? map.meters[0];

export const barTicks = (map: BarMap, bar: number): number => lengthOf(meterAt(map, bar), map.ppq);

export const beatTicks = (map: BarMap, bar: number): number => (4 * map.ppq) / meterAt(map, bar).denominator;

/**
 * Within the song `bar` has to be whole, as it is an index into the starts.
 */
export function barStartTick(map: BarMap, bar: number): number {
  if (bar <= 1) return 0;
  if (bar <= map.totalBars + 1) return map.starts[bar - 1];
  return map.starts[map.totalBars] + (bar - map.totalBars - 1) * barTicks(map, map.totalBars);
}

export function barAt(map: BarMap, tick: number): { bar: number; tickInBar: number } {
  const end = map.starts[map.totalBars];
  if (tick >= end) {
    const length = barTicks(map, map.totalBars);
    const past = Math.floor((tick - end) / length);
    // With the song's end at 21120 and bars of 2880, tick 24007 is one bar past it: bar 8, tick 7.
    return { bar: map.totalBars + 1 + past, tickInBar: tick - end - past * length };
  }
  let low = 0;
  let high = map.totalBars - 1;
  while (low < high) {
    // Rounded up, as `low = middle` would otherwise loop forever once two bars are left.
    const middle = (low + high + 1) >> 1;
    if (map.starts[middle] <= tick) low = middle;
    else high = middle - 1;
  }
  return { bar: low + 1, tickInBar: Math.max(0, tick - map.starts[low]) };
}

export const tickOf = (map: BarMap, { bar, tickInBar = 0 }: TempoPoint['position']): number =>
  barStartTick(map, bar) + tickInBar;

export interface TempoSegment {
  tick: number;
  /** Unbounded for the last one. */
  length: number;
  /**
   * Both in beats per minute; they differ only in a ramp.
   */
  from: number;
  to: number;
  seconds: number;
}

/** Seconds from a segment's start; the tempo runs linearly over its ticks. */
function secondsWithin({ length, from, to }: TempoSegment, ticks: number, ppq: number): number {
  // Seconds that one tick takes at a tempo of 1.
  const perBeat = 60 / ppq;
  // Without a slope the formula below would divide by zero. The last segment, endless in length,
  // also ends here.
  if (from === to) return (ticks * perBeat) / from;
  const slope = (to - from) / length;
  // The integral of 1 / tempo. From 120 to 60 over 3840 ticks at 960 a beat: -4 * ln(0.5), about
  // 2.77 seconds.
  return (perBeat / slope) * Math.log((from + slope * ticks) / from);
}

/** The song's tempo, with every ramp. */
export function tempoSegments({ tempoAutomation }: Pick<Timeline, 'tempoAutomation'>, map: BarMap): TempoSegment[] {
  const points = (tempoAutomation ?? [])
    .filter(({ bpm }) => Number.isFinite(bpm) && bpm > 0)
    .map((point) => ({ tick: tickOf(map, point.position), bpm: point.bpm, ramps: point.curve === 'linear' }))
    .sort((a, b) => a.tick - b.tick);
  // The tempo before the first point is that point's own, held level; without points it is 120.
  if (points[0]?.tick !== 0) points.unshift({ tick: 0, bpm: points[0]?.bpm ?? 120, ramps: false });
  const segments: TempoSegment[] = [];
  let seconds = 0;
  for (const [index, { tick, bpm, ramps }] of points.entries()) {
    const next = points[index + 1];
    const length = next ? next.tick - tick : Number.POSITIVE_INFINITY;
    const segment = { tick, length, from: bpm, to: ramps && next ? next.bpm : bpm, seconds };
    // Of points on the same tick only the last gets a segment. A ramp before them still runs to
    // the first one's tempo, then the tempo jumps.
    if (length === 0) continue;
    segments.push(segment);
    if (next) seconds += secondsWithin(segment, length, map.ppq);
  }
  return segments;
}

/** The moment of a tick, exact to the sample also within ramps. */
export function secondsAt(segments: readonly TempoSegment[], tick: number, ppq: number): number {
  const segment = segments.findLast((one) => one.tick <= tick) ?? segments[0];
  return segment.seconds + secondsWithin(segment, tick - segment.tick, ppq);
}

/** The reverse of `secondsAt`. */
export function tickAtSeconds(segments: readonly TempoSegment[], seconds: number, ppq: number): number {
  const { tick, length, from, to, seconds: start } = segments.findLast((one) => one.seconds <= seconds) ?? segments[0];
  const beats = (seconds - start) / 60;
  if (from === to) return tick + beats * from * ppq;
  const slope = (to - from) / length;
  // Solves the logarithm of `secondsWithin` for the ticks; `expm1` stays exact where the exponent
  // is close to 0.
  return tick + (from / slope) * Math.expm1(beats * ppq * slope);
}

export function bpmAt(segments: readonly TempoSegment[], tick: number): number {
  const { tick: start, length, from, to } = segments.findLast((one) => one.tick <= tick) ?? segments[0];
  return from === to ? from : from + ((to - from) * (tick - start)) / length;
}

/** The tempo until a tick, for formats without ramps: each step takes as long as the ramp does on it. */
export function tempoSteps(
  segments: readonly TempoSegment[],
  end: number,
  ppq: number,
): { tick: number; bpm: number }[] {
  // A steady segment gives one step wherever it starts; `end` only cuts ramps.
  return segments.flatMap(({ tick, length, from, to }) => {
    if (from === to) return [{ tick, bpm: from }];
    const steps: { tick: number; bpm: number }[] = [];
    const until = Math.min(tick + length, end);
    for (let at = tick; at < until; at += ppq / 4) {
      const next = Math.min(at + ppq / 4, until);
      const seconds = secondsAt(segments, next, ppq) - secondsAt(segments, at, ppq);
      // The mean tempo by time, not the one at the step's start: a ramp from 120 that reaches
      // 116.25 gives about 118.1, so steps add up to the ramp's seconds.
      steps.push({ tick: at, bpm: (60 * (next - at)) / ppq / seconds });
    }
    return steps;
  });
}

/** Ticks and their samples; between two entries both run evenly. */
export interface TimeMap {
  sampleRate: number;
  ticks: Float64Array;
  samples: Float64Array;
}

export function buildTimeMap(timeline: Timeline, map: BarMap, sampleRate: number): TimeMap {
  const segments = tempoSegments(timeline, map);
  const ticks = new Set<number>();
  // Runs past the song's end, so there are at least four entries, and `interpolate` needs two.
  for (let bar = 1; bar <= map.totalBars + 3; bar++) ticks.add(barStartTick(map, bar));
  // Never below one tick, which keeps the loop over a ramp short and moving.
  const step = Math.max(1, beatTicks(map, 1) / 8);
  for (const { tick, length, from, to } of segments) {
    ticks.add(tick);
    // Steady stretches are straight lines already, so their ends are enough.
    if (from === to) continue;
    for (let inside = step; inside < length; inside += step) ticks.add(tick + inside);
  }
  // Typed arrays sort by number. The set has removed equal ticks, which would make a stretch of no
  // width.
  const sorted = Float64Array.from(ticks).sort();
  return { sampleRate, ticks: sorted, samples: sorted.map((tick) => secondsAt(segments, tick, map.ppq) * sampleRate) };
}

/**
 * `from` has to rise throughout. The search stops at the last entry but one, so that `low + 1`
 * exists.
 */
function interpolate(from: Float64Array, to: Float64Array, value: number): number {
  let low = 0;
  let high = from.length - 2;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (from[middle] <= value) low = middle;
    else high = middle - 1;
  }
  // Values before the first and after the last entry follow the nearest stretch.
  const share = (value - from[low]) / (from[low + 1] - from[low]);
  return to[low] + share * (to[low + 1] - to[low]);
}

export const sampleOfTick = ({ ticks, samples }: TimeMap, tick: number): number => interpolate(ticks, samples, tick);

/**
 * The same table read backwards, which works because tempos are above zero and samples rise with
 * the ticks.
 */
export const tickOfSample = ({ ticks, samples }: TimeMap, sample: number): number =>
  interpolate(samples, ticks, sample);

/** Where a playhead on this sample stands. A whole tick that falls on the sample is reached, not just missed. */
export function playheadTick(map: TimeMap, sample: number): number {
  const tick = tickOfSample(map, sample);
  const whole = Math.round(tick);
  // At 120 bpm, 960 ticks a beat and 44 100 Hz, tick 20 lies at sample 459.375. Sample 459 alone
  // gives 19.98, but is within half a sample, so 20 is returned.
  return Math.abs(sampleOfTick(map, whole) - sample) <= 0.5 ? whole : tick;
}
