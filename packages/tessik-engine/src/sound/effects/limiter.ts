import type { EffectNode } from '@lumivane/core/music';
import { decibelsOf, gainOf, PeakBetween } from '../../signal/index.ts';
import { BLOCK, type Effect, glide } from './effect.ts';

type Node = Extract<EffectNode, { type: 'dynamics' }>;

const AHEAD_SECONDS = 0.002;
/** Longer than half a wave of the lowest tones, which it would bend if it let go between their crests. */
const HOLD_SECONDS = 0.02;

/** So far below the threshold peaks between samples are held: whoever measures them finds them by another filter. */
const MARGIN_DB = 0.1;

/** By how many frames a limiter that looks ahead is late. */
export const lookahead = (sampleRate: number): number => Math.round(AHEAD_SECONDS * sampleRate);

/** The lowest of the last so many values. */
class Lowest {
  private readonly values: Float64Array;
  private readonly ages: Float64Array;
  private first = 0;
  private count = 0;
  private now = 0;

  constructor(length: number) {
    this.values = new Float64Array(length);
    this.ages = new Float64Array(length);
  }

  next(value: number): number {
    const { values, ages } = this;
    const size = values.length;
    if (this.count > 0 && ages[this.first] <= this.now - size) {
      this.first = (this.first + 1) % size;
      this.count--;
    }
    // What is no lower, and leaves sooner, can't be the lowest any more.
    while (this.count > 0 && values[(this.first + this.count - 1) % size] >= value) this.count--;
    const last = (this.first + this.count) % size;
    values[last] = value;
    ages[last] = this.now++;
    this.count++;
    return values[this.first];
  }
}

/** The last so many values of something, at first all alike. */
class Past {
  readonly values: Float64Array;
  private at = 0;

  constructor(length: number, value: number) {
    this.values = new Float64Array(length).fill(value);
  }

  /** Takes a value, and gives the one that it replaces. */
  next(value: number): number {
    const old = this.values[this.at];
    this.values[this.at] = value;
    this.at = this.at + 1 === this.values.length ? 0 : this.at + 1;
    return old;
  }
}

/** What lets a limiter be down before a peak comes, also one between two samples. */
class Ahead {
  readonly peaks = [new PeakBetween(), new PeakBetween()];
  readonly left: Past;
  readonly right: Past;
  private readonly gains: Past;
  private sum: number;

  constructor(sampleRate: number) {
    const frames = lookahead(sampleRate);
    this.left = new Past(frames, 0);
    this.right = new Past(frames, 0);
    this.gains = new Past(frames - PeakBetween.delay, 1);
    this.sum = this.gains.values.length;
  }

  /** The mean of the last gains, which has arrived when the peak does. */
  soften(gain: number): number {
    this.sum += gain - this.gains.next(gain);
    return this.sum / this.gains.values.length;
  }
}

/** Lets nothing past its threshold. Both channels get the same gain, so the stereo picture stands still. */
export class Limiter implements Effect {
  reductionDb = 0;
  private readonly sampleRate: number;
  private readonly params: { thresholdDb: number; releaseMs: number; makeupDb: number };
  private thresholdDb: number;
  private makeup: number;
  private gain = 1;
  private readonly lowest: Lowest;
  private readonly ahead: Ahead | undefined;

  constructor(node: Node, sampleRate: number, releaseMs: number, looksAhead: boolean) {
    this.sampleRate = sampleRate;
    this.params = {
      thresholdDb: node.thresholdDb,
      releaseMs: node.releaseMs ?? releaseMs,
      makeupDb: node.makeupDb ?? 0,
    };
    this.thresholdDb = node.thresholdDb;
    this.makeup = gainOf(this.params.makeupDb);
    this.lowest = new Lowest(Math.round(HOLD_SECONDS * sampleRate));
    if (looksAhead) this.ahead = new Ahead(sampleRate);
  }

  /** Until it has let go: it must not wake up with an old grip. */
  get tailSeconds(): number {
    return 0.1 + (this.params.releaseMs * 8) / 1000;
  }

  set(param: string, value: number): void {
    if (param in this.params) this.params[param as keyof typeof this.params] = value;
  }

  process(left: Float32Array, right: Float32Array, keyLeft = left, keyRight = right): void {
    const { ahead, lowest } = this;
    const release = Math.exp(-1000 / (Math.max(this.params.releaseMs, 1) * this.sampleRate));
    this.thresholdDb = glide(this.thresholdDb, this.params.thresholdDb);
    const threshold = gainOf(this.thresholdDb - (ahead ? MARGIN_DB : 0));
    const makeup = glide(this.makeup, gainOf(this.params.makeupDb));
    const makeupStep = (makeup - this.makeup) / BLOCK;
    let least = 1;
    for (let i = 0; i < BLOCK; i++) {
      const peak = ahead
        ? Math.max(ahead.peaks[0].next(keyLeft[i], threshold), ahead.peaks[1].next(keyRight[i], threshold))
        : Math.max(Math.abs(keyLeft[i]), Math.abs(keyRight[i]));
      // Down at once and for a while, and then up as slowly as asked.
      this.gain = Math.min(lowest.next(peak > threshold ? threshold / peak : 1), 1 - (1 - this.gain) * release);
      const gain = ahead ? ahead.soften(this.gain) : this.gain;
      least = Math.min(least, gain);
      this.makeup += makeupStep;
      left[i] = (ahead ? ahead.left.next(left[i]) : left[i]) * gain * this.makeup;
      right[i] = (ahead ? ahead.right.next(right[i]) : right[i]) * gain * this.makeup;
    }
    this.makeup = makeup;
    this.reductionDb = Math.max(0, -decibelsOf(Math.max(least, 1e-6)));
  }
}
