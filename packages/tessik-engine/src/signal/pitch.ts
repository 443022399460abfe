const STEP_SECONDS = 0.01;
const LOWEST_HZ = 60;
const HIGHEST_HZ = 1600;
/** Below this, one period is like the next (the threshold of YIN). */
const CLEAR = 0.15;
/** Above this, nothing has a pitch. */
const UNCLEAR = 0.35;
const SILENT = 10 ** (-50 / 20);

export interface PitchTrack {
  stepSeconds: number;
  /** 6000 is the middle C; NaN where nothing has a pitch. */
  cents: Float32Array;
  /** The power of each step, as its root mean square. */
  level: Float32Array;
}

export const centsOf = (hz: number): number => 6900 + 1200 * Math.log2(hz / 440);

function decimated(samples: Float32Array, factor: number): Float32Array {
  if (factor === 1) return samples;
  const result = new Float32Array(Math.floor(samples.length / factor));
  for (let i = 0; i < result.length; i++) {
    let sum = 0;
    for (let k = 0; k < factor; k++) sum += samples[i * factor + k];
    result[i] = sum / factor;
  }
  return result;
}

function difference(samples: Float32Array, start: number, length: number, lag: number): number {
  let sum = 0;
  for (let i = start; i < start + length; i++) {
    const change = samples[i] - samples[i + lag];
    sum += change * change;
  }
  return sum;
}

/** Where a parabola through three neighbours has its lowest or highest point, from the middle one. */
export function vertex(before: number, here: number, after: number): number {
  const bend = before - 2 * here + after;
  return bend === 0 ? 0 : Math.min(0.5, Math.max(-0.5, (before - after) / (2 * bend)));
}

/** The pitch of one voice, every hundredth of a second (YIN). */
export function findPitch(samples: Float32Array, sampleRate: number): PitchTrack {
  const factor = Math.max(1, Math.floor(sampleRate / 16_000));
  const coarse = decimated(samples, factor);
  const rate = sampleRate / factor;
  const longest = Math.ceil(rate / LOWEST_HZ);
  const shortest = Math.floor(rate / HIGHEST_HZ);
  const window = 2 * longest;
  const steps = Math.max(0, Math.floor(samples.length / sampleRate / STEP_SECONDS));
  const cents = new Float32Array(steps).fill(Number.NaN);
  const level = new Float32Array(steps);
  const likeness = new Float32Array(longest + 2);

  for (let step = 0; step < steps; step++) {
    const middle = Math.round((step + 0.5) * STEP_SECONDS * rate);
    const start = Math.min(Math.max(0, middle - Math.round(1.5 * longest)), coarse.length - window - longest - 2);
    if (start < 0) break;
    let power = 0;
    for (let i = start; i < start + window; i++) power += coarse[i] * coarse[i];
    level[step] = Math.sqrt(power / window);
    if (level[step] < SILENT) continue;
    let sum = 0;
    for (let lag = 1; lag < likeness.length; lag++) {
      const value = difference(coarse, start, window, lag);
      sum += value;
      likeness[lag] = sum > 0 ? (value * lag) / sum : 1;
    }
    const lag = dipOf(likeness, shortest, longest);
    if (lag === undefined) continue;
    cents[step] = centsOf(sampleRate / exactPeriod(samples, start * factor, window * factor, lag * factor, factor));
  }
  return { stepSeconds: STEP_SECONDS, cents: withoutJumps(cents), level };
}

/** The first lag at which the sound is clearly like itself; else the best one, if that is any good. */
function dipOf(likeness: Float32Array, shortest: number, longest: number): number | undefined {
  let best = shortest;
  for (let lag = shortest; lag <= longest; lag++) {
    if (likeness[lag] < CLEAR) {
      while (lag < longest && likeness[lag + 1] < likeness[lag]) lag++;
      return lag;
    }
    if (likeness[lag] < likeness[best]) best = lag;
  }
  return likeness[best] < UNCLEAR ? best : undefined;
}

/** The period in frames of the whole sound, near one that was found in the thinned out. */
function exactPeriod(samples: Float32Array, start: number, length: number, near: number, reach: number): number {
  const first = Math.max(2, near - reach - 1);
  const size = Math.min(length, samples.length - start - near - reach - 2);
  if (size <= near) return near;
  const values = Array.from({ length: 2 * reach + 3 }, (_, i) => difference(samples, start, size, first + i));
  let lowest = 1;
  for (let i = 1; i < values.length - 1; i++) if (values[i] < values[lowest]) lowest = i;
  return first + lowest + vertex(values[lowest - 1], values[lowest], values[lowest + 1]);
}

/** Single steps that leap away from both neighbours are slips of the detection. */
function withoutJumps(cents: Float32Array): Float32Array {
  return cents.map((value, index) => {
    const around = [cents[index - 2], cents[index - 1], value, cents[index + 1], cents[index + 2]].filter(
      (one) => one !== undefined && !Number.isNaN(one),
    );
    if (Number.isNaN(value) || around.length < 3) return value;
    const middle = around.sort((a, b) => a - b)[around.length >> 1];
    return Math.abs(value - middle) > 300 ? middle : value;
  });
}
