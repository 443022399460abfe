/*
 * Checks that placing, cutting and looping clips leaves the recording's samples as they were. Each
 * test writes a computed sound to a temporary file, builds a song from commands, and lets `heard`
 * plan and play it block by block into one array. The assertions then compare frames of that array
 * with the source or with another run. The clip positions rely on 1920 ticks lasting one second at
 * the tempo a new song has.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Command } from '@lumivane/core/music';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { songWith } from '../document/testing.ts';
import type { Material } from '../material/index.ts';
import { BLOCK } from './effects/index.ts';
import { Performer } from './performer.ts';
import { Planner } from './plan/index.ts';
import { Banks } from './tracks/index.ts';

const RATE = 48_000;

let folder: string;
const banks = new Banks();
beforeAll(async () => {
  await Banks.ready();
  folder = mkdtempSync(join(tmpdir(), 'cuts-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Writes eight seconds of bare 32-bit floats without a header, so format and length are known only
 * from the `material` beside it. The samples are given back too, for comparing with what is
 * played.
 */
function recording(name: string, at: (second: number) => number): { material: Material; samples: Float32Array } {
  const samples = Float32Array.from({ length: RATE * 8 }, (_, i) => at(i / RATE));
  const file = join(folder, name);
  writeFileSync(file, samples);
  return { material: { file, channels: 1, frames: samples.length, sampleRate: RATE }, samples };
}

/**
 * The `path` has no influence here, because the planner in `heard` answers every request with the
 * one material it was given.
 */
const place = (id: string, startTick: number, offsetSamples: number, lengthSamples: number): Command => ({
  cmd: 'addAudioClip',
  id,
  trackId: 'tape',
  startTick,
  offsetSamples,
  lengthSamples,
  path: 'a.wav',
  sampleRate: RATE,
});

/**
 * Plays from frame `from` and gives the left side only. Index 0 of the result is the first frame
 * played, not the start of the song.
 */
function heard(
  material: Material,
  commands: Command[],
  { from = 0, loop }: { from?: number; loop?: [number, number] } = {},
) {
  const { song } = songWith([{ cmd: 'addTrack', track: { id: 'tape', kind: 'audio' } }, ...commands]);
  const performer = new Performer(RATE, banks);
  performer.update(new Planner(() => material).plan(song.tables).song);
  performer.loop = loop;
  performer.seek(from);
  performer.play();
  // A whole number of blocks, since each turn of the loop below copies a full one.
  const samples = new Float32Array(BLOCK * 1500);
  for (let at = 0; at < samples.length; at += BLOCK) {
    performer.block();
    samples.set(performer.left, at);
  }
  performer.close();
  return samples;
}

test('a recording that was cut ten times sounds as before, to the bit', () => {
  const { material } = recording('tone', (second) => 0.5 * Math.sin(2 * Math.PI * 441 * second));
  const whole: Command[] = [
    { cmd: 'setTempo', points: [{ position: { bar: 1 }, bpm: 97 }] },
    place('a', 101, 4801, 180_000),
  ];
  // Ticks 500, 889 and so on up to 4001; reversed, the first split is at 4001 and the next at
  // 3612.
  const cuts = Array.from({ length: 10 }, (_, index) => 500 + index * 389);
  // From the end on, so that it is always the first part that is cut.
  const split = cuts.reverse().map((atTick): Command => ({ cmd: 'splitAudioClip', audioClipId: 'a', atTick }));
  const before = heard(material, whole);
  const after = heard(material, [...whole, ...split]);
  // Two silent runs would also be equal, so this first makes sure that the tone is heard near its
  // peak of 0.5.
  expect(before.reduce((most, sample) => Math.max(most, sample), 0)).toBeGreaterThan(0.49);
  // Compares with `!==` and no tolerance; -1 means that no frame differs.
  expect(after.findIndex((sample, i) => sample !== before[i])).toBe(-1);
});

// The sound jumps from the source's fourth second back to its first. At 440 Hz whole seconds hold
// whole cycles, so the phase runs on across the seam and only a gap or a fade could lower the
// peaks.
test('parts of a held tone follow each other without a gap', () => {
  const { material } = recording('held', (second) => 0.5 * Math.sin(2 * Math.PI * 440 * second));
  const sound = heard(material, [place('b', 0, 3 * RATE, RATE), place('a', 1920, RATE, RATE)]);
  const around = sound.subarray(RATE - 480, RATE + 480);
  // One cycle lasts 48,000 / 440, about 109 frames, so each window of 110 must contain a peak near
  // 0.5. Steps of 55 let the windows overlap by half, which leaves no place for a short dip
  // between them.
  for (let at = 0; at + 110 < around.length; at += 55)
    expect(Math.max(...around.subarray(at, at + 110).map(Math.abs))).toBeGreaterThan(0.48);
});

test('a hit keeps its attack: on its file’s first frame, at a cut, where playing begins and where a loop turns', () => {
  // A cosine starts at its full height of 0.8, so even a very short fade-in would change the first
  // frames.
  const hit = (second: number) => 0.8 * Math.cos(2 * Math.PI * 300 * second) * Math.exp(-second * 40);
  // The remainder starts a new hit every 24,000 frames, and rounding first undoes the small error
  // of `i / RATE`.
  const { material, samples } = recording('hits', (second) => hit((Math.round(second * RATE) % (RATE / 2)) / RATE));
  const attack = [...samples.subarray(0, 200)];
  const at = (sound: Float32Array, frame: number) => [...sound.subarray(frame, frame + 200)];
  const clips = [place('a', 0, 0, RATE), place('b', 1920, RATE / 2, RATE)];
  const sound = heard(material, clips);
  expect(at(sound, 0)).toEqual(attack);
  expect(at(sound, RATE)).toEqual(attack);
  // Starting half a second in lands on the second hit, in the middle of clip `a`.
  expect(at(heard(material, clips, { from: RATE / 2 }), 0)).toEqual(attack);
  // The loop is 24,000 frames long and playing begins at its start, so frame 24,000 of the result
  // is the first one after the turn.
  const turning = at(heard(material, clips, { from: RATE / 2, loop: [RATE / 2, RATE] }), RATE / 2);
  for (const [index, sample] of turning.entries()) expect(sample).toBeCloseTo(attack[index], 4);
});
