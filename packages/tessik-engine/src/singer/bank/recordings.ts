import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { decodeFile } from '../../material/index.ts';
import { lookAt, phasesOf, strikeOf } from '../../signal/index.ts';
import type { BankFolder, Entry } from './folder.ts';
import {
  AROUND_PITCH,
  type Calibration,
  type Cut,
  type MonoSound,
  measure,
  quantile,
  type Recording,
  SHORTEST,
} from './recording.ts';

/** Seconds around an entry that are kept with it. */
const AROUND = 0.05;
/** A file that is longer or takes more room on disk is no recording of syllables. */
const LONGEST_SECONDS = 120;
const LARGEST_FILE = 128 * 2 ** 20;
/** 48 MB. */
const MOST_SAMPLES = 12 * 2 ** 20;
const MOST_FILE_SAMPLES = 2 * 2 ** 20;

const MOST_PITCHES = 8;
const SAMPLED = 16;
const SAMPLED_SECONDS = 0.25;
const WIDEST = { lowest: 70, highest: 600 };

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

/** The beginning of what an entry holds of its vowel. */
function vowelOf({ preutterance, fixed }: Entry, { sound, sampleRate, lead, length }: Cut): MonoSound {
  const start = lead + Math.min(Math.max(preutterance, fixed) / 1000, length / 2);
  const end = Math.min(start + SAMPLED_SECONDS, lead + length);
  return { sound: sound.subarray(start * sampleRate, end * sampleRate), sampleRate };
}

/** In Hz; undefined for a sound without voice. */
function pitchOf({ sound, sampleRate }: MonoSound): number | undefined {
  const { hz, voiced } = lookAt(sound, sampleRate, WIDEST.lowest, WIDEST.highest);
  const pitches = hz.filter((_, look) => voiced[look] > 0.5);
  return pitches.length > hz.length / 4 ? quantile(pitches, 0.5) : undefined;
}

/** One that was sung far below the others is measured at a pitch of its own; a breath has none. */
function measureVoice(entry: Entry, cut: Cut, calibration: Calibration, isVoiceless: boolean): Recording {
  const recording = measure(entry, cut, calibration, isVoiceless);
  const hz = recording.hasVoice ? undefined : pitchOf(vowelOf(entry, cut));
  return hz ? measure(entry, cut, { ...calibration, hz }, isVoiceless) : recording;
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
      recording = cut && measureVoice(entry, cut, calibration, isVoiceless);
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
    const vowels: (MonoSound & { pitch: number })[] = [];
    for (let i = 0; i < SAMPLED; i++) {
      const entry = entries[Math.floor(((i + 0.5) * entries.length) / SAMPLED)];
      const cut = await this.cut(entry);
      if (!cut) continue;
      const vowel = vowelOf(entry, cut);
      const pitch = pitchOf(vowel);
      if (pitch) vowels.push({ ...vowel, pitch });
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
