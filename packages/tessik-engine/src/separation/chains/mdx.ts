import type { Network } from '../../networks/index.ts';
import type { PieceWork, Stereo } from './pieces.ts';
import { HOP, Spectrum } from './spectrum.ts';

/** What such a model was trained with; the first and the last stand in no model's file. */
export interface MdxNumbers {
  /** Of the transform. */
  size: number;
  bins: number;
  frames: number;
  /** By how much its result is too quiet. */
  compensate: number;
}

/** The deepest bins hold nothing that can be heard, and confuse the model. */
const DEAF_BINS = 3;

/** A model that finds one stem in the song's spectrum. The other stem is what remains. */
export function mdxWork(network: Network, { size, bins, frames, compensate }: MdxNumbers): PieceWork {
  const length = HOP * (frames - 1);
  const spectrum = new Spectrum({ size, bins, frames, length, centre: 0, scale: 1, silentFrames: 0 });
  const [input] = network.inputs;
  return {
    length,
    begin: -size / 2,
    centresLast: false,
    weights: Float32Array.from({ length }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * (i + 0.5)) / length)),
    async run([left, right]) {
      const planes = spectrum.toPlanes(left, right);
      for (let plane = 0; plane < 4; plane++) {
        const start = plane * bins * frames;
        planes.fill(0, start, start + DEAF_BINS * frames);
      }
      const [found] = await network.run({ [input.name]: { data: planes, shape: [1, 4, bins, frames] } });
      const main = spectrum.toSound(found).map((samples) => samples.map((value) => value * compensate)) as Stereo;
      const rest = [left, right].map((samples, channel) => samples.map((value, i) => value - main[channel][i]));
      return [main, rest as Stereo];
    },
  };
}
