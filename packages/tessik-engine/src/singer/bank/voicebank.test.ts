/*
 * Sings short phrases with a whole voicebank and measures the sound that comes out: pitch, timing,
 * clicks and levels. Most tests go through phraseOf and sing; those that need a damaged or odd
 * recording change a copy of the voice's folder, so the voice itself stays as it is. Times are
 * seconds from the first note, which begins LEAD seconds into the sound.
 */
import { cpSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { soundFile } from '../../../../../tests/harness/sound-file.ts';
import { checkPhrase } from '../check.ts';
import { curvesOf } from '../curves.ts';
import { LEAD, type SungNote, type SungPhrase } from '../phrase.ts';
import { readPhrase } from '../readings.ts';
import { clicks, pitchErrors, type Sung, vowelDelays } from '../testing.ts';
import { openVoicebank } from './voicebank.ts';

const ERITHACUS = join(import.meta.dirname, '..', '..', '..', 'voices', 'erithacus');
const SAMPLE_RATE = 48_000;

/**
 * The notes follow each other without a gap, and the pitches start over after ten words.
 */
function phraseOf(text: string, length = 0.4): SungPhrase {
  const pitches = [48, 50, 52, 55, 57, 55, 52, 50, 45, 48];
  const notes = text.split(' ').map(
    (word, index): SungNote => ({
      on: index * length,
      off: (index + 1) * length,
      pitch: pitches[index % pitches.length],
      text: word,
      velocity: 96,
      mode: 'normal',
    }),
  );
  return { notes, lanes: {}, room: 0.5 };
}

/**
 * The curves need the centre of the opened voicebank, so it is opened first.
 */
async function sing(folder: string, phrase: SungPhrase): Promise<Sung> {
  const voicebank = await openVoicebank(folder);
  const curves = curvesOf(phrase, voicebank!.centre);
  const sound = await voicebank!.sing(phrase, await readPhrase(phrase.notes, 'ja'), curves, SAMPLE_RATE);
  return { phrase, curves, sound, sampleRate: SAMPLE_RATE };
}

/**
 * Root mean square of a stretch. A negative `from` reaches into the lead before the first note.
 */
const levelOf = ({ sound }: Sung, from: number, to: number) => {
  const part = sound.subarray((LEAD + from) * SAMPLE_RATE, (LEAD + to) * SAMPLE_RATE);
  return Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / part.length);
};

it('sings in tune and in time, without a click', async () => {
  const sung = await sing(ERITHACUS, phraseOf('か さ た ち き そ し て こ と'));
  // Written as "not less than", so that a NaN, where no pitch was found, fails as well.
  expect(pitchErrors(sung).filter((cents) => !(Math.abs(cents) < 10))).toEqual([]);
  expect(vowelDelays(sung, () => true).filter((ms) => Math.abs(ms) > 25)).toEqual([]);
  const joints = sung.phrase.notes.map(({ on }) => on);
  expect(clicks(sung, joints).filter((sharpness) => sharpness > 2)).toEqual([]);
});

it('sings all but the syllable whose file is broken', async () => {
  const folder = folderWith();
  cpSync(ERITHACUS, folder, { recursive: true });
  writeFileSync(join(folder, 'so.ogg'), 'no sound');
  const sung = await sing(folder, phraseOf('か そ か'));
  // The middle of each note of 0.4 s, clear of what its neighbours lend to its edges.
  const levels = [0, 0.4, 0.8].map((on) => levelOf(sung, on + 0.1, on + 0.3));
  expect(levels.map((level) => level > 0.05)).toEqual([true, false, true]);
  expect(await checkPhrase({ ...sung.phrase, bank: folder })).toEqual([{ note: 1, kind: 'silent' }]);
});

it('brings a syllable to its note that was recorded far below the others', async () => {
  const folder = folderWith();
  cpSync(ERITHACUS, folder, { recursive: true });
  rmSync(join(folder, 'so.ogg'));
  // Four harmonics on 80 Hz. Where the folder's pitch is above 128 Hz, this lies below the range
  // that is searched at first (128 / 1.6 = 80), and the entry has to be measured again at its own
  // pitch.
  const low = (second: number) =>
    [1, 2, 3, 4].reduce((sum, tone) => sum + Math.sin(2 * Math.PI * 80 * tone * second) / (8 * tone), 0);
  writeFileSync(join(folder, 'so.wav'), soundFile(1, low, 44_100));
  const sung = await sing(folder, phraseOf('か そ か'));
  expect(pitchErrors(sung).filter((cents) => !(Math.abs(cents) < 10))).toEqual([]);
});

it('finds the vowel where the marks of a recording lie far off', async () => {
  const folder = folderWith();
  cpSync(ERITHACUS, folder, { recursive: true });
  // The first entry puts its vowel at 9.999 s, so the beginning of the voice has to be found in
  // the sound. The second is cut from 0.145 to 0.97 s, since a negative cutoff counts from the
  // offset.
  writeFileSync(join(folder, 'oto.ini'), 'ka.wav=ka,0,0,0,9999,9999\na.wav=a,145,203,-825,145,40');
  const sung = await sing(folder, phraseOf('か あ'));
  expect(Math.max(...sung.sound.map(Math.abs))).toBeLessThan(1);
  expect(pitchErrors(sung).filter((cents) => !(Math.abs(cents) < 30))).toEqual([]);
  // One that begins a phrase is marked as if it had a consonant.
  expect(levelOf(await sing(ERITHACUS, phraseOf('あ')), -0.2, -0.05)).toBe(0);
});

it('draws breath, holds a vowel for as long as it is written, and then falls silent', async () => {
  const sung = await sing(ERITHACUS, phraseOf('か AP ら', 3));
  // Late in the note against early in it: the held vowel may lose less than a third of its level.
  expect(levelOf(sung, 2.6, 2.9) / levelOf(sung, 0.5, 0.8)).toBeGreaterThan(0.7);
  // The breath belongs right before the note at 6 s; the earlier part of its own note, from 3.5 to
  // 4 s, has to be exactly silent.
  const breath = levelOf(sung, 5.6, 5.8);
  expect(breath).toBeGreaterThan(0.001);
  expect(breath).toBeLessThan(0.02);
  expect(levelOf(sung, 3.5, 4)).toBe(0);
});
