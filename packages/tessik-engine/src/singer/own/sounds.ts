import type { Consonant } from '../syllable.ts';
import type { Formants } from '../vowels.ts';

/** What the mouth does for a while. Levels are 1 for the voice of a vowel. */
export interface Gesture {
  ms: number;
  /** Those of the vowel beside it when there are none. */
  formants?: Formants;
  widths?: Formants;
  voice?: number;
  /** Air through the mouth as it stands. */
  breath?: number;
  /** Air at the teeth or the lips, past the mouth: level, middle and width in Hz. */
  hiss?: readonly [level: number, hz: number, width: number];
}

/** How wide the resonances of an open mouth are: the higher, the wider. */
export const widthsOf = ([f1, f2, f3]: Formants): Formants => [
  60 + 0.08 * f1,
  Math.max(95, 0.09 * f2),
  Math.max(140, 0.14 * f3),
];

const NASAL_WIDTHS: Formants = [90, 400, 400];

const nasal = (f2: number, f3: number): Gesture[] => [
  { ms: 70, voice: 0.9, formants: [280, f2, f3], widths: NASAL_WIDTHS },
];
const glide = (formants: Formants, ms = 60, voice = 0.95): Gesture[] => [{ ms, voice, formants }];

/** Where the lips, the tongue's tip and its back close the mouth. */
const LIPS: Formants = [280, 850, 2300];
const TIP: Formants = [280, 1750, 2700];
const BACK: Formants = [280, 1950, 2450];

type Hiss = NonNullable<Gesture['hiss']>;
const softStop = (formants: Formants, ms: number, hiss: Hiss): Gesture[] => [
  { ms: 45, voice: 0.4, formants },
  { ms, voice: 0.3, formants, hiss },
];
const hardStop = (formants: Formants, hiss: Hiss): Gesture[] => [
  { ms: 50, formants },
  { ms: 10, formants, hiss },
  { ms: 45, breath: 0.5 },
];

const S: Hiss = [0.55, 7200, 2400];
const SH: Hiss = [0.7, 3400, 1500];
const X: Hiss = [0.6, 4600, 1900];
const F: Hiss = [0.28, 5500, 6000];
const half = ([level, ...band]: Hiss): Hiss => [level / 2, ...band];
const hissing = (hiss: Hiss, ms = 110, voice = 0): Gesture[] => [{ ms, hiss, voice }];
const affricate = (hiss: Hiss, ms: number): Gesture[] => [{ ms: 40 }, { ms, hiss }];
const aspirated = (hiss: Hiss): Gesture[] => [{ ms: 40 }, { ms: 75, hiss }, { ms: 25, breath: 0.5 }];

export const CONSONANTS: Record<Consonant, readonly Gesture[]> = {
  m: nasal(1100, 2300),
  n: nasal(1650, 2600),
  ng: nasal(2100, 2700),
  l: glide([360, 1350, 2900], 60, 0.85),
  r: glide([360, 1300, 1750], 65, 0.85),
  ɾ: glide([380, 1700, 2500], 28, 0.65),
  w: glide([310, 700, 2400]),
  y: glide([280, 2350, 3100]),
  b: softStop(LIPS, 8, [0.25, 1200, 1200]),
  d: softStop(TIP, 10, [0.4, 4200, 1800]),
  g: softStop(BACK, 14, [0.45, 2100, 700]),
  p: hardStop(LIPS, [0.5, 1200, 1200]),
  t: hardStop(TIP, [0.8, 4500, 1800]),
  k: hardStop(BACK, [0.8, 2200, 700]),
  s: hissing(S),
  sh: hissing(SH),
  x: hissing(X),
  f: hissing(F, 95),
  h: [{ ms: 80, breath: 0.7 }],
  z: hissing(half(S), 80, 0.6),
  ʒ: hissing(half(SH), 80, 0.6),
  v: hissing(half(F), 60, 0.6),
  θ: hissing(F, 80),
  ð: hissing(half(F), 50, 0.6),
  zh: affricate(SH, 50),
  ch: aspirated(SH),
  j: affricate(X, 45),
  q: aspirated(X),
  dz: affricate(S, 60),
  ts: aspirated(S),
};

/** Air drawn in. */
export const INHALED: Formants = [520, 1500, 2600];
