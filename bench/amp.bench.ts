/*
 * Measures how much of one core's time a neural guitar amp takes when it runs live. A model with
 * made-up weights is turned into JSON and read back by `readAmp`, then an `Amp` processes 4000
 * stereo blocks one after another. The median time of a block is set against the time that the
 * block lasts as sound.
 */
import { Amp } from '../packages/tessik-engine/src/sound/effects/amp/amp.ts';
import { readAmp } from '../packages/tessik-engine/src/sound/effects/amp/file.ts';
import { BLOCK } from '../packages/tessik-engine/src/sound/effects/effect.ts';
import { median } from './measuring.ts';

const SAMPLE_RATE = 48_000;
const DILATIONS = [1, 2, 4, 8, 16, 32, 64, 128, 256, 512];
const ARRAY = { kernel_size: 3, dilations: DILATIONS, activation: 'Tanh' };

/** As large as nearly all models that people have. */
const STANDARD = {
  architecture: 'WaveNet',
  config: {
    layers: [
      { ...ARRAY, input_size: 1, channels: 16, head_size: 8 },
      { ...ARRAY, input_size: 16, channels: 8, head_size: 1, head_bias: true },
    ],
  },
  weights: Array.from({ length: 13_802 }, (_, index) => 0.05 * Math.sin(1.7 * index)),
};

/** A guitar amp plays live, beside all else that a song holds. */
export default function* ampBench() {
  const amp = new Amp({ ...readAmp(JSON.stringify(STANDARD)) }, {}, SAMPLE_RATE);
  const sides = [new Float32Array(BLOCK), new Float32Array(BLOCK)] as const;
  const times = Array.from({ length: 4000 }, (_, block) => {
    // Filled before the clock starts, so the signal's making isn't timed. The sine runs on from
    // block to block without a jump.
    for (const side of sides) for (let at = 0; at < BLOCK; at++) side[at] = Math.sin((block * BLOCK + at) * 0.05);
    const start = performance.now();
    amp.process(...sides);
    return performance.now() - start;
  });
  // The first 1000 blocks are warm-up. A block of 480 samples would last 480 × 1000 / 48,000 = 10
  // ms, so a median of 1 ms would give 0.1, shown as 10 %.
  const share = median(times.slice(1000)) / ((BLOCK * 1000) / SAMPLE_RATE);
  yield { name: 'a guitar amp of the usual size, of one core', value: share * 100, unit: '%', aim: 10 };
}
