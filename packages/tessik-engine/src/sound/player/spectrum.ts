/*
 * Mixes a strip's two channels down to mono in a ring of `fftSize` frames and, at a steady rate,
 * turns the ring into levels in dB. `add` must get the blocks in order, since it carries the
 * ring's position and the frames since the last result from call to call.
 */
import { decibelsOf, Fourier } from '../../signal/index.ts';
import { BLOCK } from '../effects/index.ts';

/** Gathers the last frames of one strip, and says how strong each frequency is. */
export class Spectrum {
  readonly strip: string;
  readonly fftSize: number;
  private readonly everyFrames: number;
  private readonly fourier: Fourier;
  private readonly ring: Float32Array;
  private readonly window: Float32Array;
  private readonly re: Float32Array;
  private readonly im: Float32Array;
  private at = 0;
  private since = 0;

  constructor(strip: string, fftSize: number, hz: number, sampleRate: number) {
    this.strip = strip;
    // The `& (fftSize - 1)` wrap needs a power of two: 3000 becomes 4096.
    this.fftSize = 2 ** Math.round(Math.log2(Math.min(Math.max(fftSize, 256), 32_768)));
    this.everyFrames = sampleRate / Math.min(Math.max(hz, 1), 60);
    this.fourier = new Fourier(this.fftSize);
    this.ring = new Float32Array(this.fftSize);
    this.window = Float32Array.from(this.ring, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / this.fftSize));
    this.re = new Float32Array(this.fftSize);
    this.im = new Float32Array(this.fftSize);
  }

  /** Gives the bins in dB below a full sine when it is time for them. */
  add(left: Float32Array, right: Float32Array): Float32Array<ArrayBuffer> | undefined {
    const { fftSize, ring, re, im } = this;
    for (let i = 0; i < BLOCK; i++) ring[(this.at + i) & (fftSize - 1)] = (left[i] + right[i]) / 2;
    this.at = (this.at + BLOCK) & (fftSize - 1);
    this.since += BLOCK;
    if (this.since < this.everyFrames) return undefined;
    // Keeping the remainder, rather than starting from 0, stops the rate from drifting.
    this.since -= this.everyFrames;
    // `at` now points to the oldest frame, so this reads in order of time.
    for (let i = 0; i < fftSize; i++) re[i] = ring[(this.at + i) & (fftSize - 1)] * this.window[i];
    im.fill(0);
    this.fourier.forward(re, im);
    // Under this window a full sine peaks at `fftSize / 4`, which the factor brings to 1, or 0 dB.
    return Float32Array.from({ length: fftSize / 2 + 1 }, (_, bin) =>
      Math.max(-160, decibelsOf((Math.hypot(re[bin], im[bin]) * 4) / fftSize)),
    );
  }
}
