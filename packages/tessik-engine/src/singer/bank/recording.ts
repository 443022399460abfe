import { LOOK, type Looks, lookAt, marksOf } from '../../signal/index.ts';
import type { Entry } from './folder.ts';
import { isChained } from './folder.ts';
import { powersOf, shapeOf } from './spectrum.ts';

/** One entry with all that is known of its sound. Times are seconds from the entry's beginning. */
export interface Recording {
  sound: Float32Array;
  sampleRate: number;
  /** Seconds of `sound` before the entry begins. */
  lead: number;
  end: number;
  /** So long the sound before it goes on. */
  overlap: number;
  /** Up to here it is played as it was recorded. */
  fixed: number;
  looks: Looks;
  /** Where each period lies, in samples of `sound`. */
  marks: Float64Array;
  /** False for a breath or a whisper. */
  hasVoice: boolean;
  /** What belongs on the beat, and where the voice ends. */
  vowel: { start: number; end: number };
  /** Where the mouth moves least. */
  readonly stillest: number;
  /** What makes all recordings equally loud, for each look. */
  gain: Float32Array;
  /** Of one period at a look, by frequency: each mouth carries other pitches. */
  powersAt(look: number): Float32Array;
}

/** What all recordings of one folder share: they were sung at one pitch, by one mouth. */
export interface Calibration {
  hz: number;
  strike: number;
}

export interface MonoSound {
  sound: Float32Array;
  sampleRate: number;
}

/** One entry, with some of what lies around it. */
export interface Cut extends MonoSound {
  /** Seconds before it begins. */
  lead: number;
  length: number;
}

/** Seconds that an entry has at least. */
export const SHORTEST = 0.02;
/** Seconds. Less of a vowel can't be held. */
const LEAST_VOWEL = 0.05;
/** How far, as a factor, a voice leaves the pitch at which it was recorded. */
export const AROUND_PITCH = 1.6;
/** With less voice than this there is nothing to cut into periods. */
const LEAST_VOICED = 0.3;
/** The level to which vowels are brought, and how much of what differs within one is evened out. */
const LOUDNESS = 0.12;
const EVENED = 0.8;
/** Seconds from the beginning of a vowel to its full level. */
const SETTLED = 0.04;
const MOST_GAIN = 4;
const MOST_ATTACK = 2;
/** No consonant is so many times as loud as its vowel. */
const LOUDEST = 3;
/** In looks: how far from its mark, how long before it is silent, and when it has settled. */
const ONSET = { reach: 12, after: 20, farthest: 40, silent: 5, settled: 10, slow: 0.5 };
/** In looks: so often the powers of a period are worked out. */
const POWERS_STEP = 4;
/** Of a vowel, until the mouth stands as it will. */
const OPENING = 0.25;
/** Seconds that a consonant takes at least. */
const CONSONANT = 0.045;
/** In octaves. */
const MOST_DRIFT = 0.4;
/** Looked for in this share of a vowel, in steps, by what changes within so many of them to either side. */
const STILL = { from: 0.12, to: 0.6, step: 0.01, reach: 2 };

export const quantile = (values: Float32Array, share: number): number =>
  values.slice().sort()[Math.floor(share * values.length)] ?? 0;
const lookAtSecond = (seconds: number) => Math.max(0, Math.round(seconds / LOOK));

/**
 * What brings every moment to one level, in looks from `vowel` to `end`; the consonant stands to the vowel as it did. In
 * a chain the former vowel sounds up to `former`, with a level of its own.
 */
function gainsOf(level: Float32Array, former: number, vowel: number, end: number): Float32Array {
  const usual = quantile(level.subarray(vowel, end), 0.6) || 1;
  const gainAt = (look: number) =>
    (LOUDNESS / usual) * Math.min(MOST_GAIN, (usual / Math.max(level[look], usual / 100)) ** EVENED);
  const settled = Math.min(vowel + lookAtSecond(SETTLED), end - 1);
  const gains = level.map((_, look) => gainAt(Math.min(Math.max(look, settled), end - 1)));
  // A vowel that grows only slowly would come late.
  for (let look = vowel + 1; look < settled; look++) gains[look] = Math.min(gainAt(look), gains[settled] * MOST_ATTACK);
  if (former === 0) return gains;
  const own = LOUDNESS / Math.max(quantile(level.subarray(0, former), 0.5), usual / MOST_GAIN);
  for (let look = 0; look < vowel; look++) {
    const share = Math.max(0, (look - former) / (vowel - former));
    // The former vowel may be louder, up to where the new one begins.
    gains[look] = Math.min(own + share * (gains[vowel] - own), LOUDNESS / (level[look] || 1));
  }
  return gains;
}

/**
 * Where the voice sets in, if that is near a moment: many were marked by eye. Some marks of a vowel behind a consonant
 * without voice lie far within it.
 */
function voiceNear({ level, voiced }: Looks, seconds: number, isVoiceless: boolean): number {
  const near = lookAtSecond(seconds);
  const strength = level.map((value, look) => value * voiced[look]);
  // Some vowels grow only slowly.
  const settled = strength[Math.min(near + ONSET.settled, strength.length - 1)];
  const half = Math.max(settled, quantile(strength.subarray(near), 0.6) * ONSET.slow) / 2;
  const isOnset = (look: number) =>
    strength[look - 1] < half && strength[look] >= half && strength[look - ONSET.silent] < half / 2;
  for (let away = 0; away <= (isVoiceless ? ONSET.farthest : ONSET.reach); away++) {
    const look = isOnset(near - away) ? near - away : near + away;
    if (!isOnset(look) || (look > near && away > ONSET.after)) continue;
    return (look - (strength[look] - half) / (strength[look] - strength[look - 1])) * LOOK;
  }
  return seconds;
}

