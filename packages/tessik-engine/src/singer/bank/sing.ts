/*
 * Sings a row of recorded syllables into one sound, along two paths that meet in one buffer.
 * singParts steps from pulse to pulse at the pitch of the curves and has Pulses copy short grains
 * of the voiced parts into a voice and an air buffer; addNoise then adds what has no pitch, and
 * tense colours the sum. Moments are seconds in the phrase, and sample 0 lies at -LEAD. A place is
 * seconds within an entry, which begins `lead` seconds into its recorded sound.
 */
import { addGrain, gainOf, highPass, LOOK, markAt, sampleAt } from '../../signal/index.ts';
import { BREATHY_VOICE, GROWL, hzOf, loudnessOf, randomSource, scaleOf, TENSE } from '../expression.ts';
import { type Curves, HOP, LEAD } from '../phrase.ts';
import { ease, type Part } from './course.ts';
import { strengthAt } from './spectrum.ts';

/** Air that goes with each pulse, or takes its place: periods scattered around it. */
const AIR = { grains: 3, breathy: 0.35, whispered: 0.5, fromHz: 700 };
/** Makes up for harmonics that miss the formants. */
const LIFT = { share: 0.4, least: 0.3, most: 6 };
/** A consonant's noise is gone so long after the vowel has begun. */
const NOISE_END = 0.03;
const BLOCK = 64;

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

const weightAt = ({ start, rise, fall }: Part, moment: number) =>
  ease((moment - start) / rise) * (1 - ease((moment - fall.from) / fall.length));

const endOf = ({ fall }: Part) => fall.from + fall.length;

/**
 * Reads in a straight line between neighbours: of [2, 4], place 0.25 gives 2.5. Places outside are
 * held at the first or last value; `values` needs at least one.
 */
function between(values: Float32Array, place: number): number {
  const at = clamp(place, 0, values.length - 1);
  const index = Math.floor(at);
  const next = values[Math.min(index + 1, values.length - 1)];
  return values[index] + (at - index) * (next - values[index]);
}

const curveAt = (curve: Float32Array, moment: number) => between(curve, (moment + LEAD) / HOP);

/** What has no pitch in a recording is copied as it is. */
function addNoise(target: Float32Array, sampleRate: number, part: Part, { loudness }: Curves): void {
  const { recording, start } = part;
  const { sound, lead, hasVoice, vowel, looks, gain } = recording;
  const from = Math.max(0, Math.ceil((start + LEAD) * sampleRate));
  const to = Math.min(target.length, Math.ceil((endOf(part) + LEAD) * sampleRate));
  const levelAt = (moment: number) => {
    const place = part.placeAt(moment);
    const look = (lead + place) / LOOK;
    // With voice, only the unvoiced share counts, and it fades from the vowel's start; without,
    // the sound runs on and fades in the last 0.03 s of the entry.
    const share = hasVoice
      ? (1 - ease(between(looks.voiced, look))) * (1 - ease((place - vowel.start) / NOISE_END))
      : 1 - ease((place - recording.end + NOISE_END) / NOISE_END);
    return share * between(gain, look) * weightAt(part, moment) * loudnessOf(curveAt(loudness, moment));
  };
  let level = 0;
  for (let block = from; block < to; block += BLOCK) {
    const moment = block / sampleRate - LEAD;
    const place = part.placeAt(moment);
    // Leaving for good relies on placeAt not running back to an earlier place.
    if (place > (hasVoice ? vowel.start + NOISE_END : recording.end)) return;
    const next = part.level * levelAt(moment + BLOCK / sampleRate);
    for (let i = 0; i < BLOCK && block + i < to; i++) {
      // A straight line from the last block's level to the next avoids steps: from 0 to 0.64,
      // sample 16 of 64 gets 0.16.
      const share = level + ((next - level) * i) / BLOCK;
      if (share > 0)
        target[block + i] += share * sampleAt(sound, (lead + place + i / sampleRate) * recording.sampleRate);
    }
    level = next;
  }
}

/** The first of some parts that have voice to sing periods from. */
class Pulses {
  readonly voice: Float32Array;
  readonly air: Float32Array;
  private readonly sampleRate: number;
  private readonly curves: Curves;
  private readonly random = randomSource();

  constructor(length: number, sampleRate: number, curves: Curves) {
    this.voice = new Float32Array(length);
    this.air = new Float32Array(length);
    this.sampleRate = sampleRate;
    this.curves = curves;
  }

