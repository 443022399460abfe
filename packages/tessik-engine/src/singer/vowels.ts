/*
 * Maps each vowel a syllable can hold to its resonances; as a full `Record`, it stops type
 * checking as soon as `Vowel` gains a member without a row here.
 */
import type { Vowel } from './syllable.ts';

/** The first three resonances of the mouth, in Hz. */
export type Formants = readonly [number, number, number];

export const VOWELS: Record<Vowel, Formants> = {
  a: [820, 1280, 2750],
  o: [500, 900, 2700],
  e: [500, 2050, 2800],
  i: [300, 2450, 3150],
  u: [340, 950, 2600],
  ü: [300, 2000, 2450],
  E: [620, 1850, 2700],
  ə: [530, 1350, 2700],
  ɨ: [380, 1550, 2750],
  er: [500, 1420, 1950],
  ʌ: [620, 1350, 2700],
  æ: [760, 1800, 2700],
  ɔ: [640, 1000, 2700],
  ʊ: [420, 1100, 2600],
  ɪ: [400, 2150, 2900],
};
