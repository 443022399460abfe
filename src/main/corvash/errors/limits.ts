// The usage windows, from what the shells report by themselves.
import type { KvLimit } from '@lumivane/core/channels';
import { recordOf } from '@lumivane/core/formats';
import { WINDOW_ORDER } from './usage.ts';

/**
 * The largest distance from the epoch, in milliseconds, that a Date can hold.
 */
const LARGEST_DATE = 8.64e15;
const CLAUDE_STATUS = new Map<unknown, KvLimit['status']>([
  ['allowed', 'ok'],
  ['allowed_warning', 'warn'],
  ['rejected', 'rejected'],
]);

/**
 * Number.isFinite converts nothing, so numeric strings are refused along with NaN and the
 * infinities.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);

/** Milliseconds, from seconds or milliseconds. */
export function momentOf(value: unknown): number | undefined {
  if (!isNumber(value) || value <= 0 || value >= LARGEST_DATE) return undefined;
  // As seconds 1e11 lies beyond the year 5000, as milliseconds in 1973, so present-day values fall
  // clearly on one side: 1795000000 becomes 1795000000000.
  return value < 1e11 ? value * 1000 : value;
}

/**
 * Windows missing from the order share the last rank, and as the sort is stable they keep their
 * given order among themselves.
 */
const rank = ({ window }: KvLimit) =>
  WINDOW_ORDER.includes(window) ? WINDOW_ORDER.indexOf(window) : WINDOW_ORDER.length;

/**
 * Drops undefined fields altogether, while a `used` of 0 stays.
 */
const tidy = (limits: KvLimit[]) =>
  limits
    .map(
      (limit) =>
        Object.fromEntries(Object.entries(limit).filter(([, value]) => value !== undefined)) as unknown as KvLimit,
    )
    .sort((a, b) => rank(a) - rank(b));

export function claudeLimits(info: unknown): KvLimit[] {
  const { unifiedWindows, rateLimitType: type, resetsAt, status } = recordOf(info);
  const windows = new Map(Object.entries(recordOf(unifiedWindows)));
  // The single window reported at the top level fills a gap only; an entry of the same name in
  // `unifiedWindows` wins.
  if (typeof type === 'string' && type && !windows.has(type)) windows.set(type, { resetsAt, status });
  return tidy(
    [...windows].map(([window, given]) => {
      const { utilization: share, resetsAt, status } = recordOf(given);
      // Above 1 it is a percentage.
      const used = isNumber(share) && share >= 0 ? Math.min(1, share > 1 ? share / 100 : share) : undefined;
      return { window, used, resetsAt: momentOf(resetsAt), status: CLAUDE_STATUS.get(status) };
    }),
  );
}

/**
 * 300 minutes are five hours and 10,080 are 7 × 24 × 60; 60 gives `w60`, and a value that is no
 * number gives `w0`.
 */
export function codexWindowName(minutes: unknown): string {
  if (minutes === 300) return 'five_hour';
  return minutes === 10_080 ? 'seven_day' : `w${isNumber(minutes) ? minutes : 0}`;
}

/** A limit with a name is one model's extra limit, and is not shown. */
export function codexLimits(snapshot: unknown): KvLimit[] {
  const { limitName, primary, secondary } = recordOf(snapshot);
  if (typeof limitName === 'string' && limitName) return [];
  return tidy(
    [primary, secondary].map(recordOf).flatMap(({ usedPercent, windowDurationMins, resetsAt }) => {
      // A window without a numeric share is left out rather than shown as unused.
      if (!isNumber(usedPercent)) return [];
      const used = Math.min(1, Math.max(0, usedPercent / 100));
      const status = used >= 1 ? 'rejected' : used >= 0.9 ? 'warn' : 'ok';
      return { window: codexWindowName(windowDurationMins), used, resetsAt: momentOf(resetsAt), status } as const;
    }),
  );
}

/** The used-up window that resets last: work can go on only then. */
export function exhaustedOf(limits: KvLimit[]): Pick<KvLimit, 'window' | 'resetsAt'> | undefined {
  // A window without a reset moment sorts as 0, behind those that have one. The filter makes a new
  // array, so sorting leaves the caller's order alone.
  const [last] = limits
    .filter(({ status }) => status === 'rejected')
    .sort((a, b) => (b.resetsAt ?? 0) - (a.resetsAt ?? 0));
  return last && { window: last.window, ...(last.resetsAt && { resetsAt: last.resetsAt }) };
}
