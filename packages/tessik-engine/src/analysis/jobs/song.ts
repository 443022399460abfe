/*
 * Describes a whole recording: tempo, key, energy for each bar, form and groove. Tempo and key
 * come first, since everything after them is measured on the grid of bars that the tempo gives;
 * without a tempo to rely on, only length and key are returned. The power of each bar becomes its
 * energy, and energy and tones together become the features by which parts are compared. Onsets,
 * counted in beats from the first bar line, give the groove.
 */
import { chromaOf, findOnsets, findTempo, type Key, keyOf, sumOf, type Tempo } from '../../signal/index.ts';
import { monoOf, type Sound } from './read.ts';

/**
 * A run of bars under one letter. Bars count from 1 and endBar belongs to the segment, while index
 * and repeatOf count from 0.
 */
export interface Segment {
  index: number;
  /** Equal letters sound alike. */
  label: string;
  role: 'intro' | 'verse' | 'chorus' | 'bridge' | 'outro';
  startBar: number;
  endBar: number;
  /**
   * Index of the first segment with the same letter; absent on that first one.
   */
  repeatOf?: number;
}

/**
 * Only seconds is certain. Tempo and energyArc come together, form needs at least eight bars and
 * groove at least eight onsets.
 */
export interface SongFacts {
  seconds: number;
  tempo?: Omit<Tempo, 'firstBeat'> & { ambiguous: boolean; firstBarSeconds: number };
  key?: Key;
  energyArc?: { shape: { kind: string }; peakBar: number; bars: { energy: number }[] };
  form?: { segments: Segment[] };
  groove?: { swingPercent: number; onGridRatio: number; offsets: number[] };
}

/**
 * Ticks in a beat. Groove offsets are measured in sixteenths, so 0.1 of one is 0.1 * 960 / 4 = 24
 * ticks.
 */
const TICKS = 960;
/**
 * An empty list averages to 0 instead of NaN; empty groove slots rely on that.
 */
const average = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / (values.length || 1);
const rounded = (value: number, digits = 2) => Math.round(value * 10 ** digits) / 10 ** digits;

function shapeOf(energies: readonly number[]): string {
  const third = Math.max(1, Math.floor(energies.length / 3));
  const start = average(energies.slice(0, third));
  // The middle takes what the division leaves over: seven bars split into 2, 3 and 2.
  const middle = average(energies.slice(third, -third));
  const end = average(energies.slice(-third));
  if (Math.max(start, middle, end) - Math.min(start, middle, end) < 0.12) return 'flat';
  if (middle > start && middle > end) return 'arch';
  if (middle < start && middle < end) return 'valley';
  // Here the middle lies between the two ends or equals one of them, so the ends alone decide.
  return end > start ? 'rising' : 'falling';
}

/** How alike two bars or parts are in their tones and their force, up to 1. */
function likeness(one: Float32Array, other: Float32Array): number {
  let product = 0;
  let powerOne = 1e-9;
  let powerOther = 1e-9;
  for (let i = 0; i < one.length; i++) {
    product += one[i] * other[i];
    powerOne += one[i] ** 2;
    powerOther += other[i] ** 2;
  }
  // The cosine of the angle between the two feature lists. The small starting powers make a silent
  // one give 0 instead of NaN.
  return product / Math.sqrt(powerOne * powerOther);
}

/**
 * Bars with the same tones can still differ by force: energies 1 and 0.5 give 1.5 / sqrt(2 * 1.25)
 * = 0.949 and count as alike, 1 and 0.2 give 0.832 and don't.
 */
const ALIKE = 0.94;
const PART_BARS = 4;

/** Parts of four bars; neighbours that sound alike are one. */
function segmentsOf(features: Float32Array[], energies: readonly number[]): Segment[] {
  const join = (from: number, to: number) =>
    Float32Array.from({ length: 13 }, (_, i) => average(features.slice(from, to).map((one) => one[i])));
  const parts: { from: number; to: number; letter: number }[] = [];
  const known: Float32Array[] = [];
  for (let from = 0; from < features.length; from += PART_BARS) {
    // Fewer than six bars left are taken as one last part, so 13 bars split into 4, 4 and 5, but
    // 10 into 4, 4 and 2.
    const rest = features.length - from < 1.5 * PART_BARS;
    const to = rest ? features.length : from + PART_BARS;
    const own = join(from, to);
    const fits = known.map((one) => likeness(one, own));
    // With ALIKE among the candidates, a best match below it makes the maximum 0.94 itself, which
    // indexOf doesn't find, and the part gets a new letter. A known letter keeps the features of
    // its first part and is not averaged with later ones.
    const best = fits.indexOf(Math.max(...fits, ALIKE));
    if (best < 0) known.push(own);
    const letter = best < 0 ? known.length - 1 : best;
    const last = parts.at(-1);
    if (last?.letter === letter) last.to = to;
    else parts.push({ from, to, letter });
    if (rest) break;
  }
  const force = parts.map(({ from, to }) => average(energies.slice(from, to)));
  const strongest = parts[force.indexOf(Math.max(...force))]?.letter;
  const times = (letter: number) => parts.filter((part) => part.letter === letter).length;
  return parts.map(({ from, to, letter }, index) => {
    // The order of these cases matters: the letter of the strongest part stays chorus even at the
    // start or end. With B strongest, A B A B C B becomes intro, chorus, verse, chorus, bridge,
    // chorus; C is a bridge because it comes once and in the later half.
    let role: Segment['role'] = letter === strongest && parts.length > 1 ? 'chorus' : 'verse';
    if (index === 0 && parts.length > 2 && role !== 'chorus') role = 'intro';
    else if (index === parts.length - 1 && parts.length > 2 && role !== 'chorus') role = 'outro';
    else if (role === 'verse' && times(letter) === 1 && index > parts.length / 2) role = 'bridge';
    // Compared by number and not by label, since labels start again at A after 26 letters.
    const earlier = parts.findIndex((part) => part.letter === letter);
    return {
      index,
      label: String.fromCharCode(65 + (letter % 26)),
      role,
      startBar: from + 1,
      endBar: to,
      ...(earlier < index && { repeatOf: earlier }),
    };
  });
}

