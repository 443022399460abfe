import type { EffectNode } from '@lumivane/core/music';
import { BLOCK, type Effect, glide } from './effect.ts';

type FilterKind = Extract<EffectNode, { type: 'filter' }>['kind'];

/** While a parameter moves, the filter follows it in steps of this many frames. */
const STEP = 16;

/** State variable filter with trapezoidal integrators, which stays stable and quiet while it is swept. */
export class Filter implements Effect {
  readonly tailSeconds = 0.1;
  private readonly kind: FilterKind;
  private readonly sampleRate: number;
  private readonly now = { freq: 0, q: 0, gainDb: 0 };
  private readonly target: { freq: number; q: number; gainDb: number };
  private a1 = 0;
  private a2 = 0;
  private a3 = 0;
  private m0 = 0;
  private m1 = 0;
  private m2 = 0;
  private readonly state = new Float64Array(4);

  constructor(node: Extract<EffectNode, { type: 'filter' }>, sampleRate: number) {
    this.kind = node.kind;
    this.sampleRate = sampleRate;
    this.target = { freq: node.freq, q: node.q ?? Math.SQRT1_2, gainDb: node.gainDb ?? 0 };
    Object.assign(this.now, this.target);
    this.tune();
  }

  set(param: string, value: number): void {
    if (param === 'freq' || param === 'q' || param === 'gainDb') this.target[param] = value;
  }

  private tune(): void {
    const freq = Math.min(Math.max(this.now.freq, 10), this.sampleRate * 0.49);
    const q = Math.max(this.now.q, 0.05);
    const a = 10 ** (this.now.gainDb / 40);
    let g = Math.tan((Math.PI * freq) / this.sampleRate);
    let k = 1 / q;
    if (this.kind === 'peak') k = 1 / (q * a);
    if (this.kind === 'lowShelf') g /= Math.sqrt(a);
    if (this.kind === 'highShelf') g *= Math.sqrt(a);
    this.a1 = 1 / (1 + g * (g + k));
    this.a2 = g * this.a1;
    this.a3 = g * this.a2;
    const mixes: Record<FilterKind, [number, number, number]> = {
      lowPass: [0, 0, 1],
      highPass: [1, -k, -1],
      peak: [1, k * (a * a - 1), 0],
      lowShelf: [1, k * (a - 1), a * a - 1],
      highShelf: [a * a, k * (1 - a) * a, 1 - a * a],
    };
    [this.m0, this.m1, this.m2] = mixes[this.kind];
  }

  private run(samples: Float32Array, from: number, to: number, at: 0 | 2): void {
    const { a1, a2, a3, m0, m1, m2, state } = this;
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
    state[at] = Math.abs(s1) < 1e-20 ? 0 : s1;
    state[at + 1] = Math.abs(s2) < 1e-20 ? 0 : s2;
  }

  process(left: Float32Array, right: Float32Array): void {
    const { now, target } = this;
    const still = now.freq === target.freq && now.q === target.q && now.gainDb === target.gainDb;
    if (still) {
      this.run(left, 0, BLOCK, 0);
      this.run(right, 0, BLOCK, 2);
      return;
    }
    const from = { ...now };
    now.freq = glide(now.freq, target.freq);
    now.q = glide(now.q, target.q);
    now.gainDb = glide(now.gainDb, target.gainDb);
    const to = { ...now };
    for (let start = 0; start < BLOCK; start += STEP) {
      const share = (start + STEP) / BLOCK;
      now.freq = from.freq + (to.freq - from.freq) * share;
      now.q = from.q + (to.q - from.q) * share;
      now.gainDb = from.gainDb + (to.gainDb - from.gainDb) * share;
      this.tune();
      this.run(left, start, start + STEP, 0);
      this.run(right, start, start + STEP, 2);
    }
    Object.assign(now, to);
  }
}
