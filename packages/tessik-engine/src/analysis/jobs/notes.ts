import { Fourier, findOnsets, findPitch, type PitchTrack } from '../../signal/index.ts';
import { monoOf, type Sound } from './read.ts';

/** A stretch in which one pitch is held, with its vibrato and its slides. */
export interface Held {
  /** Steps of the pitch track, the last one not included. */
  first: number;
  last: number;
  /** The middle pitch; 6000 is the middle C. */
  cents: number;
}

const middleOf = (values: number[]): number => values.sort((a, b) => a - b)[values.length >> 1];

/** The pitch at which a stretch is sung. */
export function middlePitch(cents: Float32Array): number {
  const inside = [...cents].filter((value) => !Number.isNaN(value));
  // Slides lie at both ends.
  const edge = Math.floor(inside.length / 5);
  return middleOf(inside.slice(edge, inside.length - edge));
}

/** A note goes on through gaps as short as this, in steps. */
const GAP = 3;
/** Further away than vibrato reaches, for longer than it takes. */
const AWAY_CENTS = 75;
const AWAY_STEPS = 6;
const SHORTEST = 6;
/** What is shorter may only be the change from one note to the next. */
const LATE = 15;
/** The pitch of a new note is heard so long after its attack. */
const DELAY = 3;

/** Cuts a pitch track into notes. `attacks` are steps at which a note begins anew, though at the same pitch. */
export function heldNotes({ cents }: PitchTrack, attacks: ReadonlySet<number> = new Set()): Held[] {
  const found: Held[] = [];
  let first = -1;
  let last = -1;
  let away = 0;
  const end = (at: number) => {
    if (first >= 0 && at - first >= SHORTEST)
      found.push({ first, last: at, cents: middlePitch(cents.subarray(first, at)) });
    first = -1;
    away = 0;
  };
  for (let step = 0; step < cents.length; step++) {
    const value = cents[step];
    if (Number.isNaN(value)) {
      if (first >= 0 && step - last > GAP) end(last + 1);
      continue;
    }
    if (first >= 0 && attacks.has(step) && step - first >= SHORTEST) end(last + 1);
    if (first < 0) first = step;
    last = step;
    const before = [...cents.subarray(Math.max(first, step - 20), Math.max(first + 1, step - away))].filter(
      (one) => !Number.isNaN(one),
    );
    away = Math.abs(value - middleOf(before)) > AWAY_CENTS ? away + 1 : 0;
    if (away < AWAY_STEPS) continue;
    const turn = step - away + 1;
    end(turn);
    first = turn;
  }
  end(last + 1);
  return found.filter((held, index) => {
    const next = found[index + 1];
    if (!next || held.last - held.first >= LATE || next.first - held.last > GAP) return true;
    // While one note fades into the next, both together repeat only at a far lower pitch.
    const isMixture = held.cents < next.cents - 1100 && held.cents < (found[index - 1]?.cents ?? 0) - 1100;
    if (!isMixture && !attacks.has(held.first)) return true;
    next.first = Math.max(held.first, next.first - DELAY);
    return false;
  });
}

export interface HeardNote {
  startSeconds: number;
  endSeconds: number;
  midiPitch: number;
  velocity: number;
}

const velocityOf = (level: number, loudest: number) =>
  Math.round(Math.min(127, Math.max(30, 110 + 20 * Math.log10(Math.max(level, 1e-6) / loudest) * 2.5)));

/** Seconds at which something clearly begins. */
export const attacksOf = (mono: Float32Array, sampleRate: number): number[] =>
  findOnsets(mono, sampleRate).flatMap(({ strength, frame }) => (strength > 0.15 ? frame / sampleRate : []));

export const attackSteps = (attacks: readonly number[], { stepSeconds }: PitchTrack): Set<number> =>
  new Set(attacks.map((second) => Math.round(second / stepSeconds)));

/** The notes of one voice. */
export function melodyOf({ channels, sampleRate }: Sound): HeardNote[] {
  const mono = monoOf(channels);
  const track = findPitch(mono, sampleRate);
  const { level, stepSeconds } = track;
  const loudest = level.reduce((most, value) => Math.max(most, value), 1e-6);
  return heldNotes(track, attackSteps(attacksOf(mono, sampleRate), track)).flatMap(({ first, last, cents }) => {
    const height = level.subarray(first, last).reduce((most, value) => Math.max(most, value), 0);
    // Echoes of earlier notes.
    if (height < loudest * 0.03) return [];
    const midiPitch = Math.min(127, Math.max(0, Math.round(cents / 100)));
    return {
      startSeconds: first * stepSeconds,
      endSeconds: last * stepSeconds,
      midiPitch,
      velocity: velocityOf(height, loudest),
    };
  });
}

const DRUM_KEYS = { kick: 36, snare: 38, hat: 42 };
const SIZE = 2048;

/** Kick, snare or hi-hat for each hit, by where most of its sound lies. */
export function drumsOf({ channels, sampleRate }: Sound): HeardNote[] {
  const mono = monoOf(channels);
  const fourier = new Fourier(SIZE);
  const re = new Float32Array(SIZE);
  const im = new Float32Array(SIZE);
  const onsets = findOnsets(mono, sampleRate);
  const loudest = onsets.reduce((most, { peak }) => Math.max(most, peak), 1e-6);
  return onsets.map(({ frame, peak }) => {
    for (let i = 0; i < SIZE; i++) re[i] = (mono[frame + i] ?? 0) * (1 - i / SIZE);
    im.fill(0);
    fourier.forward(re, im);
    const share = (from: number, to: number) => {
      let sum = 0;
      for (let bin = Math.ceil((from * SIZE) / sampleRate); bin < (to * SIZE) / sampleRate; bin++)
        sum += re[bin] ** 2 + im[bin] ** 2;
      return sum;
    };
    const low = share(30, 130);
    const middle = share(130, 4000);
    const high = share(4000, 16_000);
    const drum = low > middle && low > high ? 'kick' : middle > high ? 'snare' : 'hat';
    const startSeconds = frame / sampleRate;
    return {
      startSeconds,
      endSeconds: startSeconds + 0.1,
      midiPitch: DRUM_KEYS[drum],
      velocity: velocityOf(peak, loudest),
    };
  });
}
