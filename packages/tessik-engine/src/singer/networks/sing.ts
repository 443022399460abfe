/*
 * Sings a phrase by running a singer's networks one after another: lengths of sounds, pitch,
 * colours, a mel spectrogram, and last the vocoder's waveform. `prepare` has to come first, since
 * both `predictPitch` and `singPrepared` work from what it returns; the pitch curve reaches
 * `singPrepared` through its caller, as `model`. Curves hold one value each `HOP`, while each part
 * of the singer counts frames of its own size. So `framesOf` is called anew for each part, `take`
 * brings curves to its frames, and `give` brings results back.
 */
import { listOf, recordOf } from '@lumivane/core/formats';
import { resample } from '../../material/index.ts';
import { curvesOf, fixedPitch, glideOf, pitchOf } from '../curves.ts';
import { hzOf, loudnessOf, strengthOf } from '../expression.ts';
import { type Curves, type Effort, HOP, LEAD, MIDDLE, type SungNote, type SungPhrase } from '../phrase.ts';
import { readPhrase, separateSyllables } from '../readings.ts';
import { type NetworkBank, type Part, readNetworkBank } from './bank.ts';
import { dictionaryOf } from './dictionary.ts';
import { effortOf } from './effort.ts';
import { BankFault } from './fault.ts';
import { type Frames, framesOf } from './frames.ts';
import { layOut, type Sound, usualLengths } from './layout.ts';
import {
  type Feeds,
  filled,
  guessLengths,
  openFor,
  resultOf,
  row,
  run,
  single,
  soundsFor,
  speakerFor,
  wordsFor,
} from './run.ts';

/** A phrase that is ready to be sung. */
export interface Prepared {
  /**
   * As it was given, not with its syllables separated, so `silent` has one entry for each of its
   * notes.
   */
  phrase: SungPhrase;
  singer: NetworkBank;
  sounds: Sound[];
  /** Which notes are rests and breaths. */
  silent: boolean[];
  effort: Effort;
}

export async function prepare(phrase: SungPhrase): Promise<Prepared> {
  const singer = await readNetworkBank(phrase.bank!);
  const dictionary = await dictionaryOf(phrase.bank!);
  const { lengths } = singer;
  const readings = await readPhrase(phrase.notes, phrase.language);
  const silent = readings.map(({ kind }) => kind === 'breath' || kind === 'rest');
  // Only the layout sees the separated syllables; what follows works with the notes as they were.
  const parts = separateSyllables(phrase, readings);
  const guess = lengths
    ? (stretches: Parameters<ReturnType<typeof usualLengths>>[0]) => guessLengths(lengths, phrase.speaker, stretches)
    : usualLengths(dictionary);
  const sounds = await layOut(parts.phrase, parts.readings, dictionary, guess);
  return { phrase, singer, sounds, silent, effort: phrase.effort ?? effortOf(undefined) };
}

/** Files are older or newer: some want to know how many of a thousand steps one takes. */
function stepsFor(steps: number): Feeds {
  // The stride has to divide 1000, so it goes down until it does: 30 steps give 33, then 25, which
  // makes 40 steps. It stops at 1 at the latest.
  let speedup = Math.max(1, Math.floor(1000 / steps));
  while (1000 % speedup !== 0) speedup--;
  return { steps: single(steps), speedup: single(speedup) };
}

/** Notes and the rests around them, which have the pitch of a note beside them. */
function notesFor({ phrase: { notes }, sounds, silent }: Prepared, part: Part, { count }: Frames): Feeds {
  const pieces: { end: number; pitch: number; isRest: boolean }[] = [];
  const isSung = ({ pitch }: SungNote, index: number) => pitch !== undefined && !silent[index];
  // A rest before the first sung note takes that note's pitch; later rests keep the pitch of the
  // last sung one.
  let pitch = notes.find(isSung)?.pitch ?? MIDDLE;
  let at = -LEAD;
  for (const [index, note] of notes.entries()) {
    // A gap between notes becomes a rest of its own, so the pieces follow each other without
    // holes.
    if (note.on > at) pieces.push({ end: note.on, pitch, isRest: true });
    if (isSung(note, index)) pitch = note.pitch!;
    pieces.push({ end: note.off, pitch, isRest: silent[index] });
    at = note.off;
  }
  pieces.push({ end: sounds.at(-1)!.end, pitch, isRest: true });
  const { lengths, count: own } = framesOf(pieces, part);
  // Each piece has at least one frame, so very short ones can push the total past that of the
  // sounds. The last rest takes up the difference: with 203 frames against 200, it goes from 30 to
  // 27.
  lengths[lengths.length - 1] = Math.max(1, lengths.at(-1)! + count - own);
  return {
    note_midi: row(pieces.map(({ pitch }) => pitch)),
    note_rest: row(pieces.map(({ isRest }) => Number(isRest))),
    note_dur: row(lengths),
  };
}

