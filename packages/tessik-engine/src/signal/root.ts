import { Fourier } from './fourier.ts';
import { centsOf, vertex } from './pitch.ts';

const LOWEST_HZ = 26.5;
const HIGHEST_HZ = 4400;
/** Four periods of the lowest note. */
const WINDOW_SECONDS = 0.15;
const WINDOWS = 16;
/** Parts that are quieter than this share of the loudest say little. */
const QUIET = 0.1;
/** Below this likeness nothing repeats itself. */
const CLEAR = 0.8;
/** The first peak that is nearly as high as the highest belongs to one period, the others to several. */
const FIRST_PEAK = 0.95;
const AGREE_CENTS = 60;

function powerOf(samples: Float32Array): number {
  return samples.reduce((sum, value) => sum + value * value, 0) / Math.max(samples.length, 1);
}

/** How like the sound is to itself at each lag, from -1 to 1 (the normalised square difference of McLeod). */
function likenessOf(samples: Float32Array, fourier: Fourier, longest: number): Float32Array {
  const re = new Float32Array(fourier.size);
  const im = new Float32Array(fourier.size);
  re.set(samples);
  fourier.forward(re, im);
  for (let i = 0; i < re.length; i++) {
    re[i] = re[i] * re[i] + im[i] * im[i];
    im[i] = 0;
  }
  fourier.inverse(re, im);
  let power = 2 * re[0];
  return Float32Array.from({ length: longest }, (_, lag) => {
    if (lag > 0) power -= (samples[lag - 1] ** 2 + samples[samples.length - lag] ** 2) * fourier.size;
    return power > 0 ? (2 * re[lag]) / power : 0;
  });
}

/** The period in frames; undefined where nothing repeats itself. */
function periodOf(likeness: Float32Array, shortest: number): number | undefined {
  const fall = likeness.findIndex((value) => value < 0);
  if (fall < 0) return undefined;
  const peaks = new Map<number, { place: number; height: number }>();
  for (let lag = Math.max(fall, shortest, 1); lag < likeness.length - 1; lag++) {
    const [before, here, after] = likeness.subarray(lag - 1, lag + 2);
    if (here < before || here <= after) continue;
    const shift = vertex(before, here, after);
    peaks.set(lag, { place: lag + shift, height: here - ((before - after) * shift) / 4 });
  }
  const highest = Math.max(...peaks.values().map(({ height }) => height));
  const first = peaks.values().find(({ height }) => height >= highest * FIRST_PEAK);
  if (!first || highest < CLEAR) return undefined;
  // Several periods tell their length more exactly than one.
  let period = first.place;
  for (let count = 2; period * count < likeness.length - 2; count *= 2) {
    const near = Math.round(period * count);
    const peak = peaks.get(near) ?? peaks.get(near - 1) ?? peaks.get(near + 1);
    if (!peak) break;
    period = peak.place / count;
  }
  return period;
}

/** The pitch of one held note, in cents, from the lowest key of a piano to its highest. Undefined without a steady one. */
export function findRoot(samples: Float32Array, sampleRate: number): number | undefined {
  const window = Math.min(samples.length, Math.round(WINDOW_SECONDS * sampleRate));
  const longest = Math.min(Math.ceil(sampleRate / LOWEST_HZ) + 2, window >> 1);
  const shortest = Math.floor(sampleRate / HIGHEST_HZ);
  if (longest <= shortest) return undefined;
  const fourier = new Fourier(2 ** Math.ceil(Math.log2(window + longest)));
  const windows = Array.from({ length: WINDOWS }, (_, index) => {
    const start = Math.round((index * (samples.length - window)) / (WINDOWS - 1));
    const part = samples.subarray(start, start + window);
    return { part, power: powerOf(part) };
  });
  const loudest = Math.max(...windows.map(({ power }) => power));
  const heard = windows.filter(({ power }) => power > 0 && power >= loudest * QUIET ** 2);
  const found = heard
    .flatMap(({ part }) => periodOf(likenessOf(part, fourier, longest), shortest) ?? [])
    .map((period) => centsOf(sampleRate / period))
    .sort((a, b) => a - b);
  const middle = found[found.length >> 1];
  const agree = found.filter((cents) => Math.abs(cents - middle) < AGREE_CENTS);
  return agree.length > heard.length * 0.4 ? middle : undefined;
}
