const PHASES = 4;
const TAPS = 32;

/** Low-pass filters for the places between two samples, as a windowed sinc. */
const FILTERS = Array.from({ length: PHASES - 1 }, (_, phase) => {
  const filter = Float64Array.from({ length: TAPS }, (_, tap) => {
    const distance = tap - TAPS / 2 + 1 - (phase + 1) / PHASES;
    const angle = Math.PI * distance;
    return (Math.sin(angle) / angle) * (0.5 + 0.5 * Math.cos(angle / (TAPS / 2)));
  });
  const sum = filter.reduce((all, value) => all + value, 0);
  return filter.map((value) => value / sum);
});

/** The highest points of a wave between its samples, at four times their rate. */
export class PeakBetween {
  static readonly delay = TAPS / 2;
  private readonly last = new Float64Array(TAPS * 2);
  private at = 0;

  /** The height of the wave from the sample `delay` back to the one after it. It is only exact where it comes near `worth`. */
  next(sample: number, worth: number): number {
    const { last } = this;
    // Written twice, so that the last samples always lie in one piece.
    last[this.at] = sample;
    last[this.at + TAPS] = sample;
    this.at = this.at + 1 === TAPS ? 0 : this.at + 1;
    const here = Math.abs(last[this.at + TAPS / 2 - 1]);
    let peak = Math.max(here, Math.abs(last[this.at + TAPS / 2]));
    if (peak < worth * 0.4) return peak;
    for (const filter of FILTERS) {
      let sum = 0;
      for (let tap = 0; tap < TAPS; tap++) sum += last[this.at + tap] * filter[tap];
      peak = Math.max(peak, Math.abs(sum));
    }
    return peak;
  }
}
