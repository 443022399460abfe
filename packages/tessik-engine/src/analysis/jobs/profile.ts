import { readFile } from 'node:fs/promises';
import { decibelsOf, Fourier, LoudnessMeter, LowCorrelation } from '../../signal/index.ts';
import type { Sound } from './read.ts';

/** What a mix is like as a whole: how loud, how dense, how wide, and how its tones are spread. */
export interface Profile {
  seconds: number;
  /** LUFS */
  loudness: number;
  truePeak: number;
  /** The highest peak over the average level, in dB. */
  crest: number;
  /** Side against mid, in dB. */
  width: number;
  /** How alike both channels are below 120 Hz, -1 to 1; absent without such tones. */
  lowCorrelation?: number;
  /** The long-term spectrum in thirds of an octave, in dB against the whole. */
  spectrum: { hz: number; db: number }[];
  /** How much of it each band has, and how wide that is: side against mid, in dB. */
  bands: { name: BandName; db: number; width: number }[];
}

const BANDS = {
  sub: [20, 60],
  low: [60, 250],
  lowMid: [250, 500],
  mid: [500, 2000],
  highMid: [2000, 6000],
  high: [6000, 20_000],
} as const;
export type BandName = keyof typeof BANDS;

const SIZE = 8192;

/** What is only on one side by less than this counts as the middle. */
const NARROWEST_DB = -60;

/** The power in each bin, summed over the whole, and what both channels have in common of it. */
function spectrumOf(
  [left, right]: Float32Array[],
  lows: LowCorrelation,
): { power: Float64Array; common: Float64Array } {
  const fourier = new Fourier(SIZE);
  const window = Float32Array.from({ length: SIZE }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / SIZE));
  const re = new Float32Array(SIZE);
  const im = new Float32Array(SIZE);
  const power = new Float64Array(SIZE / 2);
  const common = new Float64Array(SIZE / 2);
  for (let start = 0; start === 0 || start + SIZE <= left.length; start += SIZE / 2) {
    // Both channels in one transform: the sum of a bin and of its mirror holds the power of both.
    for (let i = 0; i < SIZE; i++) {
      re[i] = (left[start + i] ?? 0) * window[i];
      im[i] = (right[start + i] ?? 0) * window[i];
    }
    fourier.forward(re, im);
    let all = 0;
    for (let bin = 1; bin < SIZE / 2; bin++) {
      const both = re[bin] ** 2 + im[bin] ** 2 + re[SIZE - bin] ** 2 + im[SIZE - bin] ** 2;
      power[bin] += both;
      common[bin] +=
        (re[bin] + re[SIZE - bin]) * (im[bin] + im[SIZE - bin]) +
        (im[bin] - im[SIZE - bin]) * (re[SIZE - bin] - re[bin]);
      all += both;
    }
    lows.add(re, im, all);
  }
  return { power, common };
}

export function profileOf({ channels, sampleRate, seconds }: Sound): Profile {
  const [left, right = left] = channels;
  const meter = new LoudnessMeter(sampleRate);
  meter.add(left, right);
  const { integrated, truePeak } = meter.result;

  let all = 1e-12;
  let mid = 1e-12;
  let side = 1e-12;
  for (let i = 0; i < left.length; i++) {
    all += (left[i] ** 2 + right[i] ** 2) / 2;
    mid += ((left[i] + right[i]) / 2) ** 2;
    side += ((left[i] - right[i]) / 2) ** 2;
  }

  const lows = new LowCorrelation(sampleRate, SIZE);
  const { power, common } = spectrumOf([left, right], lows);
  const total = power.reduce((sum, value) => sum + value, 1e-12);
  const sumOf = (values: Float64Array, from: number, to: number) => {
    let sum = 1e-12;
    for (let bin = Math.ceil((from * SIZE) / sampleRate); bin < Math.min((to * SIZE) / sampleRate, SIZE / 2); bin++)
      sum += values[bin];
    return sum;
  };
  const between = (from: number, to: number) => 10 * Math.log10(sumOf(power, from, to) / total);
  const widthBetween = (from: number, to: number) => {
    const both = sumOf(power, from, to);
    const shared = sumOf(common, from, to);
    return Math.max(NARROWEST_DB, 10 * Math.log10(Math.max(0, both - shared) / (both + shared)));
  };
  const thirds = Array.from({ length: 30 }, (_, i) => 25 * 2 ** (i / 3)).filter((hz) => hz * 1.13 < sampleRate / 2);
  return {
    seconds,
    loudness: integrated,
    truePeak,
    crest: truePeak - decibelsOf(Math.sqrt(all / left.length)),
    width: 10 * Math.log10(side / mid),
    ...(lows.value !== undefined && { lowCorrelation: lows.value }),
    spectrum: thirds.map((hz) => ({ hz: Math.round(hz), db: between(hz / 2 ** (1 / 6), hz * 2 ** (1 / 6)) })),
    bands: Object.entries(BANDS).map(([name, [from, to]]) => ({
      name: name as BandName,
      db: between(from, to),
      width: widthBetween(from, to),
    })),
  };
}

/** Sound that was rendered: interleaved stereo floats. */
export async function readRendered(file: string, sampleRate: number): Promise<Sound> {
  const bytes = await readFile(file);
  const samples = new Float32Array(bytes.buffer, bytes.byteOffset, bytes.length >> 2);
  const channels = [0, 1].map((channel) =>
    Float32Array.from({ length: samples.length >> 1 }, (_, i) => samples[i * 2 + channel]),
  );
  return { channels, sampleRate, seconds: channels[0].length / sampleRate };
}
