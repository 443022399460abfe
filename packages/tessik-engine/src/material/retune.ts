/*
 * Changes pitch and loudness of single notes within a recording while its length stays the same.
 * Notes that are moved are gathered into groups, each group gets one curve of cents over frames,
 * and the sound is made along that curve either from its own periods or by reading it faster or
 * slower and stretching it back. The result is faded into a copy of the recording. Gains follow in
 * a second pass over that copy, so they also reach notes that were not bent.
 */
import type { Retuning } from '@lumivane/core/music';
import { findPitch, gainOf, monoOf } from '../signal/index.ts';
import { resynthesised } from './resynthesis.ts';
import { stretch } from './stretch.ts';

/** Whether a note is built anew from its periods stands elsewhere in a clip. */
export type Bending = Retuning & { resynth?: boolean };

/**
 * The glide at either end of a note that names none.
 */
const GLIDE_SECONDS = 0.02;
const FADE_SECONDS = 0.005;
/** Notes that follow each other so closely are bent in one go. */
const NEAR_SECONDS = 0.05;
const TOUCHING_SECONDS = 0.001;
/** What is built anew needs to know so much of what lies around it. */
const CONTEXT_SECONDS = 0.1;
/** The stretching looks so far ahead. */
const AHEAD = 4096;

/**
 * Frames count from the start of the recording. Along a curve they should not go back, since
 * valueAt walks through it in one direction.
 */
type Point = [frame: number, value: number];

/**
 * The later note carries the mark. A small overlap counts as touching too, as the difference is
 * then negative.
 */
const isSungOn = (one: Bending | undefined, before: Bending | undefined): boolean =>
  one?.legato === true && before !== undefined && one.startSeconds - before.endSeconds < TOUCHING_SECONDS;

/**
 * Straight lines between the points: with 0 at frame 0 and 300 at frame 960, frame 480 gives 150.
 * Beyond either end the outermost value holds. The index in `from` is kept between calls and moves
 * only forward, so one cursor serves rising frames.
 */
function valueAt(points: readonly Point[], frame: number, from: { index: number }): number {
  while (from.index < points.length - 2 && points[from.index + 1][0] <= frame) from.index++;
  const [start, first] = points[from.index];
  const [end, last] = points[from.index + 1] ?? points[from.index];
  if (frame <= start || end === start) return frame <= start ? first : last;
  return first + Math.min(1, (frame - start) / (end - start)) * (last - first);
}

/** Between four samples (Hermite). */
function between(samples: Float32Array, place: number): number {
  const whole = Math.floor(place);
  const t = place - whole;
  // Outside the recording lies silence, so places before its start or past its end may be asked
  // for.
  const a = samples[whole - 1] ?? 0;
  const b = samples[whole] ?? 0;
  const c = samples[whole + 1] ?? 0;
  const d = samples[whole + 2] ?? 0;
  const slope = (c - a) / 2;
  const curve = a - 2.5 * b + 2 * c - d / 2;
  const bend = (d - a) / 2 + 1.5 * (b - c);
  return ((bend * t + curve) * t + slope) * t + b;
}

/** By how many cents the sound is moved at which frame. */
function shiftsOf(group: readonly Bending[], mono: Float32Array, sampleRate: number): Point[] {
  const points: Point[] = [];
  for (const [index, one] of group.entries()) {
    const { startSeconds, endSeconds, cents = 0, steady = 0, glideMs } = one;
    const glide = glideMs === undefined ? GLIDE_SECONDS : Math.max(0.002, glideMs / 1000);
    // At most a third of the note, so that a middle part remains: a note of 30 ms glides for 10 ms
    // at each end.
    const edge = Math.min(glide, (endSeconds - startSeconds) / 3);
    const from = startSeconds + edge;
    const to = endSeconds - edge;
    const previous = points.at(-1);
    // Without the zero that closed the note before, the curve runs straight from its pitch to this
    // one. Otherwise it starts from zero, unless the zero before lies within a millisecond.
    if (isSungOn(one, group[index - 1])) points.pop();
    else if (!previous || startSeconds * sampleRate - previous[0] > sampleRate * TOUCHING_SECONDS)
      points.push([startSeconds * sampleRate, 0]);
    if (steady > 0) {
      const first = Math.round(startSeconds * sampleRate);
      const track = findPitch(mono.subarray(first, Math.round(endSeconds * sampleRate)), sampleRate);
      const voiced = [...track.cents].filter((value) => !Number.isNaN(value)).sort((a, b) => a - b);
      // The median, which a few wrongly heard pitches hardly move.
      const middle = voiced[voiced.length >> 1] ?? 0;
      let drift = 0;
      for (const [step, value] of track.cents.entries()) {
        const second = startSeconds + (step + 0.5) * track.stepSeconds;
        if (second <= from || second >= to) continue;
        // Where no pitch is heard the last drift goes on. With cents 100 and steady 0.5, a moment
        // 40 above the median is moved by 80.
        if (!Number.isNaN(value)) drift = Math.min(200, Math.max(-200, value - middle));
        points.push([second * sampleRate, cents - steady * drift]);
      }
    } else points.push([from * sampleRate, cents], [to * sampleRate, cents]);
    points.push([endSeconds * sampleRate, 0]);
  }
  return points;
}

