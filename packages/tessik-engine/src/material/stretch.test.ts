/*
 * Checks stretching and resampling by what would be heard, with sound made here. A steady tone
 * shows that pitch and loudness stay even at another tempo, and a drum-like loop that each hit
 * comes once and on its beat. Two anchors are enough for one speed: they tie the beginnings and
 * the ends of result and source together.
 */
import { expect, test } from 'vitest';
import { pitchAt } from '../../../../tests/harness/music-engine.ts';
import { findOnsets } from '../signal/index.ts';
import { resample } from './resample.ts';
import { stretch } from './stretch.ts';

const RATE = 48_000;
const tone = (seconds: number, rate = RATE) =>
  Float32Array.from({ length: seconds * rate }, (_, i) => 0.5 * Math.sin((2 * Math.PI * 220 * i) / rate));
const highest = (samples: Float32Array) => samples.reduce((most, sample) => Math.max(most, sample), 0);
const stereo = (samples: Float32Array) => Float32Array.from({ length: samples.length * 2 }, (_, i) => samples[i >> 1]);

test('a loop keeps its pitch at another tempo', () => {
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
    // 57 is the note number of 220 Hz, to be met within 0.05 of a semitone.
    expect(pitchAt(stereo(result), 0.5)).toBeCloseTo(57, 1);
    const crests = result.slice(4096, -8192).map(Math.abs);
    expect(highest(crests)).toBeLessThan(0.56);
    // No hole and no bump: each period reaches its crest.
    for (let at = 0; at + 300 < crests.length; at += 300) {
      // A period takes 48,000 / 220, about 218 frames, so 300 hold at least one crest.
      expect(highest(crests.subarray(at, at + 300))).toBeGreaterThan(0.44);
    }
  }
});

/** Drum-like: a beat and noise that die away. */
function hits(): Float32Array {
  const sound = new Float32Array(2 * RATE);
  let noise = 1;
  for (const [i] of sound.entries()) {
    const second = (i % (RATE / 2)) / RATE;
    // Starts from 1 in each run, so the noise is the same every time. Divided by 2 ** 30 and less
    // 1, it lies between -1 and 1.
    noise = (noise * 16_807) % 2_147_483_647;
    const skin = Math.sin(2 * Math.PI * 60 * second) * Math.exp(-second * 15);
    sound[i] = 0.5 * skin + 0.4 * (noise / 2 ** 30 - 1) * Math.exp(-second * 60);
  }
  return sound;
}

test.each([60, 85, 97, 135, 150])('hits of a loop at 120 are heard on the beat at %i, and once', (bpm) => {
  const source = hits();
  // The source has a hit every 24,000 frames; at 60 they are due every 48,000, at 150 every
  // 19,200.
  const beat = (RATE * 60) / bpm;
  const end = Math.round(4 * beat);
  const anchors: [number, number][] = [
    [0, 0],
    [end, source.length],
  ];
  const [result] = stretch([source], anchors, findOnsets(source, RATE));
  const peak = (samples: Float32Array, from: number, to: number) => highest(samples.slice(from, to).map(Math.abs));
  for (let hit = 0; hit < 4; hit++) {
    const wanted = Math.round(hit * beat);
    const before = Math.max(0, wanted - 2000);
    const heard = before + result.subarray(before).findIndex((sample) => Math.abs(sample) > 0.15);
    expect(Math.abs(heard - wanted) / RATE).toBeLessThan(0.002);
    expect(peak(result, wanted, wanted + 480)).toBeCloseTo(peak(source, 0, 480), 1);
    // The hit has mostly died away by now, so a second attack would stand out.
    expect(peak(result, wanted + 960, wanted + 4800)).toBeLessThan(1.15 * peak(source, 800, 4800));
  }
});

test('another sample rate sounds the same', () => {
  const [result] = resample([tone(1, 44_100)], 44_100, RATE);
  const wanted = tone(1);
  expect(result).toHaveLength(RATE);
  // `i` counts from frame 100 of the result, hence the same shift in `wanted`.
  const worst = result.slice(100, -100).map((sample, i) => Math.abs(sample - wanted[i + 100]));
  expect(highest(worst)).toBeLessThan(2e-4);
});
