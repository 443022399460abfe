import { decibelsOf, vertex } from '../signal/index.ts';
import type { VoiceFacts } from './jobs/index.ts';

/** Levels right before a syllable and once it sounds, in steps of the track. */
const BEFORE = 9;
const AFTER = 5;
/** An attack so near to a note's start is that note's. */
const ATTACK_SECONDS = 0.03;
/** A rise by so many decibels, or a leap by so many cents, is a beginning that nobody misses. */
const CLEAR_DB = 18;
const CLEAR_CENTS = 150;
/** What it costs to leave out a clear beginning; two that are as far apart as allowed cost 1, at half of that a quarter. */
const SKIP = 0.75;
/** What it costs to take a clear beginning for an unclear one. */
const UNLIKE = 0.5;
/** Nobody hears voices as apart that are as near, and what isn't bent sounds best. */
const TOGETHER_SECONDS = 0.008;
/** How much faster or slower a syllable may become, as a factor. */
const MOST_BEND = 2;
const MOST_PAUSE_BEND = 8;

/** In seconds: so long a consonant is at most, and so close to its vowel. */
const CONSONANT = 0.25;
const CONSONANT_GAP = 0.04;

/** Steps around a beginning by whose levels two are laid over each other, and how far they may be moved for that. */
const SHAPE = { before: 15, after: 25, reach: 9 };
const QUIET_DB = -35;
const STEP_SECONDS = 0.01;
/** Smaller lags are less exact than the beginnings themselves. */
const CLEAR_LAG = 2;
/** How much more alike they have to be for each step. */
const STEP_COST = 0.01;

/** A syllable or a new note, in seconds. */
export interface Beginning {
  /** Where its consonant begins, if that has no pitch. */
  onset: number;
  start: number;
  end: number;
  /** From 0 to 1. */
  clarity: number;
  /** The level around it, in decibels below the loudest. */
  shape: Float32Array;
}

/** Where a voice begins anew, however many notes were heard within a syllable. */
export function beginningsOf({ blobs, attacks, cents, level, stepSeconds }: VoiceFacts): Beginning[] {
  const notes = blobs.filter(({ kind }) => kind === 'note');
  const loudest = level.reduce((most, one) => Math.max(most, one), 1e-6);
  const shapeAt = (step: number) =>
    Float32Array.from({ length: SHAPE.before + SHAPE.after }, (_, i) =>
      Math.max(QUIET_DB, decibelsOf(Math.max((level[step + i - SHAPE.before] ?? 0) / loudest, 1e-6))),
    );
  const onsetOf = (second: number, earliest: number) =>
    blobs.reduceRight(
      (onset, { kind, startSeconds, endSeconds }) =>
        kind !== 'note' && endSeconds <= onset + stepSeconds / 2 && onset - endSeconds < CONSONANT_GAP
          ? Math.max(earliest, startSeconds)
          : onset,
      second,
    );
  return notes.map(({ startSeconds, endSeconds, centerCents = 0 }, index) => {
    const step = Math.round(startSeconds / stepSeconds);
    const quiet = level.subarray(Math.max(0, step - BEFORE), step + 1).reduce((least, one) => Math.min(least, one), 1);
    const loud = level.subarray(step, step + AFTER + 1).reduce((most, one) => Math.max(most, one), 0);
    const rise = decibelsOf(loud / Math.max(quiet, 1e-5)) / CLEAR_DB;
    const before = notes[index - 1];
    const isLegato = before && startSeconds - before.endSeconds < 0.05 && !Number.isNaN(cents[step]);
    const leap = isLegato ? Math.abs(centerCents - (before.centerCents ?? centerCents)) / CLEAR_CENTS : 0;
    const start = attacks.find((second) => Math.abs(second - startSeconds) < ATTACK_SECONDS) ?? startSeconds;
    const earliest = Math.max(startSeconds - CONSONANT, before?.endSeconds ?? 0);
    const burst = attacks.find((second) => second >= earliest && second < start) ?? start;
    const onset = Math.min(burst, onsetOf(startSeconds, earliest));
    return { onset, start, end: endSeconds, clarity: Math.min(1, Math.max(rise, leap)), shape: shapeAt(step) };
  });
}

/**
 * How many steps later than at its beginning the one sounds like the other does at its own. Some consonants have a pitch:
 * a note may begin with one, or only with the vowel behind it.
 */
