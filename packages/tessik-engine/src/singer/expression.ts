// What every voice makes of a note and of the lanes, whatever its sound is made of.
import { gainOf } from '../signal/index.ts';

const FULL_VELOCITY = 96;
const LOUDER_DB = 6;
const SOFTER_DB = 24;
const GENDER_SEMITONES = 4;

/** A growl: every second pulse is weaker and late. */
export const GROWL = { level: 0.45, late: 0.05 };
/** What lies above this is a matter of tension. */
export const TENSE = { fromHz: 1500, db: 9 };
/** What is left of the voice where it is all breathy. */
export const BREATHY_VOICE = 0.7;

export const hzOf = (semitone: number): number => 440 * 2 ** ((semitone - 69) / 12);

/** How loud a note is; 1 for the usual velocity. */
export const strengthOf = (velocity: number): number =>
  (Math.min(Math.max(velocity || FULL_VELOCITY, 1), 127) / FULL_VELOCITY) ** 0.8;

export const loudnessOf = (value: number): number => gainOf(value * (value > 0 ? LOUDER_DB : SOFTER_DB));

/** By how much all resonances move. */
export const scaleOf = (gender: number): number => 2 ** ((GENDER_SEMITONES * gender) / 12);

/** Random numbers from -1 to 1, the same for each phrase, so that two renders are equal (xorshift). */
export function randomSource(): () => number {
  let state = 0x2545f491;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return state / 0x80000000;
  };
}