/** The pitch that the singer makes of the notes, in semitones, one value each `HOP`. Undefined without a network for it. */
export async function predictPitch(prepared: Prepared): Promise<Float32Array | undefined> {
  const { phrase, singer, sounds, effort } = prepared;
  const { pitch: part } = singer;
  if (!part) return undefined;
  const glide = glideOf(phrase, MIDDLE);
  // NaN where the pitch is left to the network. NaN is falsy, so `||` falls back to the other
  // curve there, and `retake` is 1 at just those places. `take` picks the nearest value and
  // doesn't blend, which keeps `retake` at 0 or 1.
  const fixed = fixedPitch(phrase, pitchOf(phrase, MIDDLE).model);
  const frames = framesOf(sounds, part);
  const { count } = frames;
  const results = await run('pitch', part.network('pitch'), {
    ...(await wordsFor('pitch', part, sounds, frames)),
    ...notesFor(prepared, part, frames),
    ph_dur: row(frames.lengths),
    pitch: row(frames.take(glide.map((semitone, hop) => fixed[hop] || semitone))),
    retake: row(frames.take(fixed.map((semitone) => Number(Number.isNaN(semitone))))),
    expr: filled(count, Math.min(1, effort.expression)),
    ...(await speakerFor(part, phrase.speaker, count)),
    ...stepsFor(effort.pitchSteps),
  });
  const predicted = frames.give(resultOf(results, 'pitch_pred', count), glide.length);
  // The network hears an expression of 1 at most; what goes beyond stretches its distance from the
  // glide. At 1.5, a glide of 60 and a prediction of 60.4 give 60.6. Below 1 nothing is scaled
  // here, as `expr` has already told the network.
  const livelier = Math.max(1, effort.expression);
  return predicted.map((semitone, hop) => fixed[hop] || glide[hop] + livelier * (semitone - glide[hop]));
}

/**
 * These are names of the networks' inputs too, and with `_pred` added, of their outputs.
 */
const COLOURS = ['energy', 'breathiness', 'voicing', 'tension'] as const;
type Colour = (typeof COLOURS)[number];
/** How far the user's lanes move each, and what it can't go above. */
const REACH: Record<Colour, { by: number; most: number; lane: keyof Curves }> = {
  energy: { by: 12, most: 0, lane: 'loudness' },
  breathiness: { by: 12, most: 0, lane: 'breathiness' },
  voicing: { by: 12, most: 0, lane: 'voicing' },
  tension: { by: 5, most: 10, lane: 'tension' },
};

/** How the voice is coloured, one value each `HOP`. */
async function predictColours({ phrase, singer, sounds, effort }: Prepared, curves: Curves) {
  const colours = new Map<Colour, Float32Array>();
  const { colour: part } = singer;
  // With an empty map the acoustic network gets no colours, and the loudness lane is applied to
  // the finished sound.
  if (!part) return colours;
  const file = part.network('variance');
  const { inputs } = await openFor('colour', file);
  // A singer may know only some of the colours; the last dimension of `retake` has to match how
  // many.
  const predicted = COLOURS.filter((colour) => inputs.some(({ name }) => name === colour));
  const frames = framesOf(sounds, part);
  const { count } = frames;
  const results = await run('colour', file, {
    ...(await wordsFor('colour', part, sounds, frames)),
    ...Object.fromEntries(predicted.map((colour) => [colour, filled(count, 0)])),
    ph_dur: row(frames.lengths),
    pitch: row(frames.take(curves.pitch)),
    retake: { data: new Uint8Array(count * predicted.length).fill(1), shape: [1, count, predicted.length] },
    ...(await speakerFor(part, phrase.speaker, count)),
    ...stepsFor(effort.pitchSteps),
  });
  for (const colour of predicted) {
    const { by, most, lane } = REACH[colour];
    const own = frames.give(resultOf(results, `${colour}_pred`, count), curves.pitch.length);
    // A lane raises a value no further than `most`, but a prediction already above it isn't cut.
    // For energy, -6 with the lane at 1 would be 6 and becomes 0; 2 stays 2 with the lane at 0.5,
    // and falls to -4 at -0.5.
    colours.set(
      colour,
      own.map((value, hop) => Math.min(value + by * curves[lane][hop], Math.max(most, value))),
    );
  }
  return colours;
}

/** By how many semitones the mouth was moved when the singer was trained. */
function mouthOf({ settings }: Part, gender: Float32Array): Float32Array {
  const { random_pitch_shifting: shifting } = recordOf(settings.augmentation_args);
  const range = listOf(recordOf(shifting).range);
  // Only the sizes of the two bounds count, as the sign comes from `gender`: with a range of -5 to
  // 7, -0.5 gives -2.5 and 0.5 gives 3.5. A bound that is missing or beyond 24 becomes 0, so that
  // side of the lane does nothing.
  const [least, most] = [0, 1].map((index) => {
    const value = range[index];
    return typeof value === 'number' && Math.abs(value) <= 24 ? Math.abs(value) : 0;
  });
  return gender.map((value) => value * (value > 0 ? most : least));
}

