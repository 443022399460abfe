const HOUR = 60 * 60_000;
const DAY = 24 * HOUR;
/** The longest there is, from the first of a month to the first of another, while clocks go back. */
const QUARTER = 92 * DAY + HOUR;

/**
 * What is older than this may go, if its owner keeps it for so many days. `times` are those of all that is kept.
 *
 * What begins a quarter after all the rest may come from a clock that is wrong for a while. It tells how late it is only when
 * it has gone on for as long: until then the days count from the last time before it.
 */
export function oldestKept(times: readonly number[], days: number, now: number): number {
  let latest = now;
  let first = now;
  for (const time of times.filter((one) => one <= now).sort((one, other) => other - one)) {
    const isApart = first - time > QUARTER;
    if (isApart && latest - first > QUARTER) break;
    if (isApart) latest = time;
    first = time;
  }
  return latest - days * DAY;
}
