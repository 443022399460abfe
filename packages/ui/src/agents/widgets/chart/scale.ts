/**
 * Turns the extent of some values, and any ends or ticks a specification fixes, into axis ends,
 * ticks and a function that maps a value to its share of the axis. `axisScale` settles the range
 * first, has it rounded linearly or by powers of ten, then puts the fixed ends back and drops
 * ticks outside them. Nothing is kept between calls.
 */
export interface NiceScale {
  lo: number;
  hi: number;
  ticks: number[];
}

const MOST_TICKS = 50;
const tidy = (value: number) => Number(value.toPrecision(12)) + 0;

/** Round ends and ticks around a range, about `count` intervals apart. */
export function niceScale(low: number, high: number, count = 5): NiceScale {
  // Equal ends would make the step zero, so 3 to 3 is widened to 1.5 to 4.5, and 0 to 0 to -0.5 to
  // 0.5.
  const spread = low === high ? Math.abs(low) / 2 || 0.5 : 0;
  const from = Math.min(low, high) - spread;
  const to = Math.max(low, high) + spread;
  const raw = (to - from) / Math.max(1, count);
  const power = 10 ** Math.floor(Math.log10(raw));
  // For -3 to 17 and five intervals, `raw` is 4 and `power` 1, so the step is 5 and the ends
  // become -5 and 20.
  const step = power * (raw / power < 1.5 ? 1 : raw / power < 3 ? 2 : raw / power < 7 ? 5 : 10);
  const first = Math.floor(from / step + 1e-9);
  const lo = step * first;
  const hi = step * Math.ceil(to / step - 1e-9);
  // NaN, and a spread that overflows, end here.
  if (!Number.isFinite(hi - lo)) return { lo: 0, hi: 1, ticks: [0, 1] };
  const ticks: number[] = [];
  while (ticks.length < MOST_TICKS && step * (first + ticks.length) <= hi + step / 2) {
    ticks.push(tidy(step * (first + ticks.length)));
  }
  return { lo: tidy(lo), hi: tidy(hi), ticks };
}

function logScale(low: number, high: number, count: number): NiceScale {
  const usable = low > 0 && high > 0 && Number.isFinite(low + high);
  const first = usable ? Math.floor(Math.log10(Math.min(low, high))) : 0;
  // At least one power of ten is spanned, and 10 ** 309 would be Infinity.
  const last = Math.min(308, Math.max(first + 1, usable ? Math.ceil(Math.log10(Math.max(low, high))) : 1));
  const every = Math.ceil((last - first) / (count + 1));
  const ticks = Array.from({ length: Math.floor((last - first) / every) + 1 }, (_, at) =>
    tidy(10 ** (first + at * every)),
  );
  return { lo: 10 ** first, hi: 10 ** last, ticks };
}

export interface Scale extends NiceScale {
  /** Where a value lies: 0 at the low end, 1 at the high one. */
  share: (value: number) => number;
}

export interface AxisRange {
  /** The extent of what is drawn. */
  low: number;
  high: number;
  /** Ends that the specification fixes; NaN where it does not. */
  min: number;
  max: number;
  log: boolean;
  /** The number of intervals wished for, or the ticks themselves. */
  ticks: number | number[];
}

export function axisScale({ low, high, min, max, log, ticks }: AxisRange): Scale {
  const holds = (end: number) => Number.isFinite(end) && (!log || end > 0);
  const from = holds(min) ? min : holds(max) ? Math.min(low, max) : low;
  const to = holds(max) ? max : Math.max(high, from);
  const nice = (log ? logScale : niceScale)(from, to, Array.isArray(ticks) ? 5 : ticks);
  // Fixed ends that contradict each other, such as 10 for `min` and 5 for `max`, give way to the
  // rounded ones.
  const lo = holds(min) && from < to ? from : nice.lo;
  const hi = holds(max) && from < to ? to : nice.hi;
  const slack = (hi - lo) * 1e-9;
  const inside = (Array.isArray(ticks) ? ticks : nice.ticks).filter((tick) => tick >= lo - slack && tick <= hi + slack);
  const origin = log ? Math.log(lo) : lo;
  const span = (log ? Math.log(hi) : hi) - origin || 1;
  return {
    lo,
    hi,
    ticks: inside.length > 1 || Array.isArray(ticks) ? inside : [lo, hi],
    share: log ? (value) => (Math.log(value) - origin) / span : (value) => (value - origin) / span,
  };
}
