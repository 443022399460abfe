/*
 * Measures loudness, loudness range and peaks of stereo sound that arrives in pieces. Each frame
 * is weighted and its power gathered into steps of a tenth of a second; the result is worked out
 * from overlapping windows over these steps. Filters and half-filled steps carry over between
 * calls, so pieces must come in order, and each recording needs its own meter. Reading the result
 * changes nothing, so it can be read along the way.
 */
import { KWeighting } from './k-weighting.ts';
import { decibelsOf } from './levels.ts';
import { PeakBetween } from './peak-between.ts';

const STEP_SECONDS = 0.1;
/** In steps: 400 ms for momentary, 3 s for short-term loudness. */
const MOMENTARY = 4;
const SHORT_TERM = 30;
const ABSOLUTE_GATE = -70;

const loudnessOf = (power: number) => -0.691 + 10 * Math.log10(power);
/**
 * Gives NaN for an empty list, so callers make sure that something is in it.
 */
const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

export interface Loudness {
  /** Of the whole, in LUFS; minus infinity when nothing is heard. */
  integrated: number;
  momentaryMax: number;
  shortTermMax: number;
  /** Loudness range in LU (EBU Tech 3342). */
  range: number;
  /** In dB. */
  truePeak: number;
  samplePeak: number;
  /** Samples at or above full scale. */
  clipped: number;
}

/** Loudness by BS.1770 and EBU R 128. Feed it any number of pieces. */
export class LoudnessMeter {
  private readonly weights: [KWeighting, KWeighting];
  private readonly between: [PeakBetween, PeakBetween] | undefined;
  private truePeak = 0;
  private readonly stepFrames: number;
  /** Power of each tenth of a second. */
  private readonly steps: number[] = [];
  private power = 0;
  private filled = 0;
  private samplePeak = 0;
  private clipped = 0;

  constructor(sampleRate: number, { truePeak = true } = {}) {
    this.weights = [new KWeighting(sampleRate), new KWeighting(sampleRate)];
    this.stepFrames = Math.round(sampleRate * STEP_SECONDS);
    this.between = truePeak ? [new PeakBetween(), new PeakBetween()] : undefined;
  }

  add(left: Float32Array, right: Float32Array, count = left.length): void {
    const [weightLeft, weightRight] = this.weights;
    for (let i = 0; i < count; i++) {
      this.samplePeak = Math.max(this.samplePeak, Math.abs(left[i]), Math.abs(right[i]));
      if (Math.abs(left[i]) >= 1) this.clipped++;
      if (Math.abs(right[i]) >= 1) this.clipped++;
      this.power += weightLeft.next(left[i]) ** 2 + weightRight.next(right[i]) ** 2;
      // An unfinished step waits for the next call. What is still left at the end counts for the
      // peaks, but not for the loudness.
      if (++this.filled < this.stepFrames) continue;
      this.steps.push(this.power / this.stepFrames);
      this.power = 0;
      this.filled = 0;
    }
    if (!this.between) return;
    // The highest peak so far goes in as `worth`, which spares the filters wherever the
    // neighbouring samples stay below 0.4 of it.
    for (const [index, samples] of [left, right].entries())
      for (let i = 0; i < count; i++)
        this.truePeak = Math.max(this.truePeak, this.between[index].next(samples[i], this.truePeak));
  }

  /**
   * Windows move on by one step. Ten steps give seven momentary windows but no short-term one, so
   * the short-term maximum is then minus infinity and the range 0.
   */
  private windows(length: number): number[] {
    const count = Math.max(0, this.steps.length - length + 1);
    return Array.from({ length: count }, (_, at) => mean(this.steps.slice(at, at + length)));
  }

  get result(): Loudness {
    const momentary = this.windows(MOMENTARY);
    const shortTerm = this.windows(SHORT_TERM);
    const highest = (powers: number[]) => powers.reduce((most, power) => Math.max(most, loudnessOf(power)), -Infinity);
    // Interpolation lags behind the input, so the last few samples are seen by `samplePeak` alone.
    // With `truePeak` switched off, both peaks come out the same.
    const peak = Math.max(this.samplePeak, this.truePeak);
    return {
      integrated: gated(momentary, -10),
      momentaryMax: highest(momentary),
      shortTermMax: highest(shortTerm),
      range: rangeOf(shortTerm),
      truePeak: decibelsOf(peak),
      samplePeak: decibelsOf(this.samplePeak),
      clipped: this.clipped,
    };
  }
}

const above = (powers: readonly number[], gate: number) => powers.filter((power) => loudnessOf(power) > gate);

/**
 * Averages powers, not decibels. Powers 0.01 and 0.0001 lie at -20.7 and -40.7; their mean is at
 * -23.7, so the gate falls at -33.7, the quiet one drops out and -20.7 remains. The loudest window
 * is never below the mean, so the second gate always leaves something.
 */
function gated(powers: readonly number[], relativeGate: number): number {
  const heard = above(powers, ABSOLUTE_GATE);
  if (heard.length === 0) return Number.NEGATIVE_INFINITY;
  return loudnessOf(mean(above(heard, loudnessOf(mean(heard)) + relativeGate)));
}

function rangeOf(shortTerm: readonly number[]): number {
  const heard = above(shortTerm, ABSOLUTE_GATE);
  if (heard.length === 0) return 0;
  const sorted = above(heard, loudnessOf(mean(heard)) - 20)
    .map(loudnessOf)
    .sort((a, b) => a - b);
  // Takes the nearest rank without interpolating: of 21 values, those at 19 and 2. A single value
  // gives a range of 0.
  const at = (share: number) => sorted[Math.round((sorted.length - 1) * share)];
  return at(0.95) - at(0.1);
}
