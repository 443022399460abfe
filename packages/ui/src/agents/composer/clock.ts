/*
 * Gives components a clock that ticks once a minute, and turns spans and ISO dates into short
 * translated labels. `timeAgo` gets the present from its caller, so labels age on screen when
 * `useMinute` supplies it. It leaves ages under thirty days to `shortSpan` and prints a date for
 * older ones.
 */
import { langTag, tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';

const MINUTE = 60_000;

/** The present time, renewed every minute. */
export function useMinute(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE);
    return () => clearInterval(timer);
  }, []);
  return now;
}

/** A span of time in its largest unit, short enough for a row. */
export function shortSpan(ms: number): string {
  // Anything under a minute counts as one, never as zero. Rests are dropped: 119 minutes give 1
  // hour.
  const minutes = Math.max(1, Math.floor(ms / MINUTE));
  if (minutes < 60) return tx('{n}分', { n: minutes });
  return minutes < 1440
    ? tx('{n}小时', { n: Math.floor(minutes / 60) })
    : tx('{n}天', { n: Math.floor(minutes / 1440) });
}

export function timeAgo(iso: string, now: number): string {
  const then = new Date(iso);
  const age = now - then.getTime();
  // An unreadable date makes every comparison below false and would end up printed as an invalid
  // date.
  if (Number.isNaN(age)) return '';
  // A date in the future has a negative age and reads the same.
  if (age < MINUTE) return tx('刚刚');
  if (age < 30 * 1440 * MINUTE) return shortSpan(age);
  const thisYear = then.getFullYear() === new Date(now).getFullYear();
  return then.toLocaleDateString(langTag(), {
    month: 'short',
    ...(thisYear ? { day: 'numeric' } : { year: 'numeric' }),
  });
}
