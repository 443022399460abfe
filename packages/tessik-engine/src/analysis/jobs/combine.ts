import type { Ensemble, Phase } from '@lumivane/core/music';
import { resample } from '../../material/index.ts';
import { Fourier } from '../../signal/index.ts';
import { monoOf, type Sound } from './read.ts';

const SIZE = 4096;
const HOP = SIZE / 4;
/** What the squared windows add up to at this overlap. */
const OVERLAP = 1.5;

/** All with the first one's rate, the most channels and the greatest length. */
function alike(sounds: readonly Sound[]): { sampleRate: number; sounds: Float32Array[][] } {
  const { sampleRate } = sounds[0];
  const even = sounds.map((sound) => resample(sound.channels, sound.sampleRate, sampleRate));
  const count = Math.max(...even.map((channels) => channels.length));
  const length = Math.max(...even.map(([first]) => first.length));
  const padded = (samples: Float32Array) => {
    if (samples.length === length) return samples;
    const longer = new Float32Array(length);
    longer.set(samples);
    return longer;
  };
  const filled = even.map((channels) =>
    Array.from({ length: count }, (_, index) => padded(channels[index] ?? channels[0])),
  );
  return { sampleRate, sounds: filled };
}

interface Spectrum {
  re: Float32Array;
  im: Float32Array;
}
const emptySpectrum = (): Spectrum => ({ re: new Float32Array(SIZE), im: new Float32Array(SIZE) });

const fourier = new Fourier(SIZE);
const hann = Float32Array.from({ length: SIZE }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / SIZE));

/** Goes through signals of one length in overlapping pieces, and tells the spectra of each. */
function eachSpectra(signals: readonly Float32Array[], tell: (spectra: Spectrum[], start: number) => void): void {
  const spectra = signals.map(emptySpectrum);
  for (let start = HOP - SIZE; start < signals[0].length; start += HOP) {
    for (const [index, { re, im }] of spectra.entries()) {
      const signal = signals[index];
      for (let i = 0; i < SIZE; i++) re[i] = (signal[start + i] ?? 0) * hann[i];
      im.fill(0);
      fourier.forward(re, im);
    }
    tell(spectra, start);
  }
}

/** One signal of several; `choose` writes each spectrum into the first one. */
function throughSpectra(signals: readonly Float32Array[], choose: (spectra: Spectrum[]) => void): Float32Array {
  const result = new Float32Array(signals[0].length);
  eachSpectra(signals, (spectra, start) => {
    choose(spectra);
    const { re, im } = spectra[0];
    fourier.inverse(re, im);
    const end = Math.min(SIZE, result.length - start);
    for (let i = Math.max(0, -start); i < end; i++) result[start + i] += (re[i] * hann[i]) / SIZE / OVERLAP;
  });
  return result;
}

const wins = (ensemble: Ensemble, own: number, best: number) => (ensemble === 'min' ? own < best : own > best);

/** Several versions of one recording as one. By wave, each moment is chosen by itself; else each pitch of a moment. */
export function ensembleOf(given: readonly Sound[], { algorithm, wav }: { algorithm: Ensemble; wav: boolean }) {
  const { sampleRate, sounds } = alike(given);
  const channels = sounds[0].map((_, channel) => {
    const versions = sounds.map((sound) => sound[channel]);
    if (algorithm === 'average')
      return versions[0].map((_value, i) => versions.reduce((sum, version) => sum + version[i], 0) / versions.length);
    if (wav)
      return versions[0].map((first, i) =>
        versions.reduce((best, { [i]: own }) => (wins(algorithm, Math.abs(own), Math.abs(best)) ? own : best), first),
      );
    return throughSpectra(versions, ([first, ...others]) => {
      for (let bin = 0; bin < SIZE; bin++)
        for (const { re, im } of others)
          if (wins(algorithm, re[bin] ** 2 + im[bin] ** 2, first.re[bin] ** 2 + first.im[bin] ** 2)) {
            first.re[bin] = re[bin];
            first.im[bin] = im[bin];
          }
    });
  });
  return { sampleRate, channels };
}

/** The delay is first looked for in every eighth sample, and then around there in all. */
const COARSE = 8;
const SEARCHED_SECONDS = 300;
const FINE_SECONDS = 10;

const coarseOf = (signal: Float32Array, count: number): Float32Array =>
  Float32Array.from({ length: Math.floor(Math.min(count, signal.length) / COARSE) }, (_, i) => {
    let sum = 0;
    for (let k = 0; k < COARSE; k++) sum += signal[i * COARSE + k];
    return sum;
  });

