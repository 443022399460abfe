import { KWeighting } from './k-weighting.ts';
import { decibelsOf } from './levels.ts';

const STEP_SECONDS = 0.1;
/** In steps: 400 ms for momentary, 3 s for short-term loudness. */
const MOMENTARY = 4;
const SHORT_TERM = 30;
const ABSOLUTE_GATE = -70;

const loudnessOf = (power: number) => -0.691 + 10 * Math.log10(power);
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
  private readonly peaks: [TruePeak, TruePeak] | undefined;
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
    this.peaks = truePeak ? [new TruePeak(), new TruePeak()] : undefined;
  }

  add(left: Float32Array, right: Float32Array, count = left.length): void {
    const [weightLeft, weightRight] = this.weights;
    for (let i = 0; i < count; i++) {
      this.samplePeak = Math.max(this.samplePeak, Math.abs(left[i]), Math.abs(right[i]));
      if (Math.abs(left[i]) >= 1) this.clipped++;
      if (Math.abs(right[i]) >= 1) this.clipped++;
      this.power += weightLeft.next(left[i]) ** 2 + weightRight.next(right[i]) ** 2;
      if (++this.filled < this.stepFrames) continue;
      this.steps.push(this.power / this.stepFrames);
      this.power = 0;
      this.filled = 0;
    }
    this.peaks?.[0].add(left, count);
    this.peaks?.[1].add(right, count);
  }

  private windows(length: number): number[] {
    const count = Math.max(0, this.steps.length - length + 1);
    return Array.from({ length: count }, (_, at) => mean(this.steps.slice(at, at + length)));
  }

  get result(): Loudness {
    const momentary = this.windows(MOMENTARY);
    const shortTerm = this.windows(SHORT_TERM);
    const highest = (powers: number[]) => powers.reduce((most, power) => Math.max(most, loudnessOf(power)), -Infinity);
    const peak = Math.max(this.samplePeak, this.peaks?.[0].peak ?? 0, this.peaks?.[1].peak ?? 0);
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
  const at = (share: number) => sorted[Math.round((sorted.length - 1) * share)];
  return at(0.95) - at(0.1);
}

const PHASES = 4;
const TAPS = 12;

/** Low-pass filters for the places between two samples, as a windowed sinc. */
const FILTERS = Array.from({ length: PHASES - 1 }, (_, phase) => {
  const filter = Float64Array.from({ length: TAPS }, (_, tap) => {
    const distance = tap - TAPS / 2 + 1 - (phase + 1) / PHASES;
    const angle = Math.PI * distance;
    return (Math.sin(angle) / angle) * (0.5 + 0.5 * Math.cos(angle / (TAPS / 2)));
  });
  const sum = filter.reduce((all, value) => all + value, 0);
  return filter.map((value) => value / sum);
});

/** The highest point of the wave between its samples, at four times the rate. */
class TruePeak {
  peak = 0;
  private readonly last = new Float64Array(TAPS * 2);
  private at = 0;

  add(samples: Float32Array, count: number): void {
    const { last } = this;
    for (let i = 0; i < count; i++) {
      // Written twice, so that the last samples always lie in one piece.
      last[this.at] = samples[i];
      last[this.at + TAPS] = samples[i];
      this.at = this.at + 1 === TAPS ? 0 : this.at + 1;
      // Between quiet samples no peak can lie that counts.
      if (Math.abs(samples[i]) < this.peak * 0.4 && Math.abs(last[this.at + TAPS / 2]) < this.peak * 0.4) continue;
      for (const filter of FILTERS) {
        let sum = 0;
        for (let tap = 0; tap < TAPS; tap++) sum += last[this.at + tap] * filter[tap];
        if (sum > this.peak) this.peak = sum;
        else if (-sum > this.peak) this.peak = -sum;
      }
    }
  }
}
