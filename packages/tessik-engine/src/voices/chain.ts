import { resample } from '../material/index.ts';
import type { Network } from '../networks/index.ts';
import { findPitch, highPass, randomFrom } from '../signal/index.ts';
import type { VoiceFile } from './files.ts';
import type { VoiceTable } from './table.ts';

export interface VoiceNumbers {
  /** Semitones. */
  transpose: number;
  /** How much the table counts, and how much of that where nothing has a pitch; 0.5 makes no difference there. */
  indexRate: number;
  protect: number;
  /** At 1 the voice has its own loudness, at 0 that of the source. */
  rmsMix: number;
  speakerId: number;
  seed: number;
}

/** The networks of a conversion, opened. */
export interface VoiceNetworks {
  voice: Network;
  form: Extract<VoiceFile, { kind: 'voice' }>;
  encoder: Network;
  table?: VoiceTable;
}

/** What encoders hear. */
const RATE = 16_000;
const LOWEST_HZ = 50;
const HIGHEST_HZ = 1100;
/** So many numbers of noise a voice takes for each hundredth of a second. */
const NOISES = 192;
const STEPS_A_SECOND = 100;

/** The pitch that was written, at a moment of a sound; 6000 is the middle C. */
export type Score = (seconds: number) => number | undefined;

/** Hertz for each hundredth of a second; 0 where nothing has a pitch. What was written is right, what is heard may slip. */
function pitchOf(sound: Float32Array, score: Score | undefined): Float32Array {
  const { cents, stepSeconds } = findPitch(sound, RATE);
  return cents.map((heard, step) => {
    if (Number.isNaN(heard)) return 0;
    const hertz = 440 * 2 ** (((score?.(step * stepSeconds) ?? heard) - 6900) / 1200);
    return hertz >= LOWEST_HZ && hertz <= HIGHEST_HZ ? hertz : 0;
  });
}

const mel = (hertz: number) => 1127 * Math.log(1 + hertz / 700);

/** The same pitch in 255 steps, of which the first stands for none. */
function stepOf(hertz: number): number {
  if (hertz === 0) return 1;
  const share = (mel(hertz) - mel(LOWEST_HZ)) / (mel(HIGHEST_HZ) - mel(LOWEST_HZ));
  return Math.min(255, Math.max(1, Math.round(1 + 254 * share)));
}

function noiseOf(count: number, seed: number): Float32Array {
  const random = randomFrom(seed);
  return Float32Array.from(
    { length: count },
    () => Math.sqrt(-2 * Math.log(1 - random())) * Math.cos(2 * Math.PI * random()),
  );
}

/** What was said, with each frame twice: encoders give half as many as voices take. */
function featuresOf(
  said: Float32Array,
  { form, table }: VoiceNetworks,
  pitch: Float32Array,
  { indexRate, protect }: VoiceNumbers,
): Float32Array {
  const { features: size } = form;
  const unpitched = protect >= 0.5 ? 1 : protect;
  const result = new Float32Array(pitch.length * size);
  let frame = said;
  let like = said;
  for (let step = 0; step < pitch.length; step++) {
    if (step % 2 === 0) {
      frame = said.subarray((step / 2) * size, (step / 2 + 1) * size);
      like = table && indexRate > 0 ? table.around(frame) : frame;
    }
    const rate = pitch[step] > 0 ? indexRate : indexRate * unpitched;
    for (let i = 0; i < size; i++) result[step * size + i] = (1 - rate) * frame[i] + rate * like[i];
  }
  return result;
}

/** The loudness around each half of a second. */
function levelsOf(sound: Float32Array, half: number): number[] {
  return Array.from({ length: Math.ceil(sound.length / half) + 1 }, (_, index) => {
    const part = sound.subarray(Math.max(0, (index - 1) * half), (index + 1) * half);
    return Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / Math.max(1, part.length));
  });
}

function follow(sound: Float32Array, source: Float32Array, rate: number, share: number): void {
  const half = Math.round(rate / 2);
  const wanted = levelsOf(source, half);
  const gains = levelsOf(sound, half).map((level, index) => ((wanted[index] ?? 0) / Math.max(level, 1e-3)) ** share);
  for (let i = 0; i < sound.length; i++) {
    const at = Math.floor(i / half);
    const part = i / half - at;
    sound[i] *= gains[at] * (1 - part) + gains[at + 1] * part;
  }
}

/** A piece of mono sound in another voice: as long as it was, at its own rate. */
export async function convertPiece(
  source: Float32Array,
  sampleRate: number,
  networks: VoiceNetworks,
  numbers: VoiceNumbers,
  score?: Score,
): Promise<Float32Array> {
  const { voice, form, encoder } = networks;
  const [heard] = resample([source.slice()], sampleRate, RATE);
  highPass(heard, 48, RATE);
  const [said] = await encoder.run({ [encoder.inputs[0].name]: { data: heard, shape: [1, 1, heard.length] } });
  const frames = said.length / form.features;
  if (!Number.isInteger(frames) || frames === 0) throw new Error('The encoder is for other voices');
  const found = pitchOf(heard, score);
  const pitch = found
    .subarray(0, Math.min(found.length, frames * 2))
    .map((hertz) => hertz * 2 ** (numbers.transpose / 12));
  const steps = pitch.length;
  const speaker = { data: [numbers.speakerId], shape: [1] };
  const [made] = await voice.run({
    [form.names.features]: { data: featuresOf(said, networks, pitch, numbers), shape: [1, steps, form.features] },
    [form.names.count]: { data: [steps], shape: [1] },
    pitch: { data: pitch.map(stepOf), shape: [1, steps] },
    pitchf: { data: pitch, shape: [1, steps] },
    ds: speaker,
    sid: speaker,
    rnd: { data: noiseOf(steps * NOISES, numbers.seed), shape: [1, NOISES, steps] },
  });
  // Files don't tell their rate.
  const [sung] = resample([made], (made.length / steps) * STEPS_A_SECOND, sampleRate);
  const result = new Float32Array(source.length);
  result.set(sung.subarray(0, result.length));
  follow(result, source, sampleRate, 1 - numbers.rmsMix);
  return result;
}
