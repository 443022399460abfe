import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { decodeFile } from '../../material/index.ts';
import { type BankFolder, type Entry, isChained } from './folder.ts';
import { LOOK, type Looks, lookAt, marksOf, phasesOf, strikeOf } from './pitch-marks.ts';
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
interface Calibration {
  hz: number;
  strike: number;
}

interface MonoSound {
  sound: Float32Array;
  sampleRate: number;
}

interface Cut extends MonoSound {
  lead: number;
  /** How long the entry is. */
  length: number;
}

const AROUND = 0.05;
/** A file that is longer or takes more room on disk is no recording of syllables. */
const LONGEST_SECONDS = 120;
const LARGEST_FILE = 128 * 2 ** 20;
/** 48 MB. */
const MOST_SAMPLES = 12 * 2 ** 20;
const MOST_FILE_SAMPLES = 2 * 2 ** 20;
const SHORTEST = 0.02;

const MOST_PITCHES = 8;
const SAMPLED = 16;
const SAMPLED_SECONDS = 0.25;
const WIDEST = { lowest: 70, highest: 600 };
const AROUND_PITCH = 1.6;
/** With less voice than this there is nothing to cut into periods. */
const LEAST_VOICED = 0.3;
/** The level to which vowels are brought, and how much of what differs within one is evened out. */
const LOUDNESS = 0.12;
const EVENED = 0.8;
/** Seconds from the beginning of a vowel to its full level. */
const SETTLED = 0.04;
const MOST_GAIN = 4;
const MOST_ATTACK = 2;

const quantile = (values: Float32Array, share: number): number =>
  values.slice().sort()[Math.floor(share * values.length)] ?? 0;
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

const lookAtSecond = (seconds: number) => Math.max(0, Math.round(seconds / LOOK));

async function decodeMono(file: string): Promise<MonoSound> {
  if ((await stat(file)).size > LARGEST_FILE) throw new Error('too large');
  const pieces: Float32Array[] = [];
  let length = 0;
  let rate = 0;
  for await (const { channelData, sampleRate } of decodeFile(file)) {
    const [left, right] = channelData;
    if (!left?.length) continue;
    rate = sampleRate;
    pieces.push(right ? left.map((value, i) => (value + right[i]) / 2) : left);
    length += left.length;
    if (length > LONGEST_SECONDS * sampleRate) break;
  }
  const sound = new Float32Array(Math.min(length, LONGEST_SECONDS * rate));
  let at = 0;
  for (const piece of pieces) {
    sound.set(piece.subarray(0, sound.length - at), at);
    at += Math.min(piece.length, sound.length - at);
  }
  for (let i = 0; i < sound.length; i++) if (!(Math.abs(sound[i]) < 100)) sound[i] = 0;
  return { sound, sampleRate: rate };
}

function cutOut({ sound, sampleRate }: MonoSound, { offset, cutoff }: Entry): Cut | undefined {
  const start = offset / 1000;
  const whole = sound.length / sampleRate;
  const end = Math.min(whole, cutoff < 0 ? start - cutoff / 1000 : whole - cutoff / 1000);
  if (!(end - start > SHORTEST)) return undefined;
  const from = Math.max(0, Math.round((start - AROUND) * sampleRate));
  const to = Math.round((end + AROUND) * sampleRate);
  return { sound: sound.slice(from, to), sampleRate, lead: start - from / sampleRate, length: end - start };
}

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

