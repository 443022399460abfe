import type { Consonant, Syllable, Vowel } from '../syllable.ts';
import { VOWELS } from '../vowels.ts';

/** Consonants by place and manner; those that stand together are taken for one another first. */
const KINDS: readonly (readonly (readonly Consonant[])[])[] = [
  [
    ['b', 'p'],
    ['d', 't'],
    ['g', 'k'],
  ],
  [['s', 'z', 'θ', 'ð'], ['sh', 'ʒ', 'x'], ['f', 'v'], ['h']],
  [
    ['zh', 'ch', 'j', 'q'],
    ['dz', 'ts'],
  ],
  [['m'], ['n'], ['ng']],
  [['l', 'r', 'ɾ']],
  [['w'], ['y']],
];
/** Of different manner, and yet near: what speakers take who lack one of them. */
const NEIGHBOURS = new Set([
  'v b',
  'b v',
  'z dz',
  'dz z',
  'ʒ j',
  'j ʒ',
  'θ t',
  'ð d',
  'f h',
  'h f',
  'w v',
  'v w',
  't q',
  'd j',
]);
const COSTS = { samePlace: 0.6, neighbour: 0.8, sameManner: 1, other: 2.5, missing: 2, missingGlide: 1 };
const VOWEL_DISTANCE = 2.2;
const ENDINGS = { missing: 0.4, other: 0.8 };

function consonantCost(one: Consonant, other: Consonant): number {
  if (one === other) return 0;
  if (NEIGHBOURS.has(`${one} ${other}`)) return COSTS.neighbour;
  const manner = KINDS.find((places) => places.flat().includes(one));
  if (!manner?.flat().includes(other)) return COSTS.other;
  return manner.some((place) => place.includes(one) && place.includes(other)) ? COSTS.samePlace : COSTS.sameManner;
}

const missingCost = (one: Consonant) => (one === 'y' || one === 'w' ? COSTS.missingGlide : COSTS.missing);

/** The least cost of turning one row of consonants into the other (Levenshtein distance). */
function onsetCost(one: readonly Consonant[], other: readonly Consonant[]): number {
  let row = [0];
  for (const [index, against] of other.entries()) row.push(row[index] + missingCost(against));
  for (const consonant of one) {
    const next = [row[0] + missingCost(consonant)];
    for (const [index, against] of other.entries())
      next.push(
        Math.min(
          row[index] + consonantCost(consonant, against),
          row[index + 1] + missingCost(consonant),
          next[index] + missingCost(against),
        ),
      );
    row = next;
  }
  return row[other.length];
}

function vowelCost(one: Vowel | undefined, other: Vowel | undefined): number {
  if (one === other) return 0;
  if (!one || !other) return 2 * COSTS.other;
  const [f1, f2] = VOWELS[one];
  const [g1, g2] = VOWELS[other];
  return VOWEL_DISTANCE * Math.hypot(Math.log2(f1 / g1), Math.log2(f2 / g2));
}

/** A short i or u before the vowel is the same as y or w; behind a consonant like x nobody hears it. */
function plainOf({ onset, vowels, main, coda }: Syllable) {
  const glides = vowels.slice(0, main).map((vowel): Consonant => (/[uʊ]/.test(vowel) ? 'w' : 'y'));
  const consonants = [...onset, ...glides].filter((one, index, all) => one !== 'y' || !/^[xqj]$/.test(all[index - 1]));
  return { consonants, vowel: vowels[main], ending: [...vowels.slice(main + 1), ...coda].join(' ') };
}

/** How unlike two syllables sound; 0 for the same. */
export function unlikeness(one: Syllable, other: Syllable): number {
  const a = plainOf(one);
  const b = plainOf(other);
  const ending = a.ending && b.ending ? ENDINGS.other : ENDINGS.missing;
  return onsetCost(a.consonants, b.consonants) + vowelCost(a.vowel, b.vowel) + (a.ending === b.ending ? 0 : ending);
}
