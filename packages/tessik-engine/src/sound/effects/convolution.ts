/*
 * Convolves stereo sound with a recorded response through Fourier transforms and mixes the result
 * with the dry signal. The first 2048 frames of the response are worked off with each block of
 * 128, so there is no latency; what follows them is computed once per 2048 gathered frames, just
 * in time to be heard in the next 2048. `process` must therefore get successive blocks, since the
 * position in the gathered piece carries over from call to call.
 */
import { Fourier } from '../../signal/index.ts';
import { BLOCK, type Effect, glide } from './effect.ts';

/** The begin of a response is convolved block by block, the rest in larger pieces, for which there is time. */
const LARGE = 2048;

/**
 * Convolution with equal parts of a response (overlap-save). Both channels share one transform, the left as real and
 * the right as imaginary part.
 */
class Partitions {
  private readonly size: number;
  private readonly fourier: Fourier;
  private readonly count: number;
  private readonly bins: number;
  /** Per part: real and imaginary of the left, then of the right channel. */
  private readonly response: Float32Array[][];
  private readonly history: Float32Array[][];
  private newest = 0;
  private readonly inputRe: Float32Array;
  private readonly inputIm: Float32Array;
  private readonly re: Float32Array;
  private readonly im: Float32Array;
  private readonly sums: Float32Array[];

  constructor(left: Float32Array, right: Float32Array, size: number) {
    this.size = size;
    this.fourier = new Fourier(size * 2);
    this.bins = size + 1;
    // 2952 frames in pieces of 2048 make two parts, the second filled up with zeros; an empty
    // response makes none.
    this.count = Math.ceil(left.length / size);
    this.inputRe = new Float32Array(size * 2);
    this.inputIm = new Float32Array(size * 2);
    this.re = new Float32Array(size * 2);
    this.im = new Float32Array(size * 2);
    const spectrum = () => [0, 1, 2, 3].map(() => new Float32Array(this.bins));
    this.sums = spectrum();
    this.history = Array.from({ length: this.count }, spectrum);
    this.response = this.history.map((_, part) => {
      this.re.fill(0);
      this.im.fill(0);
      this.re.set(left.subarray(part * size, (part + 1) * size));
      this.im.set(right.subarray(part * size, (part + 1) * size));
      this.fourier.forward(this.re, this.im);
      const split = spectrum();
      this.split(split);
      return split;
    });
  }

  /** Takes the two channels' spectra out of the common one. */
  private split([leftRe, leftIm, rightRe, rightIm]: Float32Array[]): void {
    const { re, im, size } = this;
    const mask = size * 2 - 1;
    for (let k = 0; k <= size; k++) {
      // The mirrored bin: 256 - k for blocks of 128. The mask turns 256 into 0 for the first bin,
      // and works because the transform's length is a power of two.
      const m = (size * 2 - k) & mask;
      // A real signal's spectrum is conjugate-symmetric, so half the sum of bin k and its
      // conjugated mirror is the left channel, and half their difference, divided by i, the right.
      leftRe[k] = (re[k] + re[m]) / 2;
      leftIm[k] = (im[k] - im[m]) / 2;
      rightRe[k] = (im[k] + im[m]) / 2;
      rightIm[k] = (re[m] - re[k]) / 2;
    }
  }

  /** Takes `size` frames and gives as many, without delay. */
  run(left: Float32Array, right: Float32Array, outLeft: Float32Array, outRight: Float32Array): void {
    const { size, bins, count, re, im, sums } = this;
    // A response of at most 2048 frames leaves nothing for the large parts; the modulo below would
    // then give NaN. The outputs stay as they are, zero.
    if (count === 0) return;
    // The transform sees the previous piece and then the new one, so that the second half of its
    // result holds no wrapped-around frames.
    this.inputRe.copyWithin(0, size);
    this.inputIm.copyWithin(0, size);
    this.inputRe.set(left, size);
    this.inputIm.set(right, size);
    re.set(this.inputRe);
    im.set(this.inputIm);
    this.fourier.forward(re, im);
    // The ring is filled backwards, so that `newest + part` is the input from `part` pieces ago,
    // which is what that part of the response has to meet.
    this.newest = (this.newest + count - 1) % count;
    this.split(this.history[this.newest]);
    for (const sum of sums) sum.fill(0);
    for (let part = 0; part < count; part++) {
      const input = this.history[(this.newest + part) % count];
      const response = this.response[part];
      multiplyAdd(input[0], input[1], response[0], response[1], sums[0], sums[1], bins);
      multiplyAdd(input[2], input[3], response[2], response[3], sums[2], sums[3], bins);
    }
    const [leftRe, leftIm, rightRe, rightIm] = sums;
    for (let k = 0; k < bins; k++) {
      re[k] = leftRe[k] - rightIm[k];
      im[k] = leftIm[k] + rightRe[k];
      // Bins 0 and `size` are their own mirrors and are written already.
      if (k === 0 || k === size) continue;
      re[size * 2 - k] = leftRe[k] + rightIm[k];
      im[size * 2 - k] = rightRe[k] - leftIm[k];
    }
    this.fourier.inverse(re, im);
    const scale = 1 / (size * 2);
    for (let i = 0; i < size; i++) {
      outLeft[i] = re[size + i] * scale;
      outRight[i] = im[size + i] * scale;
    }
  }
}

