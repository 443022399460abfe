import { expect, test } from 'vitest';
import { pitchAt } from '../../../../tests/harness/music-engine.ts';
import { resample } from './resample.ts';
import { stretch } from './stretch.ts';

const RATE = 48_000;
const tone = (seconds: number, rate = RATE) =>
  Float32Array.from({ length: seconds * rate }, (_, i) => 0.5 * Math.sin((2 * Math.PI * 220 * i) / rate));
const highest = (samples: Float32Array) => samples.reduce((most, sample) => Math.max(most, sample), 0);
const stereo = (samples: Float32Array) => Float32Array.from({ length: samples.length * 2 }, (_, i) => samples[i >> 1]);

test('a loop keeps its pitch at another tempo, and its hits fall where they belong', () => {
  for (const speed of [0.7, 1, 1.3]) {
    const source = tone(2);
    const length = Math.round(source.length / speed);
    const [result] = stretch(
      [source],
      [
        [0, 0],
        [length, source.length],
      ],
    );
    expect(result).toHaveLength(length);
    expect(pitchAt(stereo(result), 0.5)).toBeCloseTo(57, 1);
    const crests = result.slice(4096, -8192).map(Math.abs);
    expect(highest(crests)).toBeLessThan(0.56);
    // No hole and no bump: each period reaches its crest.
    for (let at = 0; at + 300 < crests.length; at += 300) {
      expect(highest(crests.subarray(at, at + 300))).toBeGreaterThan(0.44);
    }

    const clicks = new Float32Array(2 * RATE);
    for (let beat = 0; beat < 4; beat++) clicks.fill(1, beat * 24_000 + 6000, beat * 24_000 + 6040);
    const [moved] = stretch(
      [clicks],
      [
        [0, 0],
        [length, clicks.length],
      ],
    );
    for (let beat = 0; beat < 4; beat++) {
      const wanted = (beat * 24_000 + 6000) / speed;
      const near = moved.subarray(wanted - 1500, wanted + 1500);
      expect(highest(near)).toBeGreaterThan(0.3);
    }
  }
});

test('another sample rate sounds the same', () => {
  const [result] = resample([tone(1, 44_100)], 44_100, RATE);
  const wanted = tone(1);
  expect(result).toHaveLength(RATE);
  const worst = result.slice(100, -100).map((sample, i) => Math.abs(sample - wanted[i + 100]));
  expect(highest(worst)).toBeLessThan(2e-4);
});
