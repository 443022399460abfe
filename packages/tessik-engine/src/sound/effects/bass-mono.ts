/*
 * Splits a stereo block into middle and side, high-passes the side and joins the two again, so
 * that well below the cutoff both channels carry nearly the same sound. The middle goes through
 * unfiltered. Parameter changes are handed on to the filters, which glide by themselves.
 */
import type { EffectNode } from '@lumivane/core/music';
import { BLOCK, type Effect } from './effect.ts';
import { Filter } from './filter.ts';

/** Takes the low frequencies out of what differs between left and right. */
export class BassMono implements Effect {
  readonly tailSeconds = 0.1;
  private readonly cuts: Filter[];
  private readonly side = new Float32Array(BLOCK);
  private readonly spare = new Float32Array(BLOCK);

  constructor({ freq, slopeDbPerOct = 24 }: Extract<EffectNode, { type: 'bassMono' }>, sampleRate: number) {
    const cut = { type: 'filter', kind: 'highPass', freq } as const;
    // At the default 24 dB per octave two filters run in series.
    this.cuts = Array.from({ length: slopeDbPerOct / 12 }, () => new Filter(cut, sampleRate));
  }

  set(param: string, value: number): void {
    for (const cut of this.cuts) cut.set(param, value);
  }

  process(left: Float32Array, right: Float32Array): void {
    const { side, spare } = this;
    for (let i = 0; i < BLOCK; i++) {
      side[i] = (left[i] - right[i]) / 2;
      left[i] = (left[i] + right[i]) / 2;
    }
    for (const cut of this.cuts) cut.process(side, spare);
    for (let i = 0; i < BLOCK; i++) {
      right[i] = left[i] - side[i];
      left[i] += side[i];
    }
  }
}
