import { LEAD, type SungPhrase, TAIL } from '../phrase.ts';
import { REST, spansOf } from '../spans.ts';
import type { Reading } from '../syllable.ts';
import type { Dictionary, Spelled } from './dictionary.ts';

const SILENCE = 'SP';
const BREATH = 'AP';

/** One sound of the singer's, in seconds from the phrase's first note. */
export interface Sound {
  name: string;
  start: number;
  end: number;
  /** A vowel or a silence, with which a stretch begins. */
  isFirst?: boolean;
}

/** What is sung from one vowel to the next. */
interface Word extends Spelled {
  on: number;
  off: number;
  /** The note with which it begins. */
  note: number;
  pitch: number;
}

/** Sounds that share a stretch of time, as the network for lengths wants them: each stretch begins with a vowel. */
export interface Stretch {
  sounds: string[];
  /** The semitone of each. */
  pitches: number[];
  seconds: number;
}

/** For each sound of the stretches, how long it would be; they are fitted to their time afterwards. */
export type Guess = (stretches: readonly Stretch[]) => Promise<readonly number[]>;

/** Before the first word the network hears so much silence, in which its consonants lie. */
const AHEAD = 0.5;
/** Where a song has no time before its first note, the vowel may come so late. */
const LATEST = 0.06;
const CONSONANT = 0.08;
/** Of a short word so much stays for its vowel. */
const LEAST_VOWEL = 0.4;
const MIDDLE = 60;

function wordsOf(phrase: SungPhrase, readings: readonly Reading[], dictionary: Dictionary): Word[] {
  const pitchOf = (note: number) => phrase.notes[note].pitch ?? MIDDLE;
  const sung = spansOf(phrase, readings).map(({ notes: [note], syllable, on, off }) => ({
    ...dictionary.spell(syllable),
    ...{ on, off, note, pitch: pitchOf(note) },
  }));
  const breaths = phrase.notes.flatMap(({ on, off }, note) =>
    readings[note]?.kind === 'breath' ? { before: [], from: [BREATH], on, off, note, pitch: pitchOf(note) } : [],
  );
  const words = [...sung, ...breaths].sort((a, b) => a.on - b.on);
  return words.flatMap((word, index) => {
    const next = words[index + 1];
    if (!next) return word;
    if (next.on - word.off < REST) return { ...word, off: next.on };
    return [word, { ...word, before: [], from: [SILENCE], on: word.off, off: next.on, note: -1 }];
  });
}

function stretchesOf(words: readonly Word[]): Stretch[] {
  const silence = { from: [SILENCE], on: words[0].on - AHEAD, off: words[0].on, pitch: words[0].pitch };
  return [silence, ...words].map(({ from, on, off, pitch }, index): Stretch => {
    const next = words[index];
    const before = next?.before ?? [];
    const pitches = [...from.map(() => pitch), ...before.map(() => next.pitch)];
    return { sounds: [...from, ...before], pitches, seconds: Math.max(0, off - on) };
  });
}

/** Without a network for it: consonants are short, and the vowel takes the rest. */
export const usualLengths =
  (dictionary: Dictionary): Guess =>
  async (stretches) =>
    stretches.flatMap(({ sounds, seconds }) => {
      const held = Math.max(
        0,
        sounds.findIndex((sound) => dictionary.isVowel(sound)),
      );
      const vowel = Math.max(LEAST_VOWEL * seconds, seconds - CONSONANT * (sounds.length - 1));
      return sounds.map((_, index) => (index === held ? vowel : CONSONANT));
    });

/** Set by hand: each sound begins so long after its note does. It never leaves the place between its neighbours. */
function shift(sounds: Sound[], first: number, on: number, offsets: readonly number[]): void {
  for (const [index, offset] of offsets.entries()) {
    const sound = sounds[first + index];
    const before = sounds[first + index - 1];
    if (!Number.isFinite(offset)) continue;
    sound.start = Math.min(Math.max(on + offset, before.start), sound.end);
    before.end = sound.start;
  }
}

/** When which sound is sung, from `LEAD` before the first note to `TAIL` after the last, without a gap. */
export async function layOut(
  phrase: SungPhrase,
  readings: readonly Reading[],
  dictionary: Dictionary,
  guess: Guess,
): Promise<Sound[]> {
  const words = wordsOf(phrase, readings, dictionary);
  const end = phrase.notes.reduce((last, { off }) => Math.max(last, off), 0);
  if (words.length === 0) return [{ name: SILENCE, start: -LEAD, end: end + TAIL, isFirst: true }];
  const stretches = stretchesOf(words);
  const lengths = [...(await guess(stretches))].map((length) => Math.max(0, length));

  const sounds: Sound[] = [];
  const add = (names: readonly string[], own: readonly number[], from: number, to: number, isStretch = true) => {
    const whole = own.reduce((sum, length) => sum + length, 0);
    let start = from;
    for (const [index, name] of names.entries()) {
      const share = whole > 0 ? own[index] / whole : 1 / names.length;
      const next = index === names.length - 1 ? to : start + (to - from) * share;
      sounds.push({ name, start, end: next, ...(isStretch && index === 0 && { isFirst: true }) });
      start = next;
    }
  };
  const [{ on, off, before }] = words;
  const first = lengths.splice(0, 1 + before.length).slice(1);
  const wanted = first.reduce((sum, length) => sum + length, 0);
  const late = Math.min(Math.max(0, wanted - phrase.room), LATEST, (off - on) / 2);
  const vowel = on + late;
  const start = vowel - Math.min(wanted, phrase.room + late);
  add([SILENCE], [1], -LEAD, start);
  add(before, first, start, vowel, false);
  for (const [index, { sounds: names }] of stretches.slice(1).entries()) {
    const word = words[index];
    add(names, lengths.splice(0, names.length), index === 0 ? vowel : word.on, word.off);
  }
  add([SILENCE], [1], words.at(-1)!.off, Math.max(end, words.at(-1)!.off) + TAIL);

  let at = 1;
  for (const { before: own, from, note } of words) {
    const { on: noteOn, phonemeOffsets = [] } = phrase.notes[note] ?? {};
    const count = own.length + from.length;
    if (phonemeOffsets.length === count) shift(sounds, at, noteOn!, phonemeOffsets);
    at += count;
  }
  return sounds;
}