function measure(entry: Entry, cut: Cut, { hz, strike }: Calibration, isVoiceless: boolean): Recording {
  const { sound, sampleRate } = cut;
  const looks = lookAt(sound, sampleRate, hz / AROUND_PITCH, hz * AROUND_PITCH);
  const { level, voiced } = looks;
  const marked = cut.lead + Math.min(entry.preutterance / 1000, cut.length - SHORTEST);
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
    gain: hasVoice
      ? gainsOf(level, former, from, Math.max(lookAtTime(end), from + 1))
      : level.map(() => LOUDNESS / (usual || 1)),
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

/** Reads, measures and remembers the recordings of one voice: those that were used last, up to a fixed room. */
export class Recordings {
  private readonly entries: Entry[];
  private readonly known = new Map<Entry, Recording | undefined>();
  private readonly calibrations = new Map<string, Promise<Calibration | undefined>>();
  /** Whole files, since one may hold many entries. */
  private readonly files = new Map<string, MonoSound>();

  constructor({ entries }: Pick<BankFolder, 'entries'>) {
    this.entries = [...entries.values()];
  }

  /** Undefined for one that is broken, which stays silent. `isVoiceless` where its vowel follows a consonant like k. */
  async read(entry: Entry, isVoiceless = false): Promise<Recording | undefined> {
    let recording = this.known.get(entry);
    if (!this.known.has(entry)) {
      const calibration = await this.calibrationOf(entry);
      const cut = calibration && (await this.cut(entry));
      recording = cut && measure(entry, cut, calibration, isVoiceless);
    }
    keep(this.known, entry, recording, MOST_SAMPLES);
    return recording;
  }

  /** The pitches at which the voice was recorded, in Hz, the lowest first: large ones have a folder for each. */
  async pitches(): Promise<number[]> {
    const folders = Map.groupBy(this.entries, ({ file }) => dirname(file));
    const found: number[] = [];
    for (const [first] of [...folders.values()].slice(0, MOST_PITCHES)) {
      const calibration = await this.calibrationOf(first);
      if (calibration) found.push(calibration.hz);
    }
    return found.sort((a, b) => a - b);
  }

  private async cut(entry: Entry): Promise<Cut | undefined> {
    try {
      const sound = this.files.get(entry.file) ?? (await decodeMono(entry.file));
      keep(this.files, entry.file, sound, MOST_FILE_SAMPLES);
      return cutOut(sound, entry);
    } catch {
      return undefined;
    }
  }

  private calibrationOf({ file }: Entry): Promise<Calibration | undefined> {
    const folder = dirname(file);
    let found = this.calibrations.get(folder);
    if (!found) {
      found = this.calibrate(this.entries.filter((entry) => dirname(entry.file) === folder));
      this.calibrations.set(folder, found);
    }
    return found;
  }

  private async calibrate(entries: Entry[]): Promise<Calibration | undefined> {
    const vowels: (Cut & { pitch: number })[] = [];
    for (let i = 0; i < SAMPLED; i++) {
      const entry = entries[Math.floor(((i + 0.5) * entries.length) / SAMPLED)];
      const cut = await this.cut(entry);
      if (!cut) continue;
      const start = cut.lead + Math.min(Math.max(entry.preutterance, entry.fixed) / 1000, cut.length / 2);
      const end = Math.min(start + SAMPLED_SECONDS, cut.lead + cut.length);
      const sound = cut.sound.subarray(start * cut.sampleRate, end * cut.sampleRate);
      const { hz, voiced } = lookAt(sound, cut.sampleRate, WIDEST.lowest, WIDEST.highest);
      const pitches = hz.filter((_, look) => voiced[look] > 0.5);
      if (pitches.length > hz.length / 4) vowels.push({ ...cut, sound, pitch: quantile(pitches, 0.5) });
    }
    if (vowels.length === 0) return undefined;
    const hz = quantile(
      Float32Array.from(vowels, ({ pitch }) => pitch),
      0.5,
    );
    let re = 0;
    let im = 0;
    for (const { sound, sampleRate } of vowels) {
      const looks = lookAt(sound, sampleRate, hz / AROUND_PITCH, hz * AROUND_PITCH);
      const strike = strikeOf(sound, sampleRate, phasesOf(sound, sampleRate, looks));
      re += strike.re;
      im += strike.im;
    }
    return { hz, strike: Math.atan2(im, re) };
  }
}

/** Puts a value at the end and lets the first go where they take too much room. */
function keep<Key, Value extends { sound: Float32Array } | undefined>(
  known: Map<Key, Value>,
  key: Key,
  value: Value,
  mostSamples: number,
): void {
  known.delete(key);
  known.set(key, value);
  let samples = known.values().reduce((sum, one) => sum + (one?.sound.length ?? 0), 0);
  for (const [first, { sound } = { sound: [] }] of known) {
    if (samples <= mostSamples || known.size === 1) return;
    samples -= sound.length;
    known.delete(first);
  }
}
