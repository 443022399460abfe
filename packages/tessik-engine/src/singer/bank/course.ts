import type { VocalMode } from '@lumivane/core/music';
import { gainOf } from '../../signal/index.ts';
import { strengthOf } from '../expression.ts';
import type { SungNote, SungPhrase } from '../phrase.ts';
import { REST, spansOf } from '../spans.ts';
import type { Consonant, Reading, Syllable } from '../syllable.ts';
import type { Aliases, Choice } from './aliases.ts';
import type { Recording } from './recording.ts';
import type { Recordings } from './recordings.ts';

/** One recording as it is sung. Moments are seconds from the phrase's first note, places seconds in the recording. */
export interface Part {
  recording: Recording;
  mode: VocalMode;
  /** 1 for a note of the usual velocity. */
  level: number;
  /** From here on it sounds. */
  start: number;
  /** How long it takes to its full level. */
  rise: number;
  /** How it ends. */
  fall: { from: number; length: number };
  placeAt(moment: number): number;
}

/** Of one voice. */
export interface Sources {
  aliases: Aliases;
  recordings: Recordings;
}

/** What is sung with one recording. */
interface Word {
  note: SungNote;
  syllable: Syllable;
  on: number;
  off: number;
  /** Of the silence before it. */
  rest: number;
}

interface Placed extends Word {
  recording: Recording;
  joined: boolean;
  start: number;
  head: number;
  rise: number;
}

/** How much of the note before a consonant may take. */
const BORROWED = 0.5;
const LEAST_OVERLAP = 0.005;
/** A vowel without a consonant needs no beginning of its own. */
const VOWEL_OVERLAP = 0.06;
const RELEASE = { before: 0.05, length: 0.08 };
/** Where there is no time for a consonant, its vowel may come so late. */
const LATEST = 0.06;
/** What a mouth that closes is held in. */
const HELD = 0.05;
const FASTEST = 2.5;
const LEAST_STEADY = 0.03;
const VOICELESS: ReadonlySet<Consonant> = new Set('p t k s sh x f h zh ch j q dz ts'.split(' ') as Consonant[]);
/** Of a syllable's ending, where it has a recording of its own. */
const ENDING = { seconds: 0.12, ofWord: 0.3 };

const BREATH = { longest: 0.35, db: -24, rise: 0.02, fall: 0.04 };

/** From 0 to 1, gently at both ends. */
export const ease = (share: number): number => {
  const x = Math.min(Math.max(share, 0), 1);
  return x * x * (3 - 2 * x);
};

/** Goes up to `length` and back, again and again. */
function toAndFro(since: number, length: number): number {
  const along = since % (2 * length);
  return along < length ? along : 2 * length - along;
}

/** On to the vowel's end, and then to and fro in it at natural speed: slower, the same periods would repeat and buzz. */
function held({ recording, syllable, start, head }: Placed): Part['placeAt'] {
  const { fixed, vowel } = recording;
  const opened = Math.max(fixed, syllable.main > 0 ? recording.stillest : 0);
  const steady = Math.max(vowel.end - opened, LEAST_STEADY);
  return (moment) => {
    const place = head + moment - start;
    return place <= vowel.end ? place : vowel.end - toAndFro(place - vowel.end, steady);
  };
}

/** A syllable whose mouth closes is held where that moves least, so that it closes as the note ends. */
function closing({ recording, start, head }: Placed, end: number): Part['placeAt'] {
  const { vowel, stillest } = recording;
  const length = vowel.end - vowel.start;
  const on = start + vowel.start - head;
  const spare = end - on - length;
  const speed = Math.min(FASTEST, length / Math.max(end - on, 0.01));
  const heldTo = Math.min(stillest + HELD / 2, vowel.end);
  const heldFrom = on + heldTo - vowel.start;
  return (moment) => {
    if (moment <= on) return head + moment - start;
    if (spare <= 0) return vowel.start + speed * (moment - on);
    if (moment <= heldFrom) return vowel.start + moment - on;
    if (moment < heldFrom + spare) return heldTo - toAndFro(moment - heldFrom, HELD);
    return vowel.start + moment - on - spare;
  };
}

/** A syllable's ending gets a short time of its own at the end of the note, where it has a recording of its own. */
function inPieces(word: Word, aliases: Aliases): Word[] {
  const [open, ...endings] = aliases.piecesOf(word.syllable);
  const length = Math.min(ENDING.seconds, (ENDING.ofWord * (word.off - word.on)) / (endings.length || 1));
  const first = word.off - endings.length * length;
  return [
    { ...word, off: first, syllable: open },
    ...endings.map((syllable, index) => {
      const on = first + index * length;
      return { ...word, on, off: on + length, rest: 0, syllable };
    }),
  ];
}