function lagOf({ shape: own }: Beginning, { shape: lead }: Beginning): number {
  const { reach } = SHAPE;
  const likeness = (lag: number) => {
    const pairs = Array.from({ length: own.length - 2 * reach }, (_, i) => [own[i + reach], lead[i + reach + lag]]);
    const [a, b] = [0, 1].map((side) => pairs.reduce((sum, pair) => sum + pair[side], 0) / pairs.length);
    let [product, first, second] = [0, 1e-6, 1e-6];
    for (const [x, y] of pairs) {
      product += (x - a) * (y - b);
      first += (x - a) ** 2;
      second += (y - b) ** 2;
    }
    return product / Math.sqrt(first * second) - STEP_COST * Math.abs(lag);
  };
  const all = Array.from({ length: 2 * reach + 1 }, (_, index) => likeness(index - reach));
  const best = all.indexOf(Math.max(...all));
  const exact = best > 0 && best < all.length - 1 ? vertex(all[best - 1], all[best], all[best + 1]) : 0;
  return best - reach + exact;
}

/** Pairs of beginnings that belong together, in order, none further apart than `most` seconds. */
function pairsOf(own: readonly Beginning[], lead: readonly Beginning[], most: number): [own: number, lead: number][] {
  const costs = Array.from({ length: own.length + 1 }, () => new Float64Array(lead.length + 1));
  const pair = (i: number, j: number) => {
    const apart = Math.abs(own[i].start - lead[j].start) / most;
    return apart > 1 ? Number.POSITIVE_INFINITY : apart ** 2 + UNLIKE * Math.abs(own[i].clarity - lead[j].clarity);
  };
  const skip = ({ clarity }: Beginning) => SKIP * clarity;
  for (let i = own.length; i >= 0; i--)
    for (let j = lead.length; j >= 0; j--) {
      if (i === own.length && j === lead.length) continue;
      costs[i][j] = Math.min(
        i < own.length ? costs[i + 1][j] + skip(own[i]) : Number.POSITIVE_INFINITY,
        j < lead.length ? costs[i][j + 1] + skip(lead[j]) : Number.POSITIVE_INFINITY,
        i < own.length && j < lead.length ? costs[i + 1][j + 1] + pair(i, j) : Number.POSITIVE_INFINITY,
      );
    }
  const pairs: [number, number][] = [];
  for (let i = 0, j = 0; i < own.length && j < lead.length; ) {
    if (costs[i][j] === costs[i + 1][j + 1] + pair(i, j)) pairs.push([i++, j++]);
    else if (costs[i][j] === costs[i + 1][j] + skip(own[i])) i++;
    else j++;
  }
  return pairs;
}

/**
 * Which moments of a voice belong to which of another that sings the same words: beginnings and ends of syllables, in
 * order, and never so far apart that one would have to be bent too much.
 */
export function alignedMoments(
  own: readonly Beginning[],
  lead: readonly Beginning[],
  most: number,
): { moments: [own: number, lead: number][]; syllables: [own: number, lead: number][] } {
  const pairs = pairsOf(own, lead, most);
  const moments: [number, number][] = [];
  /** Whether the last one ends a syllable: what follows until the next begins may be bent more. */
  let isPause = true;
  const put = (from: number, wanted: number) => {
    const to = Math.abs(wanted - from) < TOGETHER_SECONDS ? from : wanted;
    const last = moments.at(-1);
    const most = isPause ? MOST_PAUSE_BEND : MOST_BEND;
    const speed = last ? (to - last[1]) / (from - last[0]) : 1;
    if (!(speed >= 1 / most && speed <= most)) return false;
    moments.push([from, to]);
    return true;
  };
  const begin = (from: number, wanted: number) => {
    if (put(from, wanted)) return true;
    if (!isPause || moments.length === 0) return false;
    // The end before stands in the way: a beginning counts more.
    const end = moments.pop()!;
    isPause = false;
    const isPut = put(from, wanted);
    if (!isPut) moments.push(end);
    isPause = !isPut;
    return isPut;
  };
  const syllables = pairs.flatMap(([mine, theirs], index): [number, number][] => {
    const [nextMine, nextTheirs] = pairs[index + 1] ?? [own.length, lead.length];
    const { onset, start } = own[mine];
    const lag = lagOf(own[mine], lead[theirs]);
    const wanted = lead[theirs].start + (Math.abs(lag) < CLEAR_LAG ? 0 : lag * STEP_SECONDS);
    // The consonant comes along as it is.
    if (onset < start) begin(onset, onset + wanted - start);
    if (!begin(start, wanted)) return [];
    isPause = false;
    const end = own[nextMine - 1].end;
    const leadEnd = lead[nextTheirs - 1].end;
    isPause = Math.abs(end - leadEnd) <= most && put(end, leadEnd);
    return [[start, wanted]];
  });
  return { moments, syllables };
}
