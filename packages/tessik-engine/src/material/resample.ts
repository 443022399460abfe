const TAPS = 48;
const PHASES = 512;

/** The zeroth modified Bessel function, for the Kaiser window. */
function bessel(x: number): number {
  let sum = 1;
  let term = 1;
  for (let k = 1; term > sum * 1e-12; k++) {
    term *= (x / (2 * k)) ** 2;
    sum += term;
  }
  return sum;
}

/** Low-pass filters for positions between two frames, one more than there are phases. */
function filters(cutoff: number): Float32Array[] {
  const beta = 9;
  return Array.from({ length: PHASES + 1 }, (_, phase) =>
    Float32Array.from({ length: TAPS }, (_, tap) => {
      const distance = tap - TAPS / 2 + 1 - phase / PHASES;
      const edge = Math.min(Math.abs(distance / (TAPS / 2)), 1);
      const window = bessel(beta * Math.sqrt(1 - edge * edge)) / bessel(beta);
      const angle = Math.PI * distance * cutoff;
      return cutoff * window * (angle === 0 ? 1 : Math.sin(angle) / angle);
    }),
  );
}

/** Another sample rate, by windowed sinc interpolation. */
export function resample(channels: Float32Array[], from: number, to: number): Float32Array[] {
  if (from === to) return channels;
  const step = from / to;
  const table = filters(Math.min(1, to / from) * 0.96);
  return channels.map((samples) => {
    const result = new Float32Array(Math.round(samples.length / step));
    for (let i = 0; i < result.length; i++) {
      const place = i * step;
      const whole = Math.floor(place);
      const phase = (place - whole) * PHASES;
      const a = table[Math.floor(phase)];
      const b = table[Math.floor(phase) + 1];
      const share = phase - Math.floor(phase);
      const first = whole - TAPS / 2 + 1;
      let sum = 0;
      for (let tap = Math.max(0, -first); tap < TAPS && first + tap < samples.length; tap++) {
        sum += samples[first + tap] * (a[tap] + (b[tap] - a[tap]) * share);
      }
      result[i] = sum;
    }
    return result;
  });
}
