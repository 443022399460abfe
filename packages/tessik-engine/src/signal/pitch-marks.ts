import { vertex } from './pitch.ts';

/** Seconds between two looks at a recording. */
export const LOOK = 0.005;

/** A recording every `LOOK`. */
export interface Looks {
  /** The pitch; where nothing has one, the last that was there. */
  hz: Float32Array;
  /** From 0 for noise to 1. */
  voiced: Float32Array;
  /** The root mean square. */
  level: Float32Array;
}

const LOW_PASS_HZ = 1500;
const COARSE_RATE = 11_025;
const FINE_RATE = 22_050;
/** Of a period. */
const MOST_SHIFT = 0.08;
/** Marks to either side over which they keep their place. */
const AROUND_MARK = 40;
const LEAST_WINDOW = 0.02;
/** The first peak that is nearly the highest is the pitch; later ones are its multiples. */
const NEARLY = 0.93;
const SILENT = 0.008;
/** How much of the level lies low in a hiss, and at least in a voice. */
const HISS = { low: 0.2, voice: 0.4 };

/** Thinned out, without what would hide the pitch. */
function coarse(sound: Float32Array, sampleRate: number, rate: number): { samples: Float32Array; factor: number } {
  const factor = Math.max(1, Math.round(sampleRate / rate));
  const smooth = 1 - Math.exp((-2 * Math.PI * LOW_PASS_HZ) / sampleRate);
  const samples = new Float32Array(Math.floor(sound.length / factor));
  let once = 0;
  let twice = 0;
  for (let i = 0; i < samples.length * factor; i++) {
    once += smooth * (sound[i] - once);
    twice += smooth * (once - twice);
    if (i % factor === 0) samples[i / factor] = twice;
  }
  return { samples, factor };
}

const middleOf = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1];

/** Follows the pitch by normalised autocorrelation. */
export function lookAt(sound: Float32Array, sampleRate: number, lowest: number, highest: number): Looks {
  const { samples, factor } = coarse(sound, sampleRate, COARSE_RATE);
  const rate = sampleRate / factor;
  const shortest = Math.max(2, Math.floor(rate / highest));
  const longest = Math.ceil(rate / lowest);
  const window = Math.ceil(Math.max(LEAST_WINDOW * rate, 2.2 * longest));
  const count = Math.max(1, Math.floor(sound.length / sampleRate / LOOK));
  const looks: Looks = {
    hz: new Float32Array(count),
    voiced: new Float32Array(count),
    level: new Float32Array(count),
  };
  levelsOf(sound, sampleRate, looks.level);
  // Sums of squares up to each sample, so that the energy of any stretch is one subtraction.
  const energy = new Float64Array(samples.length + 1);
  for (let i = 0; i < samples.length; i++) energy[i + 1] = energy[i] + samples[i] ** 2;
  const likeness = new Float64Array(longest + 2);

  for (let look = 0; look < count; look++) {
    const middle = look * LOOK * rate;
    const start = Math.max(
      0,
      Math.min(Math.round(middle - (window + longest) / 2), samples.length - window - longest - 2),
    );
    const length = Math.min(window, samples.length - start - longest - 2);
    if (length < longest) continue;
    const own = energy[start + length] - energy[start];
    let best = 0;
    for (let lag = shortest - 1; lag <= longest + 1; lag++) {
      let product = 0;
      for (let i = start; i < start + length; i++) product += samples[i] * samples[i + lag];
      const other = energy[start + length + lag] - energy[start + lag];
      likeness[lag] = product / (Math.sqrt(own * other) || 1);
      if (lag >= shortest && lag <= longest) best = Math.max(best, likeness[lag]);
    }
    // Hiss can seem to have a pitch, but lies high.
    const low = Math.sqrt(own / length) / (looks.level[look] || 1);
    looks.voiced[look] = Math.min(
      1,
      Math.max(0, Math.min((best - 0.6) / 0.2, (low - HISS.low) / (HISS.voice - HISS.low))),
    );
    for (let lag = shortest; lag <= longest; lag++) {
      const [before, here, after] = [likeness[lag - 1], likeness[lag], likeness[lag + 1]];
      if (here < NEARLY * best || here < before || here < after) continue;
      looks.hz[look] = rate / (lag + vertex(before, here, after));
      break;
    }
  }
  settle(looks);
  return looks;
}

function levelsOf(sound: Float32Array, sampleRate: number, levels: Float32Array): void {
  const half = (LEAST_WINDOW / 2) * sampleRate;
  for (let look = 0; look < levels.length; look++) {
    const middle = look * LOOK * sampleRate;
    const from = Math.max(0, Math.round(middle - half));
    const to = Math.min(sound.length, Math.round(middle + half));
    let sum = 0;
    for (let i = from; i < to; i++) sum += sound[i] * sound[i];
    levels[look] = Math.sqrt(sum / (to - from || 1));
  }
}

/** Silence has no pitch, single slips are smoothed, and gaps keep the pitch before them. */
function settle({ hz, voiced, level }: Looks): void {
  const loudest = level.reduce((most, value) => Math.max(most, value), 0);
  let last = hz.find((value, look) => value > 0 && voiced[look] > 0.5) ?? 0;
  for (let look = 0; look < hz.length; look++) {
    if (level[look] < SILENT * loudest || hz[look] === 0) voiced[look] = 0;
    if (voiced[look] > 0) last = hz[look];
    else hz[look] = last;
  }
  const raw = hz.slice();
  for (let look = 2; look < hz.length - 2; look++) hz[look] = middleOf([...raw.subarray(look - 2, look + 3)]);
}