/** How the playing lies against an even grid of sixteenths. */
function grooveOf(beats: readonly number[]): SongFacts['groove'] {
  if (beats.length < 8) return undefined;
  // Places run from -0.12 to 0.88, so a note slightly ahead of the beat belongs to that beat: 3.95
  // becomes -0.05 and not 0.95.
  const within = beats.map((beat) => beat - Math.floor(beat + 0.12));
  const offbeats = within.filter((place) => place > 0.4 && place < 0.72).sort((a, b) => a - b);
  // The median place of the offbeats: 0.5 is straight, 0.667 gives 66.7 percent. Fewer than four
  // offbeats count as straight.
  const swing = offbeats.length >= 4 ? offbeats[offbeats.length >> 1] : 0.5;
  // Beat 2.3 is 9.2 sixteenths: slot 9, late by 0.2.
  const near = beats.map((beat) => ({ slot: Math.round(beat * 4), off: beat * 4 - Math.round(beat * 4) }));
  return {
    swingPercent: rounded(swing * 100, 1),
    onGridRatio: rounded(near.filter(({ off }) => Math.abs(off) < 0.15).length / near.length),
    offsets: Array.from({ length: 16 }, (_, slot) => {
      // Onsets before the first bar line have negative slots; the double remainder turns -1 into
      // 15.
      const own = near.filter((one) => ((one.slot % 16) + 16) % 16 === slot).map(({ off }) => off);
      return Math.round((average(own) * TICKS) / 4);
    }),
  };
}

/** What can be told of a whole recording. */
export function songFactsOf({ channels, sampleRate, seconds }: Sound, progress: (fraction: number) => void): SongFacts {
  const mono = monoOf(channels);
  const found = findTempo(mono, sampleRate);
  progress(0.4);
  const chroma = chromaOf(mono, sampleRate);
  const key = keyOf(sumOf(chroma.steps));
  progress(0.6);
  // Everything below divides time by the tempo, so a doubtful one ends the work here.
  if (!found || found.confidence < 0.1) return { seconds, ...(key && { key }) };

  const { firstBeat, ...tempo } = found;
  const beatSeconds = 60 / tempo.bpm;
  const barSeconds = beatSeconds * tempo.beatsPerBar;
  // What comes before the first bar line is a bar too, if it is more than an upbeat.
  const firstBarSeconds = firstBeat > barSeconds * 0.6 ? firstBeat - barSeconds : firstBeat;
  const bars = Math.max(1, Math.round((seconds - firstBarSeconds) / barSeconds));
  const powers = Array.from({ length: bars }, (_, bar) => {
    // The first bar may begin before the recording: a first beat at 1.5 s with bars of 2 s puts it
    // at -0.5 s. A negative start would make subarray count from the end.
    const from = Math.max(0, Math.round((firstBarSeconds + bar * barSeconds) * sampleRate));
    const part = mono.subarray(from, Math.round((firstBarSeconds + (bar + 1) * barSeconds) * sampleRate));
    return Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / (part.length || 1));
  });
  const loudest = Math.max(...powers, 1e-9);
  // The last notes ring on for a while.
  while (powers.length > 1 && powers.at(-1)! < loudest * 0.02) powers.pop();
  // Relative to the loudest bar, so energies run from 0 to 1 whatever the level of the recording.
  const energies = powers.map((power) => rounded(power / loudest));
  const features = energies.map((energy, bar) => {
    const from = Math.max(0, Math.floor((firstBarSeconds + bar * barSeconds) / chroma.stepSeconds));
    const to = Math.max(from + 1, Math.ceil((firstBarSeconds + (bar + 1) * barSeconds) / chroma.stepSeconds));
    const sum = sumOf(chroma.steps.slice(from, to));
    // The tones are scaled to length 1, so that force enters the comparison only through the last
    // number.
    const length = Math.hypot(...sum) || 1;
    return Float32Array.from([...sum.map((value) => value / length), energy]);
  });
  progress(0.8);
  const onsets = findOnsets(mono, sampleRate).map(({ frame }) => (frame / sampleRate - firstBarSeconds) / beatSeconds);
  const groove = grooveOf(onsets);
  // A runner-up with more than 0.8 of the leader's confidence marks the tempo as ambiguous.
  const [first, second] = tempo.candidates;
  return {
    seconds,
    tempo: {
      ...tempo,
      bpm: rounded(tempo.bpm),
      confidence: rounded(tempo.confidence),
      ambiguous: !!second && second.confidence > first.confidence * 0.8,
      firstBarSeconds: rounded(firstBarSeconds, 3),
    },
    ...(key && { key }),
    energyArc: {
      shape: { kind: shapeOf(energies) },
      peakBar: energies.indexOf(Math.max(...energies)) + 1,
      bars: energies.map((energy) => ({ energy })),
    },
    ...(powers.length >= 2 * PART_BARS && { form: { segments: segmentsOf(features, energies) } }),
    ...(groove && { groove }),
  };
}