/** The stretch from one frame to another at other pitches, as long as it was. */
function bent(channels: Float32Array[], points: readonly Point[], from: number, to: number): Float32Array[] {
  const places: number[] = [];
  const anchors: [result: number, source: number][] = [[0, 0]];
  const at = { index: 0 };
  const step = 512;
  // Walks through the source at the speed that gives the pitch, and notes at every 512 source
  // frames how many samples that took. An octave up moves 2 frames a step, so the first anchor is
  // [512, 256]. It runs on past `to` at normal speed, because the stretching looks ahead.
  for (let place = from, next = from + step; places.length < AHEAD || place < to + AHEAD; ) {
    places.push(place);
    const cents = place >= to ? 0 : valueAt(points, place, at);
    place += 2 ** (cents / 1200);
    if (place < next || next >= to) continue;
    anchors.push([next - from, places.length]);
    next += step;
  }
  const end = places.findIndex((place) => place >= to);
  anchors.push([to - from, end]);
  const warped = channels.map((samples) => Float32Array.from(places, (place) => between(samples, place)));
  return stretch(warped, anchors);
}

/** The same with the notes built anew from their periods. */
function rebuilt(
  channels: Float32Array[],
  sampleRate: number,
  points: readonly Point[],
  from: number,
  to: number,
): Float32Array[] | undefined {
  // Less than the full context is there near the start of the recording, so the cut below goes by
  // `first`.
  const first = Math.max(0, from - Math.round(CONTEXT_SECONDS * sampleRate));
  const around = channels.map((samples) => samples.subarray(first, to + Math.round(CONTEXT_SECONDS * sampleRate)));
  const at = { index: 0 };
  const centsAt = (frame: number) => (first + frame >= to ? 0 : valueAt(points, first + frame, at));
  // Stays undefined where too little pitch is found; retune then bends the group the other way.
  return resynthesised(around, sampleRate, centsAt)?.map((samples) => samples.subarray(from - first, to - first));
}

/** Moves notes of a recording to other pitches, and makes them louder or quieter. All else stays as it is. */
export function retune(channels: Float32Array[], sampleRate: number, tuning: readonly Bending[]): Float32Array[] {
  // A copy, so the input stays untouched and each group is made from the sound as it was recorded.
  const results = channels.map((samples) => samples.slice());
  const sorted = tuning.toSorted((a, b) => a.startSeconds - b.startSeconds);
  const moved = sorted.filter(({ cents = 0, steady = 0 }) => cents !== 0 || steady > 0);
  const groups: Bending[][] = [];
  for (const one of moved) {
    const last = groups.at(-1);
    const before = last?.at(-1);
    const isNear = before && one.startSeconds - before.endSeconds < NEAR_SECONDS;
    // A curve knows only its own group, so a slide from one note to the next needs both in the
    // same one.
    if (isNear && before.resynth === one.resynth) last!.push(one);
    else groups.push([one]);
  }
  const mono = monoOf(channels);
  const fade = Math.round(FADE_SECONDS * sampleRate);
  for (const group of groups) {
    const from = Math.max(0, Math.round(group[0].startSeconds * sampleRate));
    const to = Math.min(mono.length, Math.round(group.at(-1)!.endSeconds * sampleRate));
    // Too short for its fades: below 20 ms, or 960 frames at 48 kHz, the pitch stays, though the
    // gain below still counts.
    if (to - from < 4 * fade) continue;
    const shifts = shiftsOf(group, mono, sampleRate);
    const anew = group[0].resynth && rebuilt(channels, sampleRate, shifts, from, to);
    const parts = anew || bent(channels, shifts, from, to);
    for (const [index, part] of parts.entries())
      for (let i = 0; i < part.length; i++) {
        // Zero at the first and last frame and full after 5 ms, so the part joins what surrounds
        // it without a click.
        const share = Math.min(1, i / fade, (part.length - 1 - i) / fade);
        results[index][from + i] += (part[i] - results[index][from + i]) * share;
      }
  }
  for (const [index, one] of sorted.entries()) {
    const before = sorted[index - 1];
    const gain = gainOf(one.gainDb ?? 0);
    // A note that is sung on starts at the gain of the one before, and that one holds its gain to
    // its end; else both ends meet the untouched sound at 1.
    const first = isSungOn(one, before) ? gainOf(before.gainDb ?? 0) : 1;
    const last = isSungOn(sorted[index + 1], one) ? gain : 1;
    // With both at 1 `last` is 1 as well, and nothing would change.
    if (gain === 1 && first === 1) continue;
    const from = Math.max(0, Math.round(one.startSeconds * sampleRate));
    const to = Math.min(mono.length, Math.round(one.endSeconds * sampleRate));
    for (const result of results)
      for (let i = from; i < to; i++) {
        const opening = Math.max(0, 1 - (i - from) / fade);
        const ending = Math.max(0, 1 - (to - 1 - i) / fade);
        // At the first frame this is `first`, halfway through the fade the mean of `first` and
        // `gain`, then `gain` until the ending leads to `last`.
        result[i] *= gain + (first - gain) * opening + (last - gain) * ending;
      }
  }
  return results;
}