/** The phase of the fundamental at each look, growing on and on. Through noise it runs as the pitch lets expect. */
export function phasesOf(sound: Float32Array, sampleRate: number, { hz, voiced }: Looks): Float64Array {
  const phases = new Float64Array(hz.length);
  for (let look = 0; look < hz.length; look++) {
    const before = phases[look - 1] ?? 0;
    const expected = look === 0 ? 0 : before + Math.PI * LOOK * (hz[look] + hz[look - 1]);
    phases[look] = expected;
    if (voiced[look] === 0 || hz[look] === 0) continue;
    // One term of the Fourier transform, under a Hann window of three periods: that is a cosine of a third of the pitch.
    const middle = look * LOOK * sampleRate;
    const half = (1.5 * sampleRate) / hz[look];
    const from = Math.max(0, Math.ceil(middle - half));
    const to = Math.min(sound.length, middle + half);
    const turn = Math.PI / half;
    const stepRe = Math.cos(turn);
    const stepIm = Math.sin(turn);
    let thirdRe = Math.cos(turn * (from - middle));
    let thirdIm = Math.sin(turn * (from - middle));
    let re = 0;
    let im = 0;
    for (let i = from; i < to; i++) {
      const windowed = (1 + thirdRe) * sound[i];
      // The third power of it is the fundamental.
      re += windowed * thirdRe * (4 * thirdRe * thirdRe - 3);
      im -= windowed * thirdIm * (3 - 4 * thirdIm * thirdIm);
      const next = thirdRe * stepRe - thirdIm * stepIm;
      thirdIm = thirdRe * stepIm + thirdIm * stepRe;
      thirdRe = next;
    }
    const turns = (Math.atan2(im, re) - expected) / (2 * Math.PI);
    phases[look] = expected + 2 * Math.PI * (turns - Math.round(turns));
  }
  return phases;
}

/** The phase at which the strength of each period lies, as a vector with the length 1. */
export function strikeOf(sound: Float32Array, sampleRate: number, phases: Float64Array) {
  let re = 0;
  let im = 0;
  for (let look = 0; look < phases.length - 1; look++) {
    const start = Math.round(look * LOOK * sampleRate);
    const end = Math.round((look + 1) * LOOK * sampleRate);
    for (let i = Math.max(1, start); i < Math.min(end, sound.length); i++) {
      const phase = phases[look] + ((phases[look + 1] - phases[look]) * (i - start)) / (end - start);
      const edge = (sound[i] - 0.9 * sound[i - 1]) ** 2;
      re += edge * Math.cos(phase);
      im += edge * Math.sin(phase);
    }
  }
  const length = Math.hypot(re, im) || 1;
  return { re: re / length, im: im / length };
}

/** Where the fundamental has one phase, in samples. `strike` is the same for the whole voice. */
function crossings(phases: Float64Array, sampleRate: number, strike: number): number[] {
  const marks: number[] = [];
  const turnsAt = (look: number) => (phases[look] - strike) / (2 * Math.PI);
  for (let look = 1; look < phases.length; look++) {
    const from = turnsAt(look - 1);
    const to = turnsAt(look);
    for (let turn = Math.ceil(from); turn < to; turn++)
      marks.push((look - 1 + (turn - from) / (to - from)) * LOOK * sampleRate);
  }
  return marks;
}

/** How much later than at the next mark a period lies there that is like the one at this mark. */
function lag(samples: Float32Array, mark: number, next: number): number {
  const period = next - mark;
  const reach = Math.ceil(MOST_SHIFT * period);
  const start = Math.round(mark - period);
  const length = Math.round(2 * period);
  const from = start + Math.round(period) - reach;
  if (start < 0 || from < 0 || from + 2 * reach + length >= samples.length) return 0;
  const products = Float64Array.from({ length: 2 * reach + 1 }, (_, shift) => {
    let product = 0;
    let energy = 0;
    for (let i = 0; i < length; i++) {
      const there = samples[from + shift + i];
      product += samples[start + i] * there;
      energy += there * there;
    }
    return product / (Math.sqrt(energy) || 1);
  });
  let best = 0;
  for (let shift = 1; shift < products.length; shift++) if (products[shift] > products[best]) best = shift;
  if (best === 0 || best === products.length - 1) return 0;
  return best - reach + Math.round(period) + vertex(products[best - 1], products[best], products[best + 1]) - period;
}

/**
 * Where each period is to be cut out, in samples. The fundamental alone wavers against the other harmonics, since rooms
 * echo it: so neighbours are laid over each other, while all together stay where it has them.
 */
export function marksOf(sound: Float32Array, sampleRate: number, looks: Looks, strike: number): Float64Array {
  const marks = crossings(phasesOf(sound, sampleRate, looks), sampleRate, strike);
  const { samples, factor } = coarse(sound, sampleRate, FINE_RATE);
  const shifts = new Float64Array(marks.length);
  for (let i = 1; i < marks.length; i++)
    shifts[i] = shifts[i - 1] + factor * lag(samples, marks[i - 1] / factor, marks[i] / factor);
  const sums = new Float64Array(marks.length + 1);
  for (let i = 0; i < marks.length; i++) sums[i + 1] = sums[i] + shifts[i];
  return Float64Array.from(marks, (mark, index) => {
    const reach = Math.min(AROUND_MARK, index, marks.length - 1 - index);
    return mark + shifts[index] - (sums[index + reach + 1] - sums[index - reach]) / (2 * reach + 1);
  });
}
