import type { Network, Port } from '../../networks/index.ts';
import type { PieceWork, Stereo } from './pieces.ts';
import type { SoundReader } from './sound.ts';
import { HOP, Spectrum } from './spectrum.ts';

export interface DemucsNumbers {
  length: number;
  stems: number;
  /** Of the song, where the model was exported without the part that brings every song to one level. */
  level?: Level;
}

interface Level {
  mean: number;
  deviation: number;
}

const SIZE = 4096;
const BINS = SIZE / 2;

const isWave = ({ shape }: Port) => shape.at(-2) === 2;

const FRAMES_AT_ONCE = 2 ** 20;

/** The mean and the deviation of both channels together. */
export function levelOf(song: SoundReader): Level {
  let sum = 0;
  let power = 0;
  for (let at = 0; at < song.frames; at += FRAMES_AT_ONCE) {
    const [left, right] = song.read(at, Math.min(FRAMES_AT_ONCE, song.frames - at));
    for (let i = 0; i < left.length; i++) {
      const middle = (left[i] + right[i]) / 2;
      sum += middle;
      power += middle * middle;
    }
  }
  const mean = sum / song.frames;
  return { mean, deviation: Math.sqrt(Math.max(0, power / song.frames - mean * mean)) + 1e-8 };
}

/** A model that gives all stems at once, each as the sum of a wave and a spectrum. */
export function demucsWork(network: Network, { length, stems, level }: DemucsNumbers): PieceWork {
  const frames = Math.ceil(length / HOP);
  const scale = 1 / Math.sqrt(SIZE);
  const form = { size: SIZE, bins: BINS, frames, length, centre: HOP / 2, scale, silentFrames: 2 };
  const spectrum = network.inputs.length > 1 ? new Spectrum(form) : undefined;
  const middle = Math.ceil(length / 2);
  const { mean, deviation } = level ?? { mean: 0, deviation: 1 };
  return {
    length,
    // The spectrum can't give the first frames of a piece back, and many songs begin with a beat.
    begin: -SIZE,
    centresLast: true,
    weights: Float32Array.from({ length }, (_, i) => (i < middle ? i + 1 : length - i) / middle),
    async run(piece) {
      const [left, right] = piece.map((samples) => samples.map((value) => (value - mean) / deviation));
      const wave = new Float32Array(length * 2);
      wave.set(left);
      wave.set(right, length);
      const feeds = network.inputs.map((port) => [
        port.name,
        isWave(port) || !spectrum
          ? { data: wave, shape: [1, 2, length] }
          : { data: spectrum.toPlanes(left, right), shape: [1, 4, BINS, frames] },
      ]);
      const results = await network.run(Object.fromEntries(feeds));
      const found = Array.from({ length: stems }, (): Stereo => [new Float32Array(length), new Float32Array(length)]);
      for (const [index, data] of results.entries()) {
        const each = data.length / stems;
        for (const [stem, channels] of found.entries()) {
          const own = data.subarray(stem * each, (stem + 1) * each);
          const isSpectrum = spectrum && !isWave(network.outputs[index]);
          const sound = isSpectrum ? spectrum.toSound(own) : [own.subarray(0, length), own.subarray(length)];
          for (const [channel, samples] of channels.entries())
            for (let i = 0; i < length; i++) samples[i] += sound[channel][i] * deviation;
        }
      }
      if (mean !== 0) for (const samples of found.flat()) for (let i = 0; i < length; i++) samples[i] += mean;
      return found;
    },
  };
}
