/*
 * Runs both channels through a state-variable filter and lets its frequency, q and gain glide to
 * new values. `set` changes just the target; `process` compares it with the present values, and as
 * long as they differ it moves one glide further per block and retunes the core in eight steps of
 * 16 frames.
 */
import type { EffectNode } from '@lumivane/core/music';
import { BLOCK, type Effect, glide } from './effect.ts';
import { StateVariable } from './state-variable.ts';

/** While a parameter moves, the filter follows it in steps of this many frames. */
const STEP = 16;

export class Filter implements Effect {
  readonly tailSeconds = 0.1;
  private readonly core: StateVariable;
  private readonly now = { freq: 0, q: 0, gainDb: 0 };
  private readonly target: { freq: number; q: number; gainDb: number };

  constructor(node: Extract<EffectNode, { type: 'filter' }>, sampleRate: number) {
    this.core = new StateVariable(node.kind, sampleRate);
    this.target = { freq: node.freq, q: node.q ?? Math.SQRT1_2, gainDb: node.gainDb ?? 0 };
    Object.assign(this.now, this.target);
    this.tune();
  }

  set(param: string, value: number): void {
    if (param === 'freq' || param === 'q' || param === 'gainDb') this.target[param] = value;
  }

  private tune(): void {
    this.core.tune(this.now.freq, this.now.q, this.now.gainDb);
  }

  process(left: Float32Array, right: Float32Array): void {
    const { now, target, core } = this;
    const still = now.freq === target.freq && now.q === target.q && now.gainDb === target.gainDb;
    if (still) {
      // Nothing moves, so the last tuning still holds and the block goes through in one run.
      core.run(left, 0, BLOCK, 0);
      core.run(right, 0, BLOCK, 1);
      return;
    }
    const from = { ...now };
    now.freq = glide(now.freq, target.freq);
    now.q = glide(now.q, target.q);
    now.gainDb = glide(now.gainDb, target.gainDb);
    const to = { ...now };
    for (let start = 0; start < BLOCK; start += STEP) {
      // Rises from 0.125 to 1, so the last step is tuned to the block's end values.
      const share = (start + STEP) / BLOCK;
      now.freq = from.freq + (to.freq - from.freq) * share;
      now.q = from.q + (to.q - from.q) * share;
      now.gainDb = from.gainDb + (to.gainDb - from.gainDb) * share;
      this.tune();
      core.run(left, start, start + STEP, 0);
      core.run(right, start, start + STEP, 1);
    }
    // Interpolating may miss the end by a rounding error, and `still` compares exactly.
    Object.assign(now, to);
  }
}
