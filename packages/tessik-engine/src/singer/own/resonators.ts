import type { Formants } from '../vowels.ts';
import type { Frame } from './frames.ts';

/** Those above the vowels' own: the same for all, with their widths. */
const HIGHER = [
  [3600, 200],
  [4500, 280],
  [5500, 400],
  [6600, 520],
  [7700, 640],
  [8800, 760],
] as const;
const COUNT = 3 + HIGHER.length;
/** The first resonance follows a voice that sings above it. */
const ABOVE_PITCH = 1.1;
const LEAST_WIDTH = 0.3;
/** Vowels differ by 20 dB by nature; so much of that is taken back. */
const EVENED = 0.6;
const EVEN_UP_TO_HZ = 5000;

type Shape = Pick<Frame, 'formants' | 'widths'>;

/** The power at which a vowel keeps its level. */
const REFERENCE = 5e5;
const LARGEST_SCALE = 1.26;

function resonance(formants: Formants, index: number, pitch: number, scale: number): number {
  const hz = scale * (index < 3 ? formants[index] : HIGHER[index - 3][0]);
  return index === 0 ? Math.max(hz, ABOVE_PITCH * pitch) : hz;
}

function widthAt(widths: Formants, index: number, pitch: number): number {
  const width = index < 3 ? widths[index] : HIGHER[index - 3][1];
  return index === 0 ? Math.max(width, LEAST_WIDTH * pitch) : width;
}

/** By how much a voiced sound is to be louder at a pitch, so that none drowns the others. */
export function balanceOf({ formants, widths }: Shape, pitch: number, scale: number): number {
  let power = 0;
  for (let f = pitch; f < EVEN_UP_TO_HZ; f += pitch) {
    let gain = 1;
    for (let i = 0; i < COUNT; i++) {
      const hz = resonance(formants, i, pitch, scale);
      const ratio = (f / hz) ** 2;
      gain /= (1 - ratio) ** 2 + ratio * (widthAt(widths, i, pitch) / hz) ** 2;
    }
    power += gain;
  }
  return ((power * pitch) / REFERENCE) ** (-EVENED / 2);
}

/** A row of resonators, each with gain 1 at 0 Hz. */
export class Mouth {
  private readonly sampleRate: number;
  private readonly a = new Float64Array(COUNT);
  private readonly b = new Float64Array(COUNT);
  private readonly c = new Float64Array(COUNT);
  private readonly aStep = new Float64Array(COUNT);
  private readonly bStep = new Float64Array(COUNT);
  private readonly cStep = new Float64Array(COUNT);
  private readonly last = new Float64Array(COUNT);
  private readonly former = new Float64Array(COUNT);
  private readonly count: number;

  constructor(sampleRate: number) {
    this.sampleRate = sampleRate;
    this.count = 3 + HIGHER.filter(([hz]) => hz * LARGEST_SCALE < sampleRate / 2).length;
  }

  /** Reaches this shape in so many moves; at once it would click. `scale` makes the whole head larger or smaller. */
  shape({ formants, widths }: Shape, pitch: number, scale: number, moves: number): void {
    const { sampleRate, a, b, c } = this;
    for (let i = 0; i < this.count; i++) {
      const radius = Math.exp((-Math.PI * widthAt(widths, i, pitch)) / sampleRate);
      const hz = Math.min(resonance(formants, i, pitch, scale), 0.49 * sampleRate);
      const nextC = -radius * radius;
      const nextB = 2 * radius * Math.cos((2 * Math.PI * hz) / sampleRate);
      const isFirst = c[i] === 0;
      if (isFirst) [a[i], b[i], c[i]] = [1 - nextB - nextC, nextB, nextC];
      this.aStep[i] = (1 - nextB - nextC - a[i]) / moves;
      this.bStep[i] = (nextB - b[i]) / moves;
      this.cStep[i] = (nextC - c[i]) / moves;
    }
  }

  move(): void {
    for (let i = 0; i < this.count; i++) {
      this.a[i] += this.aStep[i];
      this.b[i] += this.bStep[i];
      this.c[i] += this.cStep[i];
    }
  }

  pass(input: number): number {
    const { a, b, c, last, former, count } = this;
    let value = input;
    for (let i = 0; i < count; i++) {
      value = a[i] * value + b[i] * last[i] + c[i] * former[i];
      former[i] = last[i];
      last[i] = value;
    }
    return value;
  }
}

/** Two equal ones in a row, with gain 1 at their peak. */
export class BandPass {
  private readonly sampleRate: number;
  private b = 0;
  private c = 0;
  private gain = 0;
  private readonly last = new Float64Array(4);

  constructor(sampleRate: number) {
    this.sampleRate = sampleRate;
  }

  tune(hz: number, width: number): void {
    const { sampleRate } = this;
    const middle = Math.min(hz, 0.45 * sampleRate);
    const radius = Math.exp((-Math.PI * width) / sampleRate);
    const angle = (2 * Math.PI * middle) / sampleRate;
    this.c = -radius * radius;
    this.b = 2 * radius * Math.cos(angle);
    const real = 1 - this.b * Math.cos(angle) - this.c * Math.cos(2 * angle);
    const imaginary = this.b * Math.sin(angle) + this.c * Math.sin(2 * angle);
    this.gain = Math.hypot(real, imaginary);
  }

  pass(input: number): number {
    const { b, c, gain, last } = this;
    const first = gain * input + b * last[0] + c * last[1];
    last[1] = last[0];
    last[0] = first;
    const second = gain * first + b * last[2] + c * last[3];
    last[3] = last[2];
    last[2] = second;
    return second;
  }
}
