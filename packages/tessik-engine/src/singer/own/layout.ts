import type { SungNote, SungPhrase } from '../phrase.ts';
import { REST, spansOf } from '../spans.ts';
import type { Consonant, Reading, Vowel } from '../syllable.ts';
import { CONSONANTS } from './sounds.ts';

/** One sound of the mouth, in seconds from the phrase's first note. */
export interface Sounding {
  /** The note to which it belongs. */
  note: number;
  sound: Vowel | Consonant;
  start: number;
  end: number;
  /** The vowel beside a consonant; none beside one that hums by itself. */
  beside?: Vowel;
}

/** What is sung on one note and on those that hold it. */
export interface Word {
  notes: number[];
  sounds: Sounding[];
  on: number;
  off: number;
  /** Follows the word before without a rest. */
  joined: boolean;
}

/** Consonants lie before their note, in the end of the one before: at most so much of that. */
const BORROWED = 0.45;
/** Where a song has no time before its first note, the vowel may come so late. */
const LATEST = 0.06;
/** Consonants side by side are shorter than alone. */
const CLUSTERED = 0.7;
/** A vowel on the way to or from the one that is held. */
const PASSING = { seconds: 0.09, ofWord: 0.25 };
const ENDING = 0.4;

const lengthOf = (consonants: readonly Consonant[]): number => {
  const ms = consonants.flatMap((one) => CONSONANTS[one]).reduce((sum, gesture) => sum + gesture.ms, 0);
  return (ms / 1000) * (consonants.length > 1 ? CLUSTERED : 1);
};

/** Lays sounds one after the other, each with its share. */
function inTurn(sounds: readonly Sounding['sound'][], lengths: readonly number[], start: number, end: number) {
  const whole = lengths.reduce((sum, length) => sum + length, 0) || 1;
  let at = start;
  return sounds.map((sound, index) => {
    const from = at;
    at += ((end - start) * lengths[index]) / whole;
    return { sound, start: from, end: at };
  });
}

/** Set by hand: each sound begins so long after the note does. It never leaves the place between its neighbours. */
function shifted(sounds: Omit<Sounding, 'note'>[], { on, phonemeOffsets: offsets }: SungNote): void {
  offsets?.slice(0, sounds.length).forEach((offset, index) => {
    if (!Number.isFinite(offset)) return;
    const sound = sounds[index];
    const before = sounds[index - 1];
    const start = Math.min(Math.max(on + offset, before?.start ?? sound.start - LATEST), sound.end);
    if (before) before.end = start;
    sound.start = start;
  });
}

/** When which sound is sung. */
export function layOut(phrase: SungPhrase, readings: readonly Reading[]): Word[] {
  const spans = spansOf(phrase, readings);
  const onsets = spans.map(({ syllable, on, rest }, index) => {
    const before = spans[index - 1];
    const wanted = lengthOf(syllable.vowels.length > 0 ? syllable.onset : []);
    const joined = before !== undefined && on - before.off < REST;
    const free = rest + (joined ? BORROWED * (before.off - before.on) : 0);
    const late = joined ? 0 : Math.min(Math.max(0, wanted - free), LATEST);
    return { joined, vowel: on + late, start: on + late - Math.min(wanted, free + late) };
  });
  return spans.map(({ notes, syllable, on, off }, index): Word => {
    const { joined, vowel, start } = onsets[index];
    const next = onsets[index + 1];
    const end = Math.max(vowel, next?.joined ? next.start : off);
    const { vowels, main, onset, coda } = syllable;
    const note = notes[0];
    const place = (sounds: Omit<Sounding, 'note'>[]): Word => {
      shifted(sounds, phrase.notes[note]);
      return { notes, on, off, joined, sounds: sounds.map((sound) => ({ ...sound, note })) };
    };
    if (vowels.length === 0) {
      const hummed = [...onset, ...coda].at(-1) ?? 'n';
      return place([{ sound: hummed, start: vowel, end }]);
    }
    const tail = Math.min(lengthOf(coda), ENDING * (end - vowel));
    const held = end - vowel - tail;
    const passing = Math.min(PASSING.seconds, PASSING.ofWord * held);
    const lengths = vowels.map((_, at) => (at === main ? held - passing * (vowels.length - 1) : passing));
    const msOf = (consonants: readonly Consonant[]) => consonants.map((one) => lengthOf([one]));
    const beside = (to: Vowel) => (sound: Omit<Sounding, 'note'>) => ({ ...sound, beside: to });
    return place([
      ...inTurn(onset, msOf(onset), start, vowel).map(beside(vowels[0])),
      ...inTurn(vowels, lengths, vowel, end - tail),
      ...inTurn(coda, msOf(coda), end - tail, end).map(beside(vowels.at(-1)!)),
    ]);
  });
}