/** A voice keeps to its pitch: what leaves it by far is hiss that only seemed to have one. */
function doubt({ hz, voiced }: Looks, from: number): void {
  const own = quantile(hz.subarray(from), 0.5);
  for (let look = 0; look < hz.length; look++) {
    if (Math.abs(Math.log2(hz[look] / own)) < MOST_DRIFT) continue;
    voiced[look] = 0;
    hz[look] = own;
  }
}

/** Where an entry says that its vowel begins; where next to nothing would be left of that, where its voice does. */
function vowelMark({ preutterance }: Entry, { lead, length }: Cut, { voiced }: Looks): number {
  const marked = preutterance / 1000;
  if (length - marked >= LEAST_VOWEL) return marked;
  const first = voiced.findIndex((value, look) => value > 0.5 && look * LOOK >= lead);
  return Math.min(first < 0 ? marked : first * LOOK - lead, length - SHORTEST);
}

/** All that is known of an entry. `isVoiceless` where its vowel follows a consonant like k. */
export function measure(entry: Entry, cut: Cut, { hz, strike }: Calibration, isVoiceless: boolean): Recording {
  const { sound, sampleRate } = cut;
  const looks = lookAt(sound, sampleRate, hz / AROUND_PITCH, hz * AROUND_PITCH);
  const { level, voiced } = looks;
  const marked = cut.lead + vowelMark(entry, cut, looks);
  doubt(looks, Math.min(lookAtSecond(marked), level.length - 1));
  const voice = Math.max(cut.lead, voiceNear(looks, marked, isVoiceless));
  // Some entries begin at their vowel: the consonant, or the silence in it, lies right before.
  const earlier = isVoiceless ? Math.min(Math.max(0, CONSONANT - (voice - cut.lead)), cut.lead) : 0;
  const lead = cut.lead - earlier;
  const length = cut.length + earlier;
  const start = Math.min(voice - lead, length - SHORTEST);
  const fixed = Math.max(start, entry.fixed / 1000 + earlier);
  const lookAtTime = (seconds: number) => Math.min(lookAtSecond(lead + seconds), level.length - 1);
  const [from, to] = [lookAtTime(start), lookAtTime(length) + 1];
  const usual = quantile(level.subarray(from, to), 0.6);
  // The voice may end before the entry does.
  const sounds = (look: number) => level[look] > usual / 2 && voiced[look] > 0.5;
  let last = lookAtTime(Math.min(fixed, length - SHORTEST));
  while (last + 1 < to && !sounds(last)) last++;
  while (last + 1 < to && sounds(last + 1)) last++;
  const end = Math.max(last * LOOK - lead, start + SHORTEST);
  const powers = new Map<number, Float32Array>();
  // A consonant has no mouth of its own; what stands before it in a chain has.
  const opened = isChained(entry) ? 0 : lookAtTime(start + OPENING * (end - start));
  const hasVoice = voiced.subarray(from, to).filter((value) => value > 0.5).length >= LEAST_VOICED * (to - from);
  const former = isChained(entry) ? lookAtTime(entry.overlap / 1000) : 0;
  const gain = hasVoice
    ? gainsOf(level, former, from, Math.max(lookAtTime(end), from + 1))
    : level.map(() => LOUDNESS / (usual || 1));
  let stillest: number | undefined;
  return {
    sound,
    sampleRate,
    lead,
    end: length,
    overlap: Math.min(entry.overlap / 1000, start),
    fixed,
    looks,
    marks: marksOf(sound, sampleRate, looks, strike),
    hasVoice,
    vowel: { start, end },
    // Only some syllables need it, and it takes a while.
    get stillest() {
      stillest ??= stillestIn({ ...cut, lead }, start, end);
      return stillest;
    },
    // Where the marks lie far off, the vowel may be next to silence, and all before it would be deafening.
    gain: gain.map((value, look) => Math.min(value, (LOUDEST * LOUDNESS) / (level[look] || 1))),
    powersAt(look) {
      const step = Math.round(Math.max(look, opened) / POWERS_STEP);
      const at = step * POWERS_STEP;
      let found = powers.get(step);
      if (!found) {
        found = powersOf(sound, at * LOOK * sampleRate, sampleRate / looks.hz[Math.min(at, looks.hz.length - 1)]);
        powers.set(step, found);
      }
      return found;
    },
  };
}

/** Where in a vowel the mouth moves least: there a syllable that closes can be held. */
function stillestIn({ sound, sampleRate, lead }: Cut, start: number, end: number): number {
  const from = start + STILL.from * (end - start);
  const count = Math.max(1, Math.floor(((STILL.to - STILL.from) * (end - start)) / STILL.step));
  const shapes = Array.from({ length: count + 2 * STILL.reach }, (_, index) =>
    shapeOf(sound, sampleRate, (lead + from + (index - STILL.reach) * STILL.step) * sampleRate),
  );
  const changes = Float32Array.from({ length: count }, (_, index) =>
    shapes[index].reduce((sum, band, at) => sum + (band - shapes[index + 2 * STILL.reach][at]) ** 2, 0),
  );
  return from + changes.indexOf(changes.reduce((least, change) => Math.min(least, change))) * STILL.step;
}
