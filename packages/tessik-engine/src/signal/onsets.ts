import { Fourier } from './fourier.ts';

const SIZE = 1024;
export const FLUX_HOP = 256;
/** Onsets that lie closer are one. */
const GAP_SECONDS = 0.05;
/** Steps on either side against which a rise is judged. */
const AROUND = 12;

export interface Onset {
  frame: number;
  /** How clearly it stands out, 0 to 1. */
  strength: number;
  /** The loudest sample of the sound that begins there. */
  peak: number;
}

/** How much louder the spectrum gets from one step to the next, `FLUX_HOP` frames each (of compressed magnitudes). */
export function spectralFlux(samples: Float32Array): Float32Array {
  const fourier = new Fourier(SIZE);
  const window = Float32Array.from({ length: SIZE }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / SIZE));
  const re = new Float32Array(SIZE);
  const im = new Float32Array(SIZE);
  let before = new Float32Array(SIZE / 2);
  let now = new Float32Array(SIZE / 2);
  const flux = new Float32Array(Math.ceil(samples.length / FLUX_HOP) + 1);
  for (let step = 0; step < flux.length; step++) {
    const start = step * FLUX_HOP - SIZE / 2;
    for (let i = 0; i < SIZE; i++) re[i] = (samples[start + i] ?? 0) * window[i];
    im.fill(0);
    fourier.forward(re, im);
    let rise = 0;
    for (let bin = 1; bin < SIZE / 2; bin++) {
      now[bin] = Math.log1p(10 * Math.hypot(re[bin], im[bin]));
      rise += Math.max(0, now[bin] - before[bin]);
    }
    flux[step] = rise / (SIZE / 2);
    const spare = before;
    before = now;
    now = spare;
  }
  return flux;
}

/** The first frame near a step at which the sound reaches a fifth of its height there. */
function attackAt(samples: Float32Array, step: number): number {
  const from = Math.max(0, step * FLUX_HOP - SIZE / 2);
  const end = Math.min(samples.length, step * FLUX_HOP + SIZE / 2);
  let quiet = 0;
  let highest = 0;
  for (let i = Math.max(0, from - FLUX_HOP); i < from; i++) quiet = Math.max(quiet, Math.abs(samples[i]));
  for (let i = from; i < end; i++) highest = Math.max(highest, Math.abs(samples[i]));
  const wanted = quiet + (highest - quiet) / 5;
  for (let i = from; i < end; i++) if (Math.abs(samples[i]) > wanted) return i;
  return Math.min(step * FLUX_HOP, Math.max(samples.length - 1, 0));
}

/** Where sounds begin. */
export function findOnsets(samples: Float32Array, sampleRate: number): Onset[] {
  const flux = spectralFlux(samples);
  const strongest = flux.reduce((most, value) => Math.max(most, value), 0);
  if (strongest < 0.01) return [];
  const onsets: Onset[] = [];
  const gap = GAP_SECONDS * sampleRate;
  for (let step = 0; step < flux.length; step++) {
    const value = flux[step];
    if (value <= (flux[step - 1] ?? 0) || value < (flux[step + 1] ?? 0)) continue;
    let sum = 0;
    let count = 0;
    for (let other = Math.max(0, step - AROUND); other <= step + AROUND && other < flux.length; other++) {
      sum += flux[other];
      count++;
    }
    if (value < (1.6 * sum) / count + 0.04 * strongest) continue;
    const frame = attackAt(samples, step);
    const last = onsets.at(-1);
    const strength = value / strongest;
    if (last && frame - last.frame < gap) {
      last.strength = Math.max(last.strength, strength);
      continue;
    }
    onsets.push({ frame, strength, peak: 0 });
  }
  for (const [index, onset] of onsets.entries()) {
    const end = Math.min(onsets[index + 1]?.frame ?? samples.length, onset.frame + 4 * gap);
    for (let i = onset.frame; i < end; i++) onset.peak = Math.max(onset.peak, Math.abs(samples[i]));
  }
  return onsets;
}
