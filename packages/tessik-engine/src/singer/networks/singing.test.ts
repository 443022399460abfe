/*
 * Sings short phrases through `tasks.sing` in the test's own process and measures the sound that
 * comes out. `writeSinger` puts a small singer into a new folder, with files replaced or left out
 * as a test asks. `sing` then has a phrase sung, reads the stored samples back, and reduces them
 * to a pitch for each note and a way to ask how loud a stretch is. A fault becomes a thrown error,
 * so the table of singers who can't sing can match its words.
 */
import { readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { folderWith } from '../../../../../tests/harness/folder.ts';
import { linguistic, writeSinger } from '../../../../../tests/harness/network-singer.ts';
import { input, model, node, output } from '../../networks/testing.ts';
import type { SungNote, SungPhrase } from '../phrase.ts';
import { pitchAround } from '../testing.ts';
import { tasks } from './tasks.ts';

const RATE = 48_000;
const noteAt = (on: number, off: number, pitch: number, text: string): SungNote => ({
  ...{ on, off, pitch, text },
  velocity: 96,
  mode: 'normal',
});
const NOTES = [noteAt(0, 0.4, 60, 'la'), noteAt(0.4, 0.8, 64, 'mi'), noteAt(0.8, 1.2, 62, '好')];

async function sing(bank: string, more: Partial<SungPhrase> = {}) {
  // Both stems lie in a folder made for this call. A kept pitch is read back instead of predicted,
  // so in a shared folder one phrase would be sung at the pitch of another.
  const folder = folderWith();
  const phrase = { bank, notes: NOTES, lanes: {}, room: 0.5, language: 'zh', ...more };
  const answer = await tasks.sing({
    ...{ phrase, sampleRate: RATE },
    stem: join(folder, 'sound'),
    pitchStem: join(folder, 'pitch'),
  });
  if ('fault' in answer) throw new Error(answer.fault.en);
  // `Uint8Array.from` copies the bytes into a buffer of their own that starts at 0. A Buffer from
  // Node can be a window on a larger one, and `.buffer` would then give all of that.
  const sound = new Float32Array(Uint8Array.from(readFileSync(answer.made.file)).buffer);
  // The sound begins 0.6 seconds before the first note: second 0 is sample 28,800, and -0.5 is
  // sample 4,800.
  const at = (seconds: number) => Math.round((0.6 + seconds) * RATE);
  // Measured in the middle of each note, away from its consonant. Where no pitch is found, NaN
  // fails against whatever number is expected.
  const pitches = phrase.notes.map(({ on, off }) => pitchAround(sound, at((on + off) / 2), RATE) ?? Number.NaN);
  return {
    pitches: pitches.map((pitch) => Math.round(pitch * 4) / 4),
    loudest: (from: number, to: number) =>
      sound.subarray(at(from), at(to)).reduce((most, value) => Math.max(most, Math.abs(value)), 0),
  };
}

/**
 * One step at the very start of the sound, so the value holds for the whole phrase.
 */
const lane = (value: number) => [{ seconds: -0.6, value, interp: 'step' as const }];

test('sings each word at its pitch, its vowel on its note and its consonant before', async () => {
  const { pitches, loudest } = await sing(writeSinger(folderWith()));
  // The network for the pitch sings a semitone higher than it is written.
  expect(pitches).toEqual([61, 65, 63]);
  expect(loudest(-0.5, -0.1)).toBe(0);
  // Just before a note only its soft consonant may be heard, and just after it the vowel must be
  // there. For the note at 0.4 that means 0.38 to 0.39 and 0.41 to 0.43.
  for (const { on } of NOTES) {
    expect(loudest(on - 0.02, on - 0.01)).toBeLessThan(0.03);
    expect(loudest(on + 0.01, on + 0.03)).toBeGreaterThan(0.1);
  }
  expect(loudest(1.22, 1.4)).toBeLessThan(0.01);
});

const effort = (expression: number) => ({ effort: { soundSteps: 20, pitchSteps: 20, expression } });

interface Way {
  what: string;
  phrase?: Partial<SungPhrase>;
  changes?: Parameters<typeof writeSinger>[1];
  pitches: number[];
}

// The lanes are in cents: 7000 is pitch 70 whatever the note, and -200 takes two semitones off 61,
// 65 and 63. Expression scales the semitone that the network adds, so a written 60 stays 60 at 0
// and becomes 62 at 2.
test.each<Way>([
  { what: 'a drawn pitch', phrase: { lanes: { pitch_abs: lane(7000) } }, pitches: [70, 70, 70] },
  { what: 'a bend', phrase: { lanes: { pitch: lane(-200) } }, pitches: [59, 63, 61] },
  { what: 'no expression', phrase: effort(0), pitches: [60, 64, 62] },
  { what: 'more expression than networks know', phrase: effort(2), pitches: [62, 66, 64] },
  { what: 'no network for the pitch', changes: { 'dspitch/dsconfig.yaml': null }, pitches: [60, 64, 62] },
  {
    what: 'a pitch that hears stretches',
    changes: { 'dspitch/words.onnx': linguistic('word_dur') },
    pitches: [61, 65, 63],
  },
  { what: 'no network for lengths', changes: { 'dsdur/dsconfig.yaml': null }, pitches: [61, 65, 63] },
])('sings with $what', async ({ phrase = {}, changes = {}, pitches }) => {
  expect(await sing(writeSinger(folderWith(), changes), phrase)).toMatchObject({ pitches });
});

test('follows a lane of its own, and sings what it doesn’t know like its neighbour', async () => {
  const bank = writeSinger(folderWith());
  const words = NOTES.map((one, index) => ({ ...one, text: ['さ', 'love', '-'][index] }));
  const [plain, tense] = [await sing(bank), await sing(bank, { lanes: { tension: lane(1) }, notes: words })];
  expect(tense.pitches).toEqual(plain.pitches);
  // With 0 digits `toBeCloseTo` allows a difference below 0.5, so a ratio between 1.5 and 2.5
  // passes.
  expect(tense.loudest(0.1, 0.3) / plain.loudest(0.1, 0.3)).toBeCloseTo(2, 0);
});

test('breathes between words, and stops where nothing is to be sung', async () => {
  const breath = { on: 0.4, off: 0.8, text: 'AP', velocity: 96, mode: 'normal' as const };
  const notes = [NOTES[0], breath, noteAt(0.8, 1.2, 64, '啊'), noteAt(1.2, 1.6, 64, 'SP')];
  const { pitches, loudest } = await sing(writeSinger(folderWith()), { notes });
  // The breath has no pitch to compare, and SP must be silent although a pitch is written for it.
  expect([pitches[0], pitches[2]]).toEqual([61, 65]);
  expect(loudest(0.45, 0.75)).toBeLessThan(0.02);
  expect(loudest(1.25, 1.55)).toBe(0);
});

const FEW = 'phonemes: few.txt\nhidden_size: 4\nlinguistic: words.onnx\npitch: pitch.onnx';
/**
 * Replaces the whole file: besides the list of sounds and the hidden size, it says only what a row
 * adds.
 */
const config = (more: string) => ({ 'dsconfig.yaml': `phonemes: phonemes.txt\nhidden_size: 4\n${more}` });

test.each<[told: string, changes: Parameters<typeof writeSinger>[1]]>([
  ['Its vocoder “sine” is missing: put its files', { 'dsvocoder/vocoder.yaml': null }],
  ['The vocoder doesn’t fit', { 'dsvocoder/vocoder.yaml': 'model: sine.onnx\nhop_size: 256' }],
  ['The file acoustic.onnx is missing', { 'acoustic.onnx': null }],
  ['acoustic.onnx can’t be used', { 'acoustic.onnx': '' }],
  ['acoustic.onnx can’t be used', { 'acoustic.onnx': new Uint8Array(5000).fill(7) }],
  ['asks for “tension”', { 'dsvariance/dsconfig.yaml': null }],
  ['../../../etc/passwd lies outside', config('acoustic: ../../../etc/passwd')],
  ['/etc/passwd lies outside', config('acoustic: /etc/passwd')],
  ['link.onnx lies outside', config('acoustic: link.onnx')],
  ['No file is named for acoustic', config('acoustic: [1, 2]')],
  ['hop_size can’t be 1', config('hop_size: 1')],
  ['sample_rate can’t be fast', config('sample_rate: fast')],
  ['dsconfig.yaml is damaged', { 'dsconfig.yaml': 'phonemes: [' }],
  ['dsconfig.yaml is damaged', { 'dsconfig.yaml': aliases() }],
  ['dsconfig.yaml is too large', { 'dsconfig.yaml': '#'.repeat(200_000) }],
  ['phonemes.json is damaged', { ...config('phonemes: phonemes.json'), 'phonemes.json': '{"SP": -1}' }],
  ['soft.emb is damaged', { 'embeds/soft.emb': new Uint8Array(15) }],
  ['Its list of sounds lacks l', { 'dspitch/dsconfig.yaml': FEW, 'dspitch/few.txt': 'SP' }],
  ['The dictionary dsdict.yaml is missing', { 'dsdur/dsdict.yaml': null }],
  ['The model gives no mel', { 'acoustic.onnx': nonsense() }],
])('a singer who can’t sing says why: %s', async (told, changes) => {
  const bank = writeSinger(folderWith({ elsewhere: 'x' }), changes);
  // Each row gets this link, but only one config names it: the name lies inside the singer's
  // folder, its target doesn't.
  symlinkSync('/etc/passwd', join(bank, 'link.onnx'));
  await expect(sing(bank)).rejects.toThrow(told);
});

/** Numbers that are none. */
function nonsense(): Buffer {
  const frames = ['one', 'frames'];
  // A finite number minus itself is 0, and 0 / 0 is NaN. The model runs and has an output named
  // mel, but with no usable number in it.
  const nodes = [node('Sub', ['f0', 'f0'], 'nothing'), node('Div', ['nothing', 'nothing'], 'mel')];
  return model(...nodes, input('f0', frames), output('mel', frames));
}

/** A few lines that would become a billion. */
function aliases(): string {
  // a1 lists a0 ten times and a2 lists a1 ten times, so a2 stands for 100 values and a3 for 1000.
  // The text stays short while its meaning grows tenfold with each row.
  const rows = Array.from({ length: 10 }, (_, i) => `a${i + 1}: &a${i + 1} [${Array(10).fill(`*a${i}`).join(', ')}]`);
  return ['a0: &a0 [x]', ...rows].join('\n');
}
