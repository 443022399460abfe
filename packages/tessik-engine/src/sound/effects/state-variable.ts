/**
 * Filters samples in place, with one tuning for both sides and a separate state for each. `tune`
 * must come before `run`: until then every coefficient is 0 and the output is silent. The
 * functions here give the weights with which `run` sums the input, the band-pass and the low-pass
 * output, in that order.
 */
const KINDS = {
  lowPass: () => [0, 0, 1],
  highPass: (_, k) => [1, -k, -1],
  bandPass: (_, k) => [0, k, 0],
  notch: (_, k) => [1, -k, 0],
  peak: (a, k) => [1, k * (a * a - 1), 0],
  lowShelf: (a, k) => [1, k * (a - 1), a * a - 1],
  highShelf: (a, k) => [a * a, k * (1 - a) * a, 1 - a * a],
} satisfies Record<string, (a: number, k: number) => [number, number, number]>;

/** State variable filter with trapezoidal integrators, which stays stable and quiet while it is swept. */
export class StateVariable {
  private readonly kind: keyof typeof KINDS;
  private readonly sampleRate: number;
  private a1 = 0;
  private a2 = 0;
  private a3 = 0;
  private m0 = 0;
  private m1 = 0;
  private m2 = 0;
  private readonly state = new Float64Array(4);

  constructor(kind: keyof typeof KINDS, sampleRate: number) {
    this.kind = kind;
    this.sampleRate = sampleRate;
  }

  tune(hz: number, quality: number, gainDb = 0): void {
    // The tangent below grows without bound towards half the sample rate, so the frequency stays
    // under it.
    const freq = Math.min(Math.max(hz, 10), this.sampleRate * 0.49);
    const q = Math.max(quality, 0.05);
    // The square root of the gain factor, so `a * a` is the whole gain: 12 dB gives about 2 here
    // and 4 squared.
    const a = 10 ** (gainDb / 40);
    let g = Math.tan((Math.PI * freq) / this.sampleRate);
    let k = 1 / q;
    if (this.kind === 'peak') k = 1 / (q * a);
    if (this.kind === 'lowShelf') g /= Math.sqrt(a);
    if (this.kind === 'highShelf') g *= Math.sqrt(a);
    this.a1 = 1 / (1 + g * (g + k));
    this.a2 = g * this.a1;
    this.a3 = g * this.a2;
    [this.m0, this.m1, this.m2] = KINDS[this.kind](a, k);
  }

  /**
   * `to` is exclusive. State carries over between calls, so a block can be run in pieces and
   * retuned between them.
   */
  run(samples: Float32Array, from: number, to: number, side: 0 | 1): void {
    const { a1, a2, a3, m0, m1, m2, state } = this;
    const at = side * 2;
    let s1 = state[at];
    let s2 = state[at + 1];
    for (let i = from; i < to; i++) {
      const input = samples[i];
      const v3 = input - s2;
      const v1 = a1 * s1 + a2 * v3;
      const v2 = s2 + a2 * s1 + a3 * v3;
      s1 = 2 * v1 - s1;
      s2 = 2 * v2 - s2;
      samples[i] = m0 * input + m1 * v1 + m2 * v2;
    }
    // Values this small become 0, so that a silent input doesn't leave the state shrinking through
    // very slow numbers.
    state[at] = Math.abs(s1) < 1e-20 ? 0 : s1;
    state[at + 1] = Math.abs(s2) < 1e-20 ? 0 : s2;
  }
}
