/*
 * Formats a timestamp in local time, with today, yesterday or the month and day before the clock
 * time.
 */
import { tx } from '@lumivane/core/i18n';

const DAY = 24 * 60 * 60 * 1000;
const two = (value: number): string => String(value).padStart(2, '0');

/** When something happened, as short as it stays clear. */
export function formatSyncTime(time: number): string {
  const date = new Date(time);
  const hm = `${two(date.getHours())}:${two(date.getMinutes())}`;
  // Compares calendar days, not elapsed hours: at 00:10, a time twenty minutes earlier is already
  // yesterday.
  const isDayOf = (other: number) => new Date(other).toDateString() === date.toDateString();
  if (isDayOf(Date.now())) return tx('今天 {hm}', { hm });
  if (isDayOf(Date.now() - DAY)) return tx('昨天 {hm}', { hm });
  return tx('{v0} 月 {v1} 日 {hm}', { v0: date.getMonth() + 1, v1: date.getDate(), hm });
}
