/*
 * Renders short phrases through `singPhrase` and measures the samples. One test holds a ten-word
 * melody to limits on pitch, timing and clicks, and the other feeds in broken or extreme phrases
 * that must still give bounded, audible sound.
 */
import { expect, test } from 'vitest';
import { curvesOf } from '../curves.ts';
import type { SungNote, SungPhrase } from '../phrase.ts';
import { singPhrase } from '../sing.ts';
import { clicks, pitchErrors, vowelDelays } from '../testing.ts';

const note = (on: number, length: number, text: string, more: Partial<SungNote> = {}): SungNote => ({
  ...{ on, off: on + length, text, pitch: 60, velocity: 96, mode: 'normal' },
  ...more,
});
const melody = [60, 62, 64, 67, 69, 67, 64, 62, 57, 60];
const line = (text: string, length = 0.4): SungPhrase => ({
  language: 'zh',
  notes: [...text].map((word, index) => note(index * length, length, word, { pitch: melody[index % 10] })),
  lanes: {},
  room: 0.6,
});

test('sings ten words in tune and in time, without a click, and twice the same', async () => {
  const phrase = line('他看茶草西去找花出来');
  const sound = await singPhrase(phrase, 48_000);
  const sung = { phrase, curves: curvesOf(phrase, 60), sound, sampleRate: 48_000 };
  // Negated so that a NaN error stays in the list and fails too; `>= 10` would let it through.
  expect(pitchErrors(sung).filter((cents) => !(Math.abs(cents) < 10))).toEqual([]);
  // Its l is voiced, at 0.85 in `CONSONANTS`, whereas the other nine words begin with sounds that
  // have no voice before the vowel.
  const begins = ({ text }: SungNote) => text !== '来';
  expect(vowelDelays(sung, begins).filter((ms) => Math.abs(ms) > 25)).toEqual([]);
  const joints = phrase.notes.map(({ on }) => on);
  expect(clicks(sung, joints).filter((edge) => edge > 2)).toEqual([]);
  expect(await singPhrase(phrase, 48_000)).toEqual(sound);
});

const step = (value: number) => [{ seconds: 0, value, interp: 'step' as const }];
test.each<[string, Partial<SungPhrase>]>([
  ['lanes without numbers', { lanes: { pitch: step(Number.NaN), pitch_abs: step(1e9), loudness: step(Number.NaN) } }],
  ['notes of no length', { notes: [note(0, 0, '啦'), note(0, 0, '啦'), note(0.5, 0.5, '啦')] }],
  ['notes without numbers', { notes: [note(0, 1, '啦', { pitch: Number.NaN, velocity: Number.NaN })] }],
  ['pitches that nobody has', { notes: [note(0, 0.5, '啦', { pitch: 1e4 }), note(0.5, 0.5, '啦', { pitch: -500 })] }],
  ['thousands of notes', { notes: Array.from({ length: 5000 }, (_, index) => note(index / 1000, 0.001, '啦')) }],
  ['a song that begins with a consonant', { room: 0 }],
])('bears %s', async (_, strange) => {
  // Each row replaces whole fields of a one-word phrase, so `room: 0` keeps the word but leaves
  // its sh no silence beforehand.
  const sound = await singPhrase({ ...line('是'), ...strange }, 48_000);
  expect(sound.every((value) => Math.abs(value) < 2)).toBe(true);
  // Fails on silence, and on an empty result, which `every` above would accept.
  expect(sound.some((value) => Math.abs(value) > 0.01)).toBe(true);
});
