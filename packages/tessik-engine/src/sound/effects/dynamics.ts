/*
 * Follows the louder of two key channels with an envelope and turns its level into one gain for
 * both sides. `process` prepares the time constants and the gliding threshold and makeup for a
 * block; `follow` then goes through it in steps of eight frames, asking `gainFor` for the gain to
 * reach by the end of a step. Envelope, gain and the gate's state carry over, so blocks must come
 * in order.
 */
import type { EffectNode } from '@lumivane/core/music';
import { decibelsOf, gainOf } from '../../signal/index.ts';
import { BLOCK, type Effect, glide } from './effect.ts';

type Node = Extract<EffectNode, { type: 'dynamics' }>;

const KNEE_DB = 6;
/** The gain is computed once for this many frames, and runs evenly between. */
const STEP = 8;

/**
 * Values for what a node leaves open. `createEffect` makes limiters with another class, to which
 * it hands the release time from here.
 */
export const DYNAMICS_DEFAULTS: Record<Node['kind'], { ratio: number; attackMs: number; releaseMs: number }> = {
  compressor: { ratio: 4, attackMs: 10, releaseMs: 120 },
  limiter: { ratio: 20, attackMs: 0, releaseMs: 80 },
  gate: { ratio: 10, attackMs: 1, releaseMs: 100 },
};

/** Compressor and gate. Both channels get the same gain, so the stereo picture stands still. */
export class Dynamics implements Effect {
  reductionDb = 0;
  private readonly kind: Node['kind'];
  private readonly sampleRate: number;
  private readonly params: {
    thresholdDb: number;
    ratio: number;
    attackMs: number;
    releaseMs: number;
    makeupDb: number;
  };
  private thresholdDb: number;
  private makeup: number;
  private envelope = 0;
  private gain = 1;
  private open = false;

  constructor(node: Node, sampleRate: number) {
    this.kind = node.kind;
    this.sampleRate = sampleRate;
    const defaults = DYNAMICS_DEFAULTS[node.kind];
    this.params = {
      thresholdDb: node.thresholdDb,
      ratio: node.ratio ?? defaults.ratio,
      attackMs: node.attackMs ?? defaults.attackMs,
      releaseMs: node.releaseMs ?? defaults.releaseMs,
      makeupDb: node.makeupDb ?? 0,
    };
    this.thresholdDb = node.thresholdDb;
    this.makeup = gainOf(this.params.makeupDb);
  }

  /** Until it has let go: it must not wake up with an old grip. */
  get tailSeconds(): number {
    // After eight release times e^-8, about 0.0003 of the way, remains; 120 ms give 1.06 seconds.
    return 0.1 + (this.params.releaseMs * 8) / 1000;
  }

  set(param: string, value: number): void {
    if (param in this.params) this.params[param as keyof typeof this.params] = value;
  }

  /** The share of the way to a new level that remains after one frame. */
  private slowness(ms: number): number {
    // 10 ms at 48 kHz give exp(-1/480), about 0.998, so 37% remains after 480 frames. A time of 0
    // jumps at once.
    return ms <= 0 ? 0 : Math.exp(-1000 / (ms * this.sampleRate));
  }

  process(left: Float32Array, right: Float32Array, keyLeft = left, keyRight = right): void {
    const attack = this.slowness(this.params.attackMs);
    const release = this.slowness(this.params.releaseMs);
    this.thresholdDb = glide(this.thresholdDb, this.params.thresholdDb);
    const makeup = glide(this.makeup, gainOf(this.params.makeupDb));
    const makeupStep = (makeup - this.makeup) / BLOCK;
    this.follow(left, right, keyLeft, keyRight, attack, release, makeupStep);
    this.makeup = makeup;
    this.reductionDb = Math.max(0, -decibelsOf(Math.max(this.gain, 1e-6)));
  }

  private follow(
    left: Float32Array,
    right: Float32Array,
    keyLeft: Float32Array,
    keyRight: Float32Array,
    attack: number,
    release: number,
    makeupStep: number,
  ): void {
    for (let start = 0; start < BLOCK; start += STEP) {
      // The keys may be the very arrays that are changed, so the eight levels are read before the
      // same frames are written.
      for (let i = start; i < start + STEP; i++) {
        const level = Math.max(Math.abs(keyLeft[i]), Math.abs(keyRight[i]));
        const slowness = level > this.envelope ? attack : release;
        this.envelope = level + (this.envelope - level) * slowness;
      }
      if (this.envelope < 1e-9) this.envelope = 0;
      const target = this.gainFor(decibelsOf(this.envelope));
      const step = (target - this.gain) / STEP;
      for (let i = start; i < start + STEP; i++) {
        this.gain += step;
        this.makeup += makeupStep;
        left[i] *= this.gain * this.makeup;
        right[i] *= this.gain * this.makeup;
      }
      this.gain = target;
    }
  }

  private gainFor(levelDb: number): number {
    const over = levelDb - this.thresholdDb;
    const ratio = Math.max(this.params.ratio, 1);
    if (this.kind === 'gate') {
      // It closes a little below the level at which it opens, or it would flutter.
      this.open = over >= (this.open ? -3 : 0);
      // With ratio 10, 5 dB under the threshold become -45 dB of gain, and from about 9 dB on it
      // stops at -80.
      return this.open ? 1 : gainOf(Math.max(over * (ratio - 1), -80));
    }
    if (over <= -KNEE_DB / 2) return 1;
    // Within 3 dB on both sides of the threshold the curve bends softly: at the threshold itself 9
    // / 12 = 0.75 dB count as beyond, and at 3 dB above it 36 / 12 = 3, where the straight line
    // takes over.
    const beyond = over < KNEE_DB / 2 ? (over + KNEE_DB / 2) ** 2 / (2 * KNEE_DB) : over;
    return gainOf(-beyond * (1 - 1 / ratio));
  }
}
