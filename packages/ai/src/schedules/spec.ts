import type { ScheduleSpec } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';

export const MIN_EVERY_MINUTES = 5;
const HALF_A_DAY = 12 * 3_600_000;

const TIME = /^([01]?\d|2[0-3]):([0-5]\d)$/;
const DATE_AND_TIME = /^\d{4}-\d\d-(\d\d)T\d\d:\d\d(?::\d\d(?:\.\d+)?)?(Z|[+-]\d\d:\d\d)?$/;

/** The next due time after `now`, or 0 when there is none. */
export function nextRunAt(spec: ScheduleSpec, now: number): number {
  if (spec.kind === 'once') return spec.at > now ? spec.at : 0;
  if (spec.kind === 'every') return now + Math.max(MIN_EVERY_MINUTES, spec.minutes || 0) * 60_000;
  const [, hour, minute] = TIME.exec(spec.time) ?? [];
  const today = new Date(now);
  for (let ahead = 0; ahead <= 7; ahead++) {
    // By the calendar, since a day has 23 or 25 hours when the clocks change.
    const run = new Date(today.getFullYear(), today.getMonth(), today.getDate() + ahead, Number(hour), Number(minute));
    if (run.getTime() > now && (!spec.days?.length || spec.days.includes(run.getDay()))) return run.getTime();
  }
  return 0;
}

export const isSameDay = (one: number, other: number): boolean =>
  new Date(one).toDateString() === new Date(other).toDateString();

/** When a run that was planned in another time zone is due here: a daily one keeps its hour on a journey. */
export function nextInZone(spec: ScheduleSpec, next: number, now: number, last = 0): number {
  if (spec.kind !== 'daily' || next <= 0 || nextRunAt(spec, next - 1) === next) return next;
  const first = nextRunAt(spec, Math.min(next - 1, now));
  // Further west the hour comes a second time on the day of the last run.
  const isAgain = next - last > HALF_A_DAY && isSameDay(first, last);
  const here = isAgain ? nextRunAt(spec, first) : first;
  // A run that was missed is made up for, unless its hour is still to come here.
  return next <= now && here - next > HALF_A_DAY ? next : here;
}

/** A time before the last run is left from a clock that was wrong for a while: counted from it, that run would come again. */
export const nextAfterLast = (spec: ScheduleSpec, next: number, last: number, now: number): number =>
  next > 0 && next <= last && last <= now ? nextRunAt(spec, last) : next;

/** `Date` alone would take a date without a time as UTC, and let 31 February overflow into March. */
function timeOf(at: unknown): number {
  if (typeof at === 'number') return at;
  const text = String(at).trim().replace(' ', 'T');
  const [, day, zone] = DATE_AND_TIME.exec(text) ?? [];
  const date = new Date(text);
  return zone || date.getDate() === Number(day) ? date.getTime() : Number.NaN;
}

function checkDaily({ time, days }: Record<string, unknown>): ScheduleSpec {
  if (typeof time !== 'string' || !TIME.test(time.trim()))
    throw new Error(
      mt('daily 要有 time，格式 HH:MM（00:00–23:59）', 'daily needs time, formatted HH:MM (00:00–23:59)'),
    );
  const given = days ?? [];
  if (!Array.isArray(given)) throw new Error(mt('days 要是数组', 'days must be an array'));
  const numbers = [...new Set(given.map(Number))];
  if (!numbers.every((day) => Number.isInteger(day) && day >= 0 && day <= 6))
    throw new Error(
      mt('days 只能是 0–6 的整数（0 = 周日 … 6 = 周六）', 'days must be integers 0–6 (0 = Sunday … 6 = Saturday)'),
    );
  return { kind: 'daily', time: time.trim(), ...(numbers.length > 0 && { days: numbers }) };
}

/** A schedule as a model or a form gives it, in its stored form. Throws what is wrong with it. */
export function checkScheduleSpec(given: unknown, now = Date.now()): ScheduleSpec {
  const spec = (given ?? {}) as Record<string, unknown>;
  if (spec.kind === 'daily') return checkDaily(spec);
  if (spec.kind === 'every') {
    const minutes = Number(spec.minutes);
    if (Number.isFinite(minutes) && minutes >= MIN_EVERY_MINUTES)
      return { kind: 'every', minutes: Math.round(minutes) };
    throw new Error(`${mt('every 的 minutes 至少 ', 'every needs minutes of at least ')}${MIN_EVERY_MINUTES}`);
  }
  if (spec.kind === 'once') {
    const at = timeOf(spec.at);
    if (at > now) return { kind: 'once', at };
    throw new Error(
      mt(
        'once 的 at 要是将来的时间，格式 YYYY-MM-DD HH:MM',
        'once needs at to be a future time, formatted YYYY-MM-DD HH:MM',
      ),
    );
  }
  throw new Error(mt('when.kind 要是 daily / every / once', 'when.kind must be daily / every / once'));
}
