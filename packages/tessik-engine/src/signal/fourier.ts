/** Fast Fourier transform (radix 2, in place) of a fixed size. Works on its arguments and allocates nothing. */
export class Fourier {
  readonly size: number;
  private readonly order: Uint32Array;
  /**
   * Half a turn is enough, since the butterflies never reach an index of `size / 2`.
   */
  private readonly cosines: Float64Array;
  private readonly sines: Float64Array;

  constructor(size: number) {
    // A power of two shares no bit with the number below it: 8 & 7 is 0, while 6 & 5 is 4.
    if (size < 2 || (size & (size - 1)) !== 0) throw new RangeError(`${size} is no power of two`);
    this.size = size;
    const bits = Math.log2(size);
    this.order = Uint32Array.from({ length: size }, (_, index) => {
      // Mirrors the bits of the index: for size 8, 1 (001) becomes 4 (100) and 3 (011) becomes 6
      // (110).
      let reversed = 0;
      for (let bit = 0; bit < bits; bit++) reversed |= ((index >> bit) & 1) << (bits - 1 - bit);
      return reversed;
    });
    this.cosines = Float64Array.from({ length: size / 2 }, (_, index) => Math.cos((2 * Math.PI * index) / size));
    this.sines = Float64Array.from({ length: size / 2 }, (_, index) => Math.sin((2 * Math.PI * index) / size));
  }

  forward(re: Float32Array, im: Float32Array): void {
    const { size, order, cosines, sines } = this;
    for (let i = 0; i < size; i++) {
      const j = order[i];
      // Each pair is swapped once; a second swap would undo the first.
      if (j <= i) continue;
      const a = re[i];
      const b = im[i];
      re[i] = re[j];
      im[i] = im[j];
      re[j] = a;
      im[j] = b;
    }
    for (let half = 1; half < size; half *= 2) {
      // For size 8 the stride through the tables is 4, then 2, then 1.
      const step = size / (2 * half);
      for (let start = 0; start < size; start += 2 * half) {
        for (let k = 0, twiddle = 0; k < half; k++, twiddle += step) {
          const i = start + k;
          const j = i + half;
          const c = cosines[twiddle];
          const s = sines[twiddle];
          const x = re[j] * c + im[j] * s;
          const y = im[j] * c - re[j] * s;
          // The lower half is written first because it needs the old value at `i`.
          re[j] = re[i] - x;
          im[j] = im[i] - y;
          re[i] += x;
          im[i] += y;
        }
      }
    }
  }

  /** Without the division by the size. */
  inverse(re: Float32Array, im: Float32Array): void {
    // Swapping the parts reverses the sign of the rotation, so forward and then inverse gives the
    // input times `size`.
    this.forward(im, re);
  }
}
