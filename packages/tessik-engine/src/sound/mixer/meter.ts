/*
 * Measures a strip's two channels block by block and hands the levels out on request. `add` feeds
 * both channels, which keep peak and power since the last `take` beside a `held` value that
 * follows the chosen ballistics. `take` clears the first two but not `held`, so the reading moves
 * on smoothly however often it is fetched.
 */
import type { MeterKind } from '@lumivane/core/music';
import { KWeighting } from '../../signal/index.ts';
import { BLOCK } from '../effects/index.ts';

/** How a kind of meter moves: it gathers the mean level, its power, or peaks that fall. */
type Ballistics =
  | { gathers: 'mean' | 'power' | 'loudness'; seconds: number }
  | { gathers: 'peak'; attackSeconds: number; fallDbPerSecond: number };

/**
 * For the kinds that average, `seconds` is a time constant: after that time the reading has
 * covered about 63% of a sudden change.
 */
const BALLISTICS: Record<MeterKind, Ballistics> = {
  sample_peak: { gathers: 'peak', attackSeconds: 0, fallDbPerSecond: 24 },
  vu: { gathers: 'mean', seconds: 0.065 },
  ppm_din: { gathers: 'peak', attackSeconds: 0.0017, fallDbPerSecond: 13.3 },
  ppm_bbc: { gathers: 'peak', attackSeconds: 0.0025, fallDbPerSecond: 8.6 },
  ppm_nordic: { gathers: 'peak', attackSeconds: 0.0017, fallDbPerSecond: 11.8 },
  ppm_ebu: { gathers: 'peak', attackSeconds: 0.0025, fallDbPerSecond: 8.6 },
  k12: { gathers: 'power', seconds: 0.3 },
  k14: { gathers: 'power', seconds: 0.3 },
  k20: { gathers: 'power', seconds: 0.3 },
  lufs: { gathers: 'loudness', seconds: 0.2 },
};

/**
 * Peak, RMS and ballistic levels are linear amplitudes; only the reduction is in decibels.
 */
export interface Levels {
  peakLeft: number;
  peakRight: number;
  rmsLeft: number;
  rmsRight: number;
  /** As the strip's kind of meter shows it. */
  ballisticLeft: number;
  ballisticRight: number;
  /** NaN without a dynamics effect. */
  reductionDb: number;
}

class Channel {
  peak = 0;
  power = 0;
  /** Mean, power or peak, as the ballistics have it. */
  held = 0;
  private weighting: KWeighting | undefined;
  private readonly sampleRate: number;

  constructor(sampleRate: number) {
    this.sampleRate = sampleRate;
  }

  add(samples: Float32Array, ballistics: Ballistics): void {
    let peak = 0;
    let power = 0;
    let sum = 0;
    for (let i = 0; i < BLOCK; i++) {
      const size = Math.abs(samples[i]);
      if (size > peak) peak = size;
      power += size * size;
      sum += size;
    }
    this.peak = Math.max(this.peak, peak);
    this.power += power;
    const seconds = BLOCK / this.sampleRate;
    if (ballistics.gathers === 'peak') {
      // The fall is worked out per block from the rate per second: at 24 dB per second, one second
      // of silence leaves about 0.063 of the value.
      const fallen = this.held * 10 ** ((-ballistics.fallDbPerSecond * seconds) / 20);
      // Without an attack time the value jumps straight to a higher peak; otherwise it covers only
      // a part of the way in each block, so short peaks read lower.
      const reached = ballistics.attackSeconds > 0 ? 1 - Math.exp(-seconds / ballistics.attackSeconds) : 1;
      this.held = peak > fallen ? fallen + (peak - fallen) * reached : fallen;
      return;
    }
    // A sine with a peak of 0.5 has a mean of about 0.318 and a power of 0.125. The factors below
    // turn these into 0.5 and 0.25, and `shown` takes the root of the latter.
    const keep = Math.exp(-seconds / ballistics.seconds);
    // A sine reads what its peak is on VU and K meters.
    let level = ballistics.gathers === 'mean' ? ((sum / BLOCK) * Math.PI) / 2 : (2 * power) / BLOCK;
    if (ballistics.gathers === 'loudness') level = this.weighted(samples);
    this.held = level + (this.held - level) * keep;
  }

  private weighted(samples: Float32Array): number {
    // Made at the first loudness block and then kept, since the filter carries state from sample
    // to sample.
    this.weighting ??= new KWeighting(this.sampleRate);
    let power = 0;
    for (let i = 0; i < BLOCK; i++) power += this.weighting.next(samples[i]) ** 2;
    return power / BLOCK;
  }
}

/** What one strip's meter shows. */
export class Meter {
  kind: MeterKind = 'sample_peak';
  private readonly left: Channel;
  private readonly right: Channel;
  private frames = 0;
  private reductionDb = Number.NaN;

  constructor(sampleRate: number) {
    this.left = new Channel(sampleRate);
    this.right = new Channel(sampleRate);
  }

  add(left: Float32Array, right: Float32Array): void {
    const ballistics = BALLISTICS[this.kind];
    this.left.add(left, ballistics);
    this.right.add(right, ballistics);
    this.frames += BLOCK;
  }

  reduce(db: number): void {
    // NaN stands for no reduction so far. Math.max would pass it on for good, so the first value
    // replaces it, and later ones count only when larger.
    this.reductionDb = Number.isNaN(this.reductionDb) ? db : Math.max(this.reductionDb, db);
  }

  /**
   * Powers become amplitudes here, so 20 * log10 of any result gives decibels. For loudness this
   * equals -0.691 + 10 * log10 of both channels' summed power.
   */
  private shown(): [left: number, right: number] {
    const { left, right } = this;
    const { gathers } = BALLISTICS[this.kind];
    if (gathers === 'power') return [Math.sqrt(left.held), Math.sqrt(right.held)];
    // Loudness is one figure for both channels.
    const loudness = Math.sqrt(left.held + right.held) * 10 ** (-0.691 / 20);
    return gathers === 'loudness' ? [loudness, loudness] : [left.held, right.held];
  }

  /** The levels since the last call. */
  take(): Levels {
    const { left, right, frames } = this;
    const [ballisticLeft, ballisticRight] = this.shown();
    // At least one frame is assumed, so that a call with no block since the last gives an RMS of 0
    // and not NaN.
    const levels = {
      peakLeft: left.peak,
      peakRight: right.peak,
      rmsLeft: Math.sqrt(left.power / Math.max(frames, 1)),
      rmsRight: Math.sqrt(right.power / Math.max(frames, 1)),
      ballisticLeft,
      ballisticRight,
      reductionDb: this.reductionDb,
    };
    for (const channel of [left, right]) {
      channel.peak = 0;
      channel.power = 0;
    }
    this.frames = 0;
    this.reductionDb = Number.NaN;
    return levels;
  }
}
