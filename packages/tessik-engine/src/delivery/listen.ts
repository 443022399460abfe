/** The strongest pitch of a moment as a MIDI number, by autocorrelation. For tests. */
export function pitchAt(samples: Float32Array, sampleRate: number, second: number, channels = 2): number {
  const length = 4096;
  const start = Math.round(second * sampleRate);
  const heard = Float64Array.from({ length }, (_, i) => samples[(start + i) * channels] ?? 0);
  const likeness = (lag: number) => {
    let sum = 0;
    let power = 1e-12;
    for (let i = 0; i + lag < length; i++) {
      sum += heard[i] * heard[i + lag];
      power += heard[i] ** 2 + heard[i + lag] ** 2;
    }
    return (2 * sum) / power;
  };
  const lags = Array.from({ length: 1500 }, (_, lag) => likeness(lag));
  const highest = Math.max(...lags.slice(20));
  // The first peak that is as good as any: later ones are its multiples.
  const lag = lags.findIndex((value, at) => at > 20 && value > highest * 0.95 && value >= lags[at + 1]);
  const [before, here, after] = [lags[lag - 1], lags[lag], lags[lag + 1]];
  const exact = lag + (before - after) / (2 * (before - 2 * here + after));
  return 69 + 12 * Math.log2(sampleRate / exact / 440);
}
