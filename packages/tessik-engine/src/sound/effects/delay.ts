/*
 * Delays stereo sound by a number of frames through two ring buffers, with feedback and a dry/wet
 * mix. `set` records goals; `process` glides feedback and mix towards them and crossfades between
 * the old and the new read position. The buffers grow when a longer time needs it and don't
 * shrink.
 */
import type { EffectNode } from '@lumivane/core/music';
import { BLOCK, type Effect, fadeStep, glide } from './effect.ts';

/** A new delay time fades in over this many blocks, so that nothing is heard to be bent. */
const FADE_BLOCKS = 8;

/** Without feedback and mix it only delays, as in front of a reverb. */
export class Delay implements Effect {
  private left = new Float32Array(0);
  private right = new Float32Array(0);
  private write = 0;
  private length: number;
  private next: number;
  private fade = 0;
  private feedback: number;
  private mix: number;
  private readonly target: { feedback: number; mix: number };
  private readonly sampleRate: number;

  constructor(node: Extract<EffectNode, { type: 'delay' }>, sampleRate: number) {
    this.sampleRate = sampleRate;
    this.length = Math.max(0, Math.round(node.samples));
    this.next = this.length;
    this.feedback = node.feedback ?? 0;
    this.mix = node.mix ?? 1;
    this.target = { feedback: this.feedback, mix: this.mix };
    this.grow(this.length);
  }

  get tailSeconds(): number {
    const once = Math.max(this.length, this.next) / this.sampleRate;
    const feedback = Math.min(Math.abs(this.target.feedback), 0.98);
    // Counts repeats until they are down to 0.0001, or -80 dB: with feedback 0.5 that is about
    // 13.3 repeats after the first, so 14.3 delay times.
    return feedback < 0.001 ? once : once * (1 + Math.log(0.0001) / Math.log(feedback));
  }

  private grow(samples: number): void {
    // A power of two, so that a mask can wrap positions: 1000 samples need 1129 places and get
    // 2048.
    const size = 2 ** Math.ceil(Math.log2(samples + BLOCK + 1));
    if (size <= this.left.length) return;
    const copy = (old: Float32Array) => {
      const grown = new Float32Array(size);
      for (let age = 1; age <= old.length; age++) {
        // Places are copied by age, counted back from the write position, so that reads at the
        // same distance find the same sound in the larger ring.
        grown[(this.write - age + size * 2) & (size - 1)] = old[(this.write - age + old.length * 2) & (old.length - 1)];
      }
      return grown;
    };
    const left = copy(this.left);
    this.right = copy(this.right);
    this.left = left;
    this.write &= size - 1;
  }

  set(param: string, value: number): void {
    if (param === 'feedback') this.target.feedback = Math.min(Math.max(value, 0), 0.98);
    if (param === 'mix') this.target.mix = value;
    if (param !== 'samples') return;
    const samples = Math.max(0, Math.round(value));
    // Setting the same time again must not restart a running fade.
    if (samples === this.next) return;
    this.grow(samples);
    // A change in the middle of another one begins from what is heard more.
    if (this.fade > 0.5) this.length = this.next;
    this.next = samples;
    this.fade = 0;
  }

  process(left: Float32Array, right: Float32Array): void {
    const mask = this.left.length - 1;
    const feedback = glide(this.feedback, this.target.feedback);
    const mix = glide(this.mix, this.target.mix);
    const feedbackStep = (feedback - this.feedback) / BLOCK;
    const mixStep = (mix - this.mix) / BLOCK;
    const fade = fadeStep(FADE_BLOCKS) / BLOCK;
    for (let i = 0; i < BLOCK; i++) {
      const at = this.write;
      this.feedback += feedbackStep;
      this.mix += mixStep;
      const dryLeft = left[i];
      const dryRight = right[i];
      // Written before reading, so that a delay of 0 finds the present frame.
      this.left[at] = dryLeft;
      this.right[at] = dryRight;
      let wetLeft = this.left[(at - this.length) & mask];
      let wetRight = this.right[(at - this.length) & mask];
      if (this.length !== this.next) {
        // Outside `arrive` it grows by 1/1024 a frame, and is done after 1024 frames.
        this.fade += fade;
        wetLeft += (this.left[(at - this.next) & mask] - wetLeft) * this.fade;
        wetRight += (this.right[(at - this.next) & mask] - wetRight) * this.fade;
        if (this.fade >= 1) this.length = this.next;
      }
      // At length 0 the wet sound is the present frame itself, and feeding it back would raise
      // that frame instead of repeating it.
      if (this.length > 0) {
        this.left[at] = dryLeft + wetLeft * this.feedback;
        this.right[at] = dryRight + wetRight * this.feedback;
      }
      left[i] = dryLeft + (wetLeft - dryLeft) * this.mix;
      right[i] = dryRight + (wetRight - dryRight) * this.mix;
      this.write = (at + 1) & mask;
    }
    this.feedback = feedback;
    this.mix = mix;
  }
}