/** How much of the sound is made anew: a share, or in older files so many of a thousand steps. */
function depthFor({ settings }: Part, isWhole: boolean, speedup: number): Feeds {
  const { max_depth: given } = settings;
  // Above 1 it counts steps, so 400 is a share of 0.4. Where whole numbers are wanted, that is
  // rounded down to a multiple of `speedup`: 400 at 50, but 375 at 125. Without a usable value the
  // depth is full.
  const most = typeof given === 'number' && given > 0 ? given : 1;
  const share = Math.min(1, most > 1 ? most / 1000 : most);
  return { depth: single(isWhole ? Math.floor((share * 1000) / speedup) * speedup : share) };
}

/** How loud each moment is: by the notes' velocity and, where the singer knows no energy, by the user's lane. */
function levelsOf({ notes }: SungPhrase, loudness: Float32Array | undefined, hops: number): Float32Array {
  const levels = new Float32Array(hops);
  let at = 0;
  // Starts at the first note's strength, so the phrase doesn't fade in. `notes` can't be empty.
  let level = strengthOf(notes[0].velocity);
  for (let hop = 0; hop < hops; hop++) {
    // `at` only moves forward, so notes have to be in order of time.
    while (at + 1 < notes.length && notes[at + 1].on <= hop * HOP - LEAD) at++;
    // A tenth of the way each hop, so a new velocity makes no sudden jump: from 1 towards 0.5 it
    // goes 0.95, 0.905 and so on.
    level += 0.1 * (strengthOf(notes[at].velocity) - level);
    levels[hop] = level * (loudness ? loudnessOf(loudness[hop]) : 1);
  }
  return levels;
}

/** The phrase as mono sound that begins `LEAD` before its first note. */
export async function singPrepared(
  prepared: Prepared,
  model: Float32Array | undefined,
  sampleRate: number,
): Promise<Float32Array> {
  const { phrase, singer, sounds, effort } = prepared;
  const { sound: part, vocoder } = singer;
  const curves = curvesOf(phrase, MIDDLE, model);
  const colours = await predictColours(prepared, curves);
  const frames = framesOf(sounds, part);
  const { count } = frames;
  const file = part.network('acoustic');
  const { inputs } = await openFor('sound', file);
  const typeOf = (name: string) => inputs.find((port) => port.name === name)?.type;
  // The acoustic network and the vocoder get the same `f0`, so they agree on the pitch.
  const f0 = row(frames.take(curves.pitch).map(hzOf));
  const steps = stepsFor(effort.soundSteps);
  // `velocity` is 1 throughout: that of the notes is applied to the finished sound, in `levelsOf`.
  const results = await run('sound', file, {
    ...soundsFor(part, sounds),
    durations: row(frames.lengths),
    f0,
    ...Object.fromEntries([...colours].map(([colour, values]) => [colour, row(frames.take(values))])),
    gender: row(frames.take(mouthOf(part, curves.gender))),
    velocity: filled(count, 1),
    ...(await speakerFor(part, phrase.speaker, count)),
    ...steps,
    ...depthFor(part, typeOf('depth') === 'int64', steps.speedup.data[0]),
  });
  const { mel: found = new Float32Array() } = results;
  // The number of bins is worked out from the result: 25600 values over 200 frames make 128. If
  // the length is no multiple of `count`, or nothing came, `resultOf` throws.
  const bins = Math.max(1, Math.floor(found.length / count));
  const mel = resultOf(results, 'mel', bins * count).map((value) => value * vocoder.scale);
  const { waveform } = await run('vocoder', vocoder.file, { mel: { data: mel, shape: [1, count, bins] }, f0 });
  if (!waveform?.length || !waveform.every(Number.isFinite))
    throw new BankFault('声码器没有给出声音', 'The vocoder gives no sound');
  // Whatever the vocoder gives beyond the last frame is cut off.
  const [sound] = resample([waveform.subarray(0, count * part.hop)], part.rate, sampleRate);
  // Energy counts only if it was predicted and the acoustic network takes it. Then the loudness
  // lane is already in it, and applying it again in `levelsOf` would count it twice.
  const hasEnergy = colours.has('energy') && typeOf('energy') !== undefined;
  const levels = levelsOf(phrase, hasEnergy ? undefined : curves.loudness, curves.pitch.length);
  return sound.map((value, i) => {
    // Samples past the last hop keep its level.
    const level = levels[Math.min(Math.floor(i / sampleRate / HOP), levels.length - 1)];
    // Whatever a stranger's network says, ears stay whole.
    return Math.min(Math.max(value, -1), 1) * level;
  });
}