function place(word: Word, recording: Recording, before: Placed | undefined, isChained: boolean): Placed {
  const { syllable, note, rest } = word;
  const { vowel, overlap } = recording;
  const joined = before !== undefined && word.on - before.off < REST;
  const room = rest + (joined ? BORROWED * (before.off - before.on) : 0);
  // The vowel's own phoneme, where it was moved by hand.
  const moved = note.phonemeOffsets?.[syllable.onset.length] ?? 0;
  // The marks of a vowel may lie far within it.
  if (!isChained && syllable.onset.length === 0) {
    const reach = Math.max(LEAST_OVERLAP, Math.min(VOWEL_OVERLAP, room)) / 2;
    const head = Math.max(0, vowel.start - reach);
    return { ...word, recording, joined, head, start: word.on + moved - vowel.start + head, rise: 2 * reach };
  }
  const wanted = vowel.start - overlap;
  const late = joined || syllable.onset.length === 0 ? 0 : Math.min(Math.max(0, wanted - room), LATEST);
  // What there is no time for is cut off the beginning: a consonant is never squeezed.
  const share = wanted > room + late ? (room + late) / wanted : 1;
  const head = vowel.start * (1 - share);
  const start = word.on + late + moved - vowel.start + head;
  return { ...word, recording, joined, head, start, rise: Math.max(LEAST_OVERLAP, overlap * share) };
}

/** The names that breaths have. */
const BREATHS = ['br1', '@br1', 'br', '息', '吸', '息1', 'AP', '@AP'];

/** Where air is drawn in: right before the next word, and not for long. */
export function breathsOf({ notes }: SungPhrase, readings: readonly Reading[], words: readonly Part[]): SungNote[] {
  return notes.flatMap((note, index) => {
    if (readings[index]?.kind !== 'breath') return [];
    const next = words.find(({ start }) => start > note.on)?.start ?? note.off;
    const off = Math.min(note.off, next);
    return [{ ...note, on: Math.max(note.on, off - BREATH.longest), off }];
  });
}

/** Undefined where the voice has no recording of breath. */
export async function breathe(breaths: readonly SungNote[], { aliases, recordings }: Sources) {
  if (breaths.length === 0) return [];
  const entry = aliases.first(BREATHS);
  const recording = entry && (await recordings.read(entry));
  return (
    recording &&
    breaths.map(({ on, off, velocity, mode }): Part => {
      const start = Math.max(on, off - recording.end);
      const fall = { from: off - BREATH.fall, length: BREATH.fall };
      const level = gainOf(BREATH.db) * strengthOf(velocity);
      return { recording, mode, level, start, rise: BREATH.rise, fall, placeAt: (moment) => moment - start };
    })
  );
}

/** What is sung for a syllable, when its recording is there and whole. */
export async function findRecording(
  { aliases, recordings }: Sources,
  syllable: Syllable,
  before?: Syllable,
  pitch?: number,
): Promise<(Choice & { recording: Recording }) | undefined> {
  const choice = aliases.find(syllable, before, pitch);
  const isVoiceless = choice?.syllable.onset.length === 1 && VOICELESS.has(choice.syllable.onset[0]);
  const recording = choice && (await recordings.read(choice.entry, isVoiceless));
  return recording && { ...choice, recording };
}

/** Which recordings are sung when. What has none, or a broken one, stays silent. */
export async function layOut(phrase: SungPhrase, readings: readonly Reading[], sources: Sources): Promise<Part[]> {
  const words = spansOf(phrase, readings)
    .map(({ notes, ...span }): Word => ({ ...span, note: phrase.notes[notes[0]] }))
    .flatMap((word) => inPieces(word, sources.aliases));
  const placed: Placed[] = [];
  for (const word of words) {
    const before = placed.at(-1);
    const follows = before && word.on - before.off < REST ? before.syllable : undefined;
    const found = await findRecording(sources, word.syllable, follows, word.note.pitch);
    if (found) placed.push(place({ ...word, syllable: found.syllable }, found.recording, before, found.isChained));
  }
  return placed.map((one, index): Part => {
    const { recording, note, start, rise, syllable, off } = one;
    const next = placed[index + 1];
    const fall = next?.joined
      ? { from: next.start, length: next.rise }
      : { from: Math.max(start, off - RELEASE.before), length: RELEASE.length };
    const closes =
      syllable.vowels.length > syllable.main + 1 || (syllable.vowels.length > 0 && syllable.coda.length > 0);
    const end = next?.joined ? next.start + next.rise / 2 : off;
    // Noise that goes to and fro hums.
    const once: Part['placeAt'] = (moment) => one.head + moment - start;
    const placeAt = !recording.hasVoice ? once : closes ? closing(one, end) : held(one);
    return { recording, mode: note.mode, level: strengthOf(note.velocity), start, rise, fall, placeAt };
  });
}
