import { decibelsOf } from '../signal/index.ts';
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

/** A syllable or a new note, in seconds. */
export interface Beginning {
  start: number;
  end: number;
  /** From 0 to 1. */
  clarity: number;
}

/** Where a voice begins anew, however many notes were heard within a syllable. */
export function beginningsOf({ blobs, attacks, cents, level, stepSeconds }: VoiceFacts): Beginning[] {
  const notes = blobs.filter(({ kind }) => kind === 'note');
  return notes.map(({ startSeconds, endSeconds, centerCents = 0 }, index) => {
    const step = Math.round(startSeconds / stepSeconds);
    const quiet = level.subarray(Math.max(0, step - BEFORE), step + 1).reduce((least, one) => Math.min(least, one), 1);
    const loud = level.subarray(step, step + AFTER + 1).reduce((most, one) => Math.max(most, one), 0);
    const rise = decibelsOf(loud / Math.max(quiet, 1e-5)) / CLEAR_DB;
    const before = notes[index - 1];
    const isLegato = before && startSeconds - before.endSeconds < 0.05 && !Number.isNaN(cents[step]);
    const leap = isLegato ? Math.abs(centerCents - (before.centerCents ?? centerCents)) / CLEAR_CENTS : 0;
    const start = attacks.find((second) => Math.abs(second - startSeconds) < ATTACK_SECONDS) ?? startSeconds;
    return { start, end: endSeconds, clarity: Math.min(1, Math.max(rise, leap)) };
  });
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
  const put = (from: number, wanted: number) => {
    const to = Math.abs(wanted - from) < TOGETHER_SECONDS ? from : wanted;
    const last = moments.at(-1);
    const speed = last ? (to - last[1]) / (from - last[0]) : 1;
    if (speed < 1 / MOST_BEND || speed > MOST_BEND || !Number.isFinite(speed)) return false;
    moments.push([from, to]);
    return true;
  };
  const syllables = pairs.flatMap(([mine, theirs], index): [number, number][] => {
    const [nextMine, nextTheirs] = pairs[index + 1] ?? [own.length, lead.length];
    const { start } = own[mine];
    if (!put(start, lead[theirs].start)) {
      // The end before stood in the way: a beginning counts more.
      const end = moments.pop();
      if (!put(start, lead[theirs].start)) {
        if (end) moments.push(end);
        return [];
      }
    }
    const end = own[nextMine - 1].end;
    const leadEnd = lead[nextTheirs - 1].end;
    if (Math.abs(end - leadEnd) <= most) put(end, leadEnd);
    return [[start, lead[theirs].start]];
  });
  return { moments, syllables };
}
