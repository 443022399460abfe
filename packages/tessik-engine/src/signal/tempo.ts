import { FLUX_HOP, spectralFlux } from './onsets.ts';
import { vertex } from './pitch.ts';

export interface Tempo {
  bpm: number;
  /** 0 to 1 */
  confidence: number;
  /** Where the first bar begins, in seconds. */
  firstBeat: number;
  beatsPerBar: 3 | 4;
  /** Other readings, the most likely first. */
  candidates: { bpm: number; confidence: number }[];
}

const SLOWEST = 50;
const FASTEST = 210;

/** The rises of the sound without what is always there. */
function pulses(samples: Float32Array): Float32Array {
  const flux = spectralFlux(samples);
  const around = 20;
  let sum = 0;
  const sums = Float64Array.from(flux, (value) => (sum += value));
  const raised = flux.map((value, i) => {
    const from = Math.max(-1, i - around - 1);
    const to = Math.min(flux.length - 1, i + around);
    const mean = (sums[to] - (from < 0 ? 0 : sums[from])) / (to - from);
    return Math.max(0, value - mean);
  });
  // A little wider, since hands and detection are not exact.
  return raised.map((value, i) => 0.25 * (raised[i - 1] ?? 0) + 0.5 * value + 0.25 * (raised[i + 1] ?? 0));
}

/** How steadily a sound repeats, and how fast (autocorrelation of the spectral flux). */
export function findTempo(samples: Float32Array, sampleRate: number): Tempo | undefined {
  const envelope = pulses(samples);
  const average = envelope.reduce((sum, value) => sum + value, 0) / envelope.length;
  const even = envelope.map((value) => value - average);
  const power = even.reduce((sum, value) => sum + value * value, 0);
  if (!(power > 1e-6)) return undefined;
  const known = new Map<number, number>();
  const repeats = (lag: number): number => {
    let value = known.get(lag);
    if (value === undefined) {
      value = 0;
      for (let i = 0; i + lag < even.length; i++) value += even[i] * even[i + lag];
      // Fewer steps overlap at long lags.
      value = lag < even.length * 0.9 ? (value / power) * (even.length / (even.length - lag)) : 0;
      known.set(lag, value);
    }
    return value;
  };
  /** The highest place near a lag, and how high it is. */
  const peakNear = (lag: number, reach: number): [place: number, height: number] => {
    let best = Math.max(1, Math.round(lag));
    for (let one = Math.max(1, Math.round(lag - reach)); one <= lag + reach; one++)
      if (repeats(one) > repeats(best)) best = one;
    return [best + vertex(repeats(best - 1), repeats(best), repeats(best + 1)), repeats(best)];
  };

  const perMinute = (60 * sampleRate) / FLUX_HOP;
  const readings: { lag: number; score: number }[] = [];
  for (let lag = Math.floor(perMinute / FASTEST); lag <= perMinute / SLOWEST; lag++) {
    if (repeats(lag) < repeats(lag - 1) || repeats(lag) < repeats(lag + 1) || repeats(lag) <= 0) continue;
    const heights = [1, 2, 3, 4].map((times) =>
      lag * times < even.length * 0.8 ? peakNear(lag * times, times)[1] : 0,
    );
    const counted = heights.filter((height) => height !== 0).length || 1;
    const steady = heights.reduce((sum, height) => sum + height, 0) / counted;
    // People tap neither very slowly nor very fast.
    const usual = Math.exp(-0.5 * (Math.log2(perMinute / lag / 115) / 0.8) ** 2);
    readings.push({ lag, score: steady * usual });
  }
  readings.sort((a, b) => b.score - a.score);
  const [first] = readings;
  if (!first || first.score <= 0) return undefined;

  /** Many beats together tell the tempo more exactly than one. */
  const exact = (lag: number): number => {
    let period = peakNear(lag, 1)[0];
    for (let times = 2; times <= 64 && period * times < even.length * 0.7; times *= 2) {
      const [place, height] = peakNear(period * times, Math.max(1.5, times / 8));
      if (height < 0.1) break;
      period = place / times;
    }
    return period;
  };
  const period = exact(first.lag);
  const phase = phaseOf(envelope, period);
  const beatsPerBar = peakNear(period * 3, 2)[1] > 1.2 * peakNear(period * 4, 2)[1] ? 3 : 4;
  const bar = phaseOf(envelope, period * beatsPerBar, phase, beatsPerBar);
  const strength = Math.min(1, Math.max(0, peakNear(period, 1)[1]));
  return {
    bpm: perMinute / period,
    confidence: strength,
    firstBeat: (bar * FLUX_HOP) / sampleRate,
    beatsPerBar,
    candidates: readings.slice(0, 4).map(({ lag, score }) => ({
      bpm: Math.round((100 * perMinute) / exact(lag)) / 100,
      confidence: Math.round((100 * strength * score) / first.score) / 100,
    })),
  };
}

/** The place within a period where the most begins; of bars, only those count that start on a beat. */
function phaseOf(envelope: Float32Array, period: number, from = 0, beats?: number): number {
  const step = beats ? period / beats : 1;
  let best = from;
  let highest = -1;
  for (let phase = from; phase < from + period - 0.5; phase += step) {
    let sum = 0;
    for (let at = phase; at < envelope.length; at += period) sum += envelope[Math.round(at)] ?? 0;
    if (sum <= highest * (beats ? 1.1 : 1.02)) continue;
    highest = sum;
    best = phase;
  }
  return best;
}
