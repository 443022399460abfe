/*
 * Sings fixed lyrics and yields four figures for a voice: error of pitch, delay of vowels, edges
 * where notes meet, and time spent. Each phrase is built from its text, sung, and measured
 * together with the curves computed for it. Findings from the six phrases gather in shared lists,
 * and the figures are taken from these at the end. Every phrase is sung once before the timed
 * loop, so that loading isn't counted as singing.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { curvesOf } from '../packages/tessik-engine/src/singer/curves.ts';
import { BUILT_IN_VOICE_FOLDER, describeVoice } from '../packages/tessik-engine/src/singer/index.ts';
import type { SungNote, SungPhrase } from '../packages/tessik-engine/src/singer/phrase.ts';
import { readPhrase } from '../packages/tessik-engine/src/singer/readings.ts';
import { singPhrase, voiceOf } from '../packages/tessik-engine/src/singer/sing.ts';
import { clicks, pitchErrors, quantile, type Sung, vowelDelays } from '../packages/tessik-engine/src/singer/testing.ts';

const SAMPLE_RATE = 48_000;
/** Sixty notes each, in six phrases. */
const LYRICS = {
  zh: [
    '春天的风吹过小河旁边',
    '他说今天不想早点回家',
    '星星在天上看着我和你',
    '可是时间从来不肯停下',
    '请把这首歌带到海那边',
    '等到花开再一起去看她',
  ],
  ja: [
    'はるのかぜがふいてくる',
    'そらにほしがひかるよる',
    'きみとふたりであるこう',
    'かわのみずはつめたくて',
    'ちいさなてをふったひと',
    'あしたもここでうたおう',
  ],
};
/**
 * Steps added to the base pitch of a phrase. Their number also limits its notes: characters after
 * the tenth are dropped.
 */
const MELODY = [0, 2, 4, 7, 9, 7, 4, 2, -3, 0];
const LENGTHS = [0.25, 0.5, 0.25, 0.75, 0.35, 1];
/** Only after these does a vowel have a beginning that can be heard: an h between vowels has voice itself. */
const VOICELESS = new Set(['p', 't', 'k', 's', 'sh', 'x', 'f', 'zh', 'ch', 'j', 'q', 'dz', 'ts']);

/**
 * The strides share no factor with the lengths of their lists, 3 with 10 and 5 with 6, so ten
 * notes go through the whole melody, and index only shifts where a phrase starts. Phrase 0 begins
 * with steps 0, 7, 4 and lengths 0.25, 1, 0.35, so its notes end at 0.25, 1.25 and 1.6 seconds.
 * Each starts where the one before it ended, without a gap.
 */
function phraseOf(text: string, index: number, language: string, pitch: number): SungPhrase {
  let on = 0;
  const notes = [...text].slice(0, MELODY.length).map((word, beat): SungNote => {
    const off = on + LENGTHS[(beat * 5 + index) % LENGTHS.length];
    const note = { on, off, pitch: pitch + MELODY[(beat * 3 + index) % MELODY.length], text: word };
    on = off;
    return { ...note, velocity: 96, mode: 'normal' };
  });
  return { language, notes, lanes: {}, room: 0.6 };
}

/** How a voice sings: in tune, in time, in one piece, and fast enough to be heard at once after an edit. */
async function* singing(name: string, language: keyof typeof LYRICS, singer: Pick<SungPhrase, 'bank'> = {}) {
  const { centre } = await voiceOf(singer);
  const phrases = LYRICS[language].map((text, index) => ({
    ...phraseOf(text, index, language, Math.round(centre)),
    ...singer,
  }));
  // The first one reads dictionaries, and the recordings of a voice that has some.
  for (const phrase of phrases) await singPhrase(phrase, SAMPLE_RATE);
  const cents: number[] = [];
  const delays: number[] = [];
  const edges: number[] = [];
  let seconds = 0;
  let sung = 0;
  for (const phrase of phrases) {
    const start = performance.now();
    const sound = await singPhrase(phrase, SAMPLE_RATE);
    seconds += (performance.now() - start) / 1000;
    sung += phrase.notes.at(-1)!.off;
    const heard: Sung = { phrase, curves: curvesOf(phrase, centre), sound, sampleRate: SAMPLE_RATE };
    const readings = await readPhrase(phrase.notes, language);
    // Leaves out notes that aren't read as sung syllables. A syllable without an onset is left out
    // too, since undefined is not in the set.
    const isVoiceless = (index: number) => {
      const reading = readings[index]!;
      return reading.kind === 'sung' && VOICELESS.has(reading.syllable.onset[0]!);
    };
    // A note whose error is NaN counts as a whole octave off, so that it worsens the figure
    // instead of breaking the quantile.
    cents.push(...pitchErrors(heard).map((error) => (Number.isNaN(error) ? 1200 : Math.abs(error))));
    // Without signs, since an early vowel must not make up for a late one.
    delays.push(...vowelDelays(heard, (_, index) => isVoiceless(index)).map(Math.abs));
    edges.push(
      ...clicks(
        heard,
        phrase.notes.map(({ on }) => on),
      ),
    );
  }
  yield {
    name: `${name}: how far notes are off their pitch, 95 of 100`,
    value: quantile(cents, 0.95),
    unit: 'cents',
    aim: 10,
  };
  yield {
    name: `${name}: how far vowels are off their note, 95 of 100`,
    value: quantile(delays, 0.95),
    unit: 'ms',
    aim: 25,
  };
  yield {
    name: `${name}: the sharpest edge at a joint, against its neighbours`,
    value: Math.max(...edges),
    unit: 'times',
    aim: 2,
  };
  // Three seconds of work for thirty seconds of song give 3 * 60 / 30 = 6, which just meets the
  // aim.
  yield { name: `${name}: a minute of song on one core`, value: (seconds * 60) / sung, unit: 's', aim: 6 };
}

export default async function* singingBench() {
  yield* singing('the simple voice in Chinese', 'zh');
  yield* singing('the simple voice in Japanese', 'ja');
  yield* singing('the recorded voice that comes with the engine', 'ja', { bank: BUILT_IN_VOICE_FOLDER });
  // More recorded voices, which don't come with the sources: a folder of them can be named.
  const more = process.env.KQ_VOICES;
  for (const name of more ? readdirSync(more) : []) {
    const voice = await describeVoice(join(more!, name));
    const language = voice?.languages[0];
    // There are lyrics for these two languages only, and just the first language of a voice is
    // looked at.
    if (voice && (language === 'zh' || language === 'ja')) yield* singing(voice.name, language, { bank: voice.path });
  }
}