function multiplyAdd(
  aRe: Float32Array,
  aIm: Float32Array,
  bRe: Float32Array,
  bIm: Float32Array,
  sumRe: Float32Array,
  sumIm: Float32Array,
  bins: number,
): void {
  for (let k = 0; k < bins; k++) {
    sumRe[k] += aRe[k] * bRe[k] - aIm[k] * bIm[k];
    sumIm[k] += aRe[k] * bIm[k] + aIm[k] * bRe[k];
  }
}

/** Makes a response, however loud it was recorded, give back as much as it gets. Works in place. */
export function levelled(channels: [left: Float32Array, right: Float32Array]): [Float32Array, Float32Array] {
  // The channel with more energy sets the gain for both, which keeps their balance: energies of 4
  // and 1 give a gain of 0.5 and become 1 and 0.25. Silence gets a gain of 0 instead of a division
  // by zero.
  const energy = Math.max(...channels.map((samples) => samples.reduce((sum, sample) => sum + sample * sample, 0)));
  const gain = energy > 0 ? 1 / Math.sqrt(energy) : 0;
  for (const samples of channels) for (let i = 0; i < samples.length; i++) samples[i] *= gain;
  return channels;
}

/** Reverb or cabinet by a recorded response, without latency. */
export class Convolution implements Effect {
  readonly tailSeconds: number;
  private readonly head: Partitions;
  private readonly rest: Partitions;
  private readonly wetLeft = new Float32Array(BLOCK);
  private readonly wetRight = new Float32Array(BLOCK);
  private readonly gathered = [new Float32Array(LARGE), new Float32Array(LARGE)];
  private readonly late = [new Float32Array(LARGE), new Float32Array(LARGE)];
  private filled = 0;
  private mix: number;
  private targetMix: number;

  constructor(left: Float32Array, right: Float32Array, mix: number, sampleRate: number) {
    this.tailSeconds = left.length / sampleRate;
    this.head = new Partitions(left.subarray(0, LARGE), right.subarray(0, LARGE), BLOCK);
    this.rest = new Partitions(left.subarray(LARGE), right.subarray(LARGE), LARGE);
    this.mix = mix;
    this.targetMix = mix;
  }

  set(param: string, value: number): void {
    if (param === 'mix') this.targetMix = value;
  }

  process(left: Float32Array, right: Float32Array): void {
    const { wetLeft, wetRight, gathered, late, filled } = this;
    this.head.run(left, right, wetLeft, wetRight);
    gathered[0].set(left, filled);
    gathered[1].set(right, filled);
    const mix = glide(this.mix, this.targetMix);
    const step = (mix - this.mix) / BLOCK;
    for (let i = 0; i < BLOCK; i++) {
      this.mix += step;
      // `late` holds what the rest of the response adds from earlier pieces, and zeros during the
      // first 2048 frames.
      left[i] += (wetLeft[i] + late[0][filled + i] - left[i]) * this.mix;
      right[i] += (wetRight[i] + late[1][filled + i] - right[i]) * this.mix;
    }
    this.mix = mix;
    this.filled += BLOCK;
    if (this.filled < LARGE) return;
    this.filled = 0;
    // Frames 0 to 2047 are complete here, and their answer from lag 2048 onwards begins to sound
    // at frame 2048, in the very next block.
    this.rest.run(gathered[0], gathered[1], late[0], late[1]);
  }
}