  /** One pulse of the voice, made of every recording that sounds there. */
  add(parts: readonly Part[], centre: number, period: number, isSecond: boolean): void {
    const { curves, sampleRate } = this;
    const moment = centre / sampleRate - LEAD;
    for (const part of parts) {
      const { recording, mode } = part;
      const { sound, lead, marks, looks, gain } = recording;
      const weight = weightAt(part, moment);
      const place = lead + part.placeAt(moment);
      const look = place / LOOK;
      const voiced = ease(between(looks.voiced, look));
      if (weight * voiced === 0 || marks.length < 3) continue;

      const hz = between(looks.hz, look);
      const scale = scaleOf(curveAt(curves.gender, moment));
      const sung = sampleRate / period;
      const rate = recording.sampleRate;
      const powers = recording.powersAt(look);
      // Reading the grain `scale` times as fast moves its formants by that factor, so the sung
      // pitch is divided by it before it is compared with the recorded spectrum.
      const missing = strengthAt(powers, rate, hz) / strengthAt(powers, rate, sung / scale);
      // Four times too weak gives 4 ** 0.4, a lift of about 1.74. `|| 1` catches 0 / 0 where the
      // spectrum is empty.
      const lift = clamp(missing ** LIFT.share || 1, LIFT.least, LIFT.most);
      const level =
        weight *
        voiced *
        between(gain, look) *
        lift *
        Math.sqrt(hz / sung) *
        part.level *
        loudnessOf(curveAt(curves.loudness, moment));

      // Recorded samples per sung sample. `reach` is one recorded period counted in sung samples:
      // at 44100 Hz, a voice of 220.5 Hz has 200, which a step of 0.919 turns into about 218 at
      // 48000 Hz.
      const step = (rate / sampleRate) * scale;
      const grain = { sound, mark: markAt(marks, place * rate), step, reach: rate / hz / step };
      const breathy = clamp(curveAt(curves.breathiness, moment), 0, 1);
      const airy = mode === 'whisper' ? 1 : clamp(-curveAt(curves.voicing, moment), 0, 1);
      const growls = mode === 'growl' && isSecond;
      // Air takes the place of voice: a whisper leaves none of it. In a growl every second pulse
      // has another level and comes late, so the sound repeats only after two periods.
      const own = level * (1 - airy) * (1 - (1 - BREATHY_VOICE) * breathy) * (growls ? GROWL.level : 1);
      if (own > 0) addGrain(this.voice, centre + (growls ? GROWL.late * period : 0), grain, own);
      const air = level * (AIR.breathy * breathy * (1 - airy) + AIR.whispered * airy);
      for (let i = 0; air > 0 && i < AIR.grains; i++)
        addGrain(this.air, centre + this.random() * period, grain, this.random() < 0 ? -air : air);
    }
  }
}

/** A tense voice is bright, a slack one dull. */
function tense(sound: Float32Array, tension: Float32Array, sampleRate: number): void {
  if (tension.every((value) => value === 0)) return;
  const follow = 1 - Math.exp((-2 * Math.PI * TENSE.fromHz) / sampleRate);
  let low = 0;
  for (let i = 0; i < sound.length; i++) {
    // `low` follows the slow part of the sound; only the rest is made louder or softer, so a
    // tension of 0 changes nothing.
    low += follow * (sound[i] - low);
    sound[i] =
      low +
      gainOf(TENSE.db * tension[Math.min(Math.round(i / sampleRate / HOP), tension.length - 1)]) * (sound[i] - low);
  }
}

/** Sings parts by adding up periods of their recordings (pitch-synchronous overlap-add), at the pitch of the curves. */
export function singParts(parts: readonly Part[], curves: Curves, sampleRate: number): Float32Array {
  const length = Math.ceil((curves.pitch.length - 1) * HOP * sampleRate);
  const pulses = new Pulses(length, sampleRate, curves);
  const voiced = parts.filter(({ recording }) => recording.hasVoice);
  let first = 0;
  let isSecond = false;
  // The pitch is read anew at each pulse, and the next one lies a period further: 480 samples for
  // 100 Hz at 48000 Hz. `isSecond` flips in silence too.
  for (let centre = 0; centre < length; isSecond = !isSecond) {
    const moment = centre / sampleRate - LEAD;
    const period = sampleRate / hzOf(curveAt(curves.pitch, moment));
    // Both searches only move on from `first`, so the parts must come in the order of their
    // starts.
    while (first < voiced.length && endOf(voiced[first]) < moment) first++;
    let last = first;
    while (last < voiced.length && voiced[last].start <= moment) last++;
    if (last > first) pulses.add(voiced.slice(first, last), centre, period, isSecond);
    centre += period;
  }
  const { voice, air } = pulses;
  // The air is filtered before it joins the voice, which keeps its low tones; two passes cut more
  // steeply than one.
  if (air.some((value) => value !== 0)) {
    highPass(air, AIR.fromHz, sampleRate);
    highPass(air, AIR.fromHz, sampleRate);
    for (let i = 0; i < length; i++) voice[i] += air[i];
  }
  for (const part of parts) addNoise(voice, sampleRate, part, curves);
  tense(voice, curves.tension, sampleRate);
  return voice;
}
