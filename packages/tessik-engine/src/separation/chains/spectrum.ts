import { MixedFourier } from './fourier.ts';

/** How a network wants to see a piece of sound. */
export interface SpectrumForm {
  /** Of each transform. */
  size: number;
  bins: number;
  frames: number;
  /** The sample on which the first frame is centred; each further one lies a hop on. */
  centre: number;
  /** Of the piece, in samples. */
  length: number;
  scale: number;
  /** Frames before the first and after the last that count as heard, though they are silent. */
  silentFrames: number;
}

export const HOP = 1024;

/**
 * Turns a piece in two channels into planes of bins by frames, and back: real and imaginary part of the left, then of the
 * right. Both channels go through one transform.
 */
export class Spectrum {
  private readonly form: SpectrumForm;
  private readonly fourier: MixedFourier;
  private readonly window: Float64Array;
  /** What the windows add up to at each sample, squared. */
  private readonly sum: Float64Array;
  private readonly re: Float64Array;
  private readonly im: Float64Array;

  constructor(form: SpectrumForm) {
    const { size, length, frames, silentFrames } = form;
    this.form = form;
    this.fourier = new MixedFourier(size);
    this.re = new Float64Array(size);
    this.im = new Float64Array(size);
    this.window = Float64Array.from({ length: size }, (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / size));
    this.sum = new Float64Array(length);
    for (let frame = -silentFrames; frame < frames + silentFrames; frame++)
      this.each(frame, (at, place) => {
        this.sum[at] += this.window[place] ** 2;
      });
  }

  /** Where the frame's samples lie in the piece. */
  private startOf(frame: number): number {
    return this.form.centre + frame * HOP - this.form.size / 2;
  }

  private each(frame: number, visit: (at: number, place: number) => void): void {
    const start = this.startOf(frame);
    const last = Math.min(this.form.size, this.form.length - start);
    for (let place = Math.max(0, -start); place < last; place++) visit(start + place, place);
  }

  toPlanes(left: Float32Array, right: Float32Array): Float32Array {
    const { size, bins, frames, length, scale } = this.form;
    const { re, im, window } = this;
    const plane = bins * frames;
    const planes = new Float32Array(4 * plane);
    for (let frame = 0; frame < frames; frame++) {
      const start = this.startOf(frame);
      for (let place = 0; place < size; place++) {
        // Beyond its ends the piece is mirrored.
        let at = Math.abs(start + place);
        if (at >= length) at = 2 * length - 2 - at;
        re[place] = left[at] * window[place] * scale;
        im[place] = right[at] * window[place] * scale;
      }
      this.fourier.forward(re, im);
      for (let bin = 0; bin < bins; bin++) {
        const other = (size - bin) % size;
        const at = bin * frames + frame;
        planes[at] = (re[bin] + re[other]) / 2;
        planes[at + plane] = (im[bin] - im[other]) / 2;
        planes[at + 2 * plane] = (im[bin] + im[other]) / 2;
        planes[at + 3 * plane] = (re[other] - re[bin]) / 2;
      }
    }
    return planes;
  }

  toSound(planes: Float32Array): [left: Float32Array, right: Float32Array] {
    const { size, bins, frames, length, scale } = this.form;
    const { re, im, window, sum } = this;
    const plane = bins * frames;
    const left = new Float64Array(length);
    const right = new Float64Array(length);
    for (let frame = 0; frame < frames; frame++) {
      re.fill(0);
      im.fill(0);
      for (let bin = 0; bin < bins; bin++) {
        const at = bin * frames + frame;
        const other = (size - bin) % size;
        // The lowest and the highest bin of a real sound have no imaginary part.
        const isReal = other === bin;
        const leftIm = isReal ? 0 : planes[at + plane];
        const rightIm = isReal ? 0 : planes[at + 3 * plane];
        re[other] = planes[at] + rightIm;
        im[other] = planes[at + 2 * plane] - leftIm;
        re[bin] = planes[at] - rightIm;
        im[bin] = planes[at + 2 * plane] + leftIm;
      }
      this.fourier.inverse(re, im);
      this.each(frame, (at, place) => {
        left[at] += re[place] * window[place];
        right[at] += im[place] * window[place];
      });
    }
    const whole = (samples: Float64Array) =>
      Float32Array.from(samples, (value, at) => value / (Math.max(sum[at], 1e-9) * size * scale));
    return [whole(left), whole(right)];
  }
}