/** By how many samples `other` comes late in `signal`; negative when it comes early. */
function delayOf(signal: Float32Array, other: Float32Array, sampleRate: number): number {
  const count = SEARCHED_SECONDS * sampleRate;
  const a = coarseOf(signal, count);
  const b = coarseOf(other, count);
  const size = 2 ** Math.ceil(Math.log2(a.length + b.length + 2));
  const large = new Fourier(size);
  const re = new Float32Array(size);
  const im = new Float32Array(size);
  // Two real signals fit into one complex one; their spectra are its even and its odd half.
  re.set(a);
  im.set(b);
  large.forward(re, im);
  const crossRe = new Float32Array(size);
  const crossIm = new Float32Array(size);
  for (let k = 0; k < size; k++) {
    const j = (size - k) % size;
    const aRe = (re[k] + re[j]) / 2;
    const aIm = (im[k] - im[j]) / 2;
    const bRe = (im[k] + im[j]) / 2;
    const bIm = (re[j] - re[k]) / 2;
    crossRe[k] = aRe * bRe + aIm * bIm;
    crossIm[k] = aIm * bRe - aRe * bIm;
  }
  large.inverse(crossRe, crossIm);
  let best = 0;
  for (let k = 0; k < size; k++) if (Math.abs(crossRe[k]) > Math.abs(crossRe[best])) best = k;
  const rough = (best > size / 2 ? best - size : best) * COARSE;

  const from = Math.max(0, rough, Math.floor(signal.length / 2 - (FINE_SECONDS * sampleRate) / 2));
  const to = Math.min(signal.length, from + FINE_SECONDS * sampleRate);
  const likeness = (delay: number) => {
    let sum = 0;
    for (let i = from; i < to; i++) sum += signal[i] * (other[i - delay] ?? 0);
    return Math.abs(sum);
  };
  const near = Array.from({ length: 4 * COARSE + 1 }, (_, i) => rough - 2 * COARSE + i);
  const found = near.map(likeness);
  return near[found.indexOf(Math.max(...found))];
}

export interface Alignment {
  phase: Phase;
  /** Where the first file is silent, the result is too. */
  matchSilence: boolean;
  /** Fits the second file at each pitch by itself, not only as a whole. */
  specMatch: boolean;
}

const SILENT = 0.001;

/** The first sound without the second, wherever in it that begins and however loud it is there. */
export function subtracted(given: readonly [Sound, Sound], { phase, matchSilence, specMatch }: Alignment) {
  const { sampleRate, sounds } = alike(given);
  const [whole, part] = sounds;
  const delay = delayOf(monoOf(whole), monoOf(part), sampleRate);
  const moved = part.map((samples) => samples.map((_, i) => samples[i - delay] ?? 0));
  const signed = (value: number) => (phase === 'auto' ? value : phase === 'keep' ? Math.abs(value) : -Math.abs(value));
  const aligned = whole.map((signal, channel) => {
    const other = moved[channel];
    if (!specMatch) {
      let common = 0;
      let power = 1e-12;
      for (let i = 0; i < signal.length; i++) {
        common += signal[i] * other[i];
        power += other[i] * other[i];
      }
      const gain = signed(common / power);
      return other.map((value) => value * gain);
    }
    const common = emptySpectrum();
    const power = new Float32Array(SIZE).fill(1e-9);
    eachSpectra([signal, other], ([a, b]) => {
      for (let k = 0; k < SIZE; k++) {
        common.re[k] += a.re[k] * b.re[k] + a.im[k] * b.im[k];
        common.im[k] += a.im[k] * b.re[k] - a.re[k] * b.im[k];
        power[k] += b.re[k] ** 2 + b.im[k] ** 2;
      }
    });
    return throughSpectra([other], ([{ re, im }]) => {
      for (let k = 0; k < SIZE; k++) {
        const x = common.re[k] / power[k];
        const y = common.im[k] / power[k];
        const before = re[k];
        re[k] = before * x - im[k] * y;
        im[k] = before * y + im[k] * x;
      }
    });
  });
  const rest = whole.map((signal, channel) =>
    signal.map((value, i) => (matchSilence && isSilent(signal, i) ? 0 : value - aligned[channel][i])),
  );
  return { sampleRate, rest, aligned, delaySeconds: delay / sampleRate };
}

/** Within 5 ms around a sample, looked at sparsely. */
function isSilent(signal: Float32Array, at: number): boolean {
  for (let i = at - 240; i <= at + 240; i += 24) if (Math.abs(signal[i] ?? 0) > SILENT) return false;
  return true;
}
