/*
 * Adds reverberation to a stereo block in place. Each side is smeared by four allpass stages, then
 * feeds four of the eight delay lines, the left the even ones and the right the odd ones. What
 * comes out of the lines is damped, scaled for the decay time, mixed across all eight and written
 * back together with the input. `set` only stores targets; `process` reads them once per block.
 * All lines share one write index, so their ring buffers must have the same power-of-two size.
 */
import type { EffectNode } from '@lumivane/core/music';
import { BLOCK, type Effect, glide } from './effect.ts';

/** Lengths at 48 kHz without common factors, so that no echoes fall together. */
const LINES = [1433, 1601, 1867, 2053, 2251, 2399, 2617, 2797];
const DIFFUSERS = [149, 211, 283, 379];

class Allpass {
  private readonly buffer: Float32Array;
  private at = 0;

  constructor(length: number) {
    this.buffer = new Float32Array(length);
  }

  /**
   * The slot is read before it is overwritten, so the delay is exactly the buffer's length. A
   * single 1 into an empty buffer returns 0.6 at once and, one length later, 1 - 0.6 * 0.6 = 0.64.
   */
  next(input: number): number {
    const delayed = this.buffer[this.at];
    const kept = input - 0.6 * delayed;
    this.buffer[this.at] = kept;
    if (++this.at === this.buffer.length) this.at = 0;
    return delayed + 0.6 * kept;
  }
}

/** Feedback delay network of eight lines, mixed by a Hadamard matrix; each line's length breathes a little. */
export class Reverb implements Effect {
  private readonly sampleRate: number;
  private readonly target: { seconds: number; damping: number; mix: number };
  private mix: number;
  private readonly lengths: Float64Array;
  private readonly buffers: Float32Array[];
  private readonly mask: number;
  private write = 0;
  private readonly damped = new Float64Array(8);
  private readonly gains = new Float64Array(8);
  private readonly lines = new Float64Array(8);
  private readonly offsets = new Float64Array(8);
  private readonly drift = new Float64Array(8);
  private phase = 0;
  private readonly left: Allpass[];
  private readonly right: Allpass[];

  constructor(node: Extract<EffectNode, { type: 'reverb' }>, sampleRate: number) {
    this.sampleRate = sampleRate;
    this.target = { seconds: node.seconds, damping: node.damping ?? 0.4, mix: node.mix ?? 0.3 };
    this.mix = this.target.mix;
    const scale = sampleRate / 48_000;
    this.lengths = Float64Array.from(LINES, (length) => length * scale);
    // Room for the longest line, plus up to 12 samples of drift and the neighbour that
    // interpolation reads. At 48 kHz 2797 + 32 is rounded up to 4096, and the mask 4095 wraps an
    // index without a division.
    const size = 2 ** Math.ceil(Math.log2(LINES[7] * scale + 32));
    this.mask = size - 1;
    this.buffers = LINES.map(() => new Float32Array(size));
    this.left = DIFFUSERS.map((length) => new Allpass(Math.round(length * scale)));
    // Slightly longer stages than on the left, so that the two sides don't smear alike.
    this.right = DIFFUSERS.map((length) => new Allpass(Math.round((length + 17) * scale)));
  }

  get tailSeconds(): number {
    // `seconds` is the time in which the sound falls by 60 dB, so this lasts until it has fallen
    // by 90 dB.
    return this.target.seconds * 1.5;
  }

  set(param: string, value: number): void {
    if (param === 'seconds' || param === 'damping' || param === 'mix') this.target[param] = value;
  }

  /** The lengths follow slow waves, each with a phase of its own, evenly within a block. */
  private breathe(): void {
    const { offsets, drift } = this;
    this.phase += (2 * Math.PI * 0.6 * BLOCK) / this.sampleRate;
    for (let line = 0; line < 8; line++) {
      // The extra length moves between 0 and 12 samples. Steps of 0.785, about an eighth of a
      // circle, spread the eight phases evenly.
      const next = 6 + 6 * Math.sin(this.phase + line * 0.785);
      drift[line] = (next - offsets[line]) / BLOCK;
    }
  }

  process(left: Float32Array, right: Float32Array): void {
    const { lengths, buffers, mask, damped, gains, lines, offsets, drift } = this;
    const seconds = Math.max(this.target.seconds, 0.05);
    // The longer a line, the more it loses in each pass, so that all of them fall by 60 dB in the
    // same time. With 2 seconds at 48 kHz the first line gets 10 ** (-3 * 1433 / 96,000), about
    // 0.90.
    for (let line = 0; line < 8; line++) gains[line] = 10 ** ((-3 * lengths[line]) / (seconds * this.sampleRate));
    const damping = Math.min(Math.max(this.target.damping, 0), 0.98);
    const mix = glide(this.mix, this.target.mix);
    const mixStep = (mix - this.mix) / BLOCK;
    this.breathe();
    for (let i = 0; i < BLOCK; i++) {
      let inLeft = left[i];
      let inRight = right[i];
      for (let stage = 0; stage < 4; stage++) {
        inLeft = this.left[stage].next(inLeft);
        inRight = this.right[stage].next(inRight);
      }
      let wetLeft = 0;
      let wetRight = 0;
      for (let line = 0; line < 8; line++) {
        offsets[line] += drift[line];
        // Adding the buffer's size keeps the position above 0 and still leads to the same slot
        // after masking. Lengths are fractional, so the sample is interpolated between two
        // neighbours.
        const position = this.write - lengths[line] - offsets[line] + mask + 1;
        const whole = Math.floor(position);
        const buffer = buffers[line];
        const a = buffer[whole & mask];
        const sample = a + (buffer[(whole + 1) & mask] - a) * (position - whole);
        // A one-pole low-pass: at 0.4 it takes 60% of the new sample and keeps 40% of the old
        // value. The wet output below takes the sample before damping and gain.
        damped[line] = sample + (damped[line] - sample) * damping;
        lines[line] = damped[line] * gains[line];
        if (line & 1) wetRight += sample;
        else wetLeft += sample;
      }
      // Three rounds of sums and differences, over pairs 1, 2 and 4 apart, make the Hadamard mix
      // in place. Together they raise the energy eightfold; the factor Math.SQRT1_2 * 0.5 at the
      // write, which is 1 / sqrt(8), undoes that. Without it the loop would grow instead of dying
      // away.
      for (let half = 1; half < 8; half *= 2) {
        for (let line = 0; line < 8; line++) {
          if (line & half) continue;
          const a = lines[line];
          const b = lines[line | half];
          lines[line] = a + b;
          lines[line | half] = a - b;
        }
      }
      for (let line = 0; line < 8; line++) {
        const input = line & 1 ? inRight : inLeft;
        // The tiny constant keeps dying tails from numbers that processors are slow with.
        buffers[line][this.write & mask] = input * 0.5 + lines[line] * Math.SQRT1_2 * 0.5 + 1e-18;
      }
      this.write = (this.write + 1) & mask;
      this.mix += mixStep;
      left[i] += (wetLeft * 0.5 - left[i]) * this.mix;
      right[i] += (wetRight * 0.5 - right[i]) * this.mix;
    }
    // Sets the exact end value, so that rounding in the small steps doesn't add up over the
    // blocks.
    this.mix = mix;
  }
}
