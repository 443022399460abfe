/*
 * Estimates the musical key of a recording. Sound is cut into blocks, the spectral peaks of each
 * block are folded into twelve pitch-class weights, and such weights, usually summed over several
 * blocks, are correlated with a major and a minor profile at all twelve roots. The functions share
 * no state; callers carry the weights from one to the next.
 */
import { Fourier } from './fourier.ts';

const NAMES = ['C', 'C#', 'D', 'Eb', 'E', 'F', 'F#', 'G', 'Ab', 'A', 'Bb', 'B'];
/** How well each step fits a key, for popular music (Sha'ath). */
const PROFILES = {
  major: [6.6, 2, 3.5, 2.3, 4.6, 4, 2.5, 5.2, 2.4, 3.7, 2.3, 3.4],
  minor: [6.5, 2.7, 3.5, 5.4, 2.6, 3.5, 2.5, 5.2, 4, 2.7, 4.3, 3.2],
};

export interface KeyCandidate {
  /** Such as `A minor`. */
  name: string;
  /** 0 is C. */
  root: number;
  mode: 'major' | 'minor';
  confidence: number;
}

export interface Key extends KeyCandidate {
  candidates: KeyCandidate[];
}

/**
 * Pearson correlation, so neither loudness nor an even floor under the weights matters. `shift`
 * turns the weights until the tried root meets the profile's first entry: with 9, the weight of A
 * is set against step 0. The tiny starting powers make flat weights give 0 instead of NaN.
 */
function likeness(one: ArrayLike<number>, other: readonly number[], shift: number): number {
  const mean = (values: ArrayLike<number>) => Array.from(values).reduce((sum, value) => sum + value, 0) / 12;
  const a = mean(one);
  const b = mean(other);
  let product = 0;
  let powerA = 1e-12;
  let powerB = 1e-12;
  for (let i = 0; i < 12; i++) {
    const x = one[(i + shift) % 12] - a;
    const y = other[i] - b;
    product += x * y;
    powerA += x * x;
    powerB += y * y;
  }
  return product / Math.sqrt(powerA * powerB);
}

/** The key that fits the weights of the twelve pitch classes best. */
export function keyOf(chroma: ArrayLike<number>): Key | undefined {
  if (Array.from(chroma).every((value) => !(value > 0))) return undefined;
  const found = (['major', 'minor'] as const).flatMap((mode) =>
    NAMES.map((name, root) => ({ name: `${name} ${mode}`, root, mode, fit: likeness(chroma, PROFILES[mode], root) })),
  );
  const sorted = found.sort((a, b) => b.fit - a.fit);
  // Spreads close fits apart: 0.9 weighs about 3.3 times as much as 0.8. The sum runs over all 24
  // keys, so the five confidences kept need not add up to 1.
  const weights = sorted.map(({ fit }) => Math.exp(12 * fit));
  const all = weights.reduce((sum, value) => sum + value, 0);
  const candidates = sorted.slice(0, 5).map(({ fit, ...rest }, index) => ({
    ...rest,
    confidence: Math.round((100 * Math.max(0, fit) * weights[index]) / all) / 100,
  }));
  return { ...candidates[0], candidates };
}

const SIZE = 4096;

/** How much of each pitch class sounds, in steps of a third of a second or so. */
export function chromaOf(samples: Float32Array, sampleRate: number): { stepSeconds: number; steps: Float32Array[] } {
  const factor = Math.max(1, Math.round(sampleRate / 11_025));
  const rate = sampleRate / factor;
  const fourier = new Fourier(SIZE);
  const window = Float32Array.from({ length: SIZE }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / SIZE));
  // At 44.1 kHz the factor is 4 and a bin is 2.69 Hz wide, so bin 163 lies at 438.7 Hz and gets
  // class 9, an A. Bins marked -1 are left out.
  const classes = Int8Array.from({ length: SIZE / 2 }, (_, bin) => {
    const hz = (bin * rate) / SIZE;
    return hz < 80 || hz > 1000 ? -1 : (Math.round(69 + 12 * Math.log2(hz / 440)) + 120) % 12;
  });
  const re = new Float32Array(SIZE);
  const im = new Float32Array(SIZE);
  const hop = SIZE * factor;
  const steps: Float32Array[] = [];
  // Even empty input gives one step. A later block needs more than half a hop of sound, and
  // samples past the end count as zero.
  for (let start = 0; start === 0 || start + hop / 2 < samples.length; start += hop) {
    for (let i = 0; i < SIZE; i++) {
      let sum = 0;
      for (let k = 0; k < factor; k++) sum += samples[start + i * factor + k] ?? 0;
      re[i] = (sum / factor) * window[i];
    }
    im.fill(0);
    fourier.forward(re, im);
    const chroma = new Float32Array(12);
    let before = 0;
    let here = Math.hypot(re[1], im[1]);
    for (let bin = 1; bin < SIZE / 2 - 1; bin++) {
      const after = Math.hypot(re[bin + 1], im[bin + 1]);
      // Only what stands out is a tone.
      if (classes[bin] >= 0 && here > before && here >= after) chroma[classes[bin]] += here;
      before = here;
      here = after;
    }
    steps.push(chroma);
  }
  return { stepSeconds: hop / sampleRate, steps };
}

/**
 * Without steps this gives twelve zeros, for which `keyOf` returns undefined.
 */
export const sumOf = (steps: readonly Float32Array[]): Float32Array =>
  Float32Array.from({ length: 12 }, (_, i) => steps.reduce((sum, step) => sum + step[i], 0));
