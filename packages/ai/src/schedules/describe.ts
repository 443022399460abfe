/*
 * Puts a schedule into words in the current language, choosing the sentence by the kind of
 * schedule.
 */
import type { ScheduleSpec } from '@lumivane/core/channels';
import { clockStyle, langTag, tx } from '@lumivane/core/i18n';

/**
 * A part that is absent or not a number counts as 0, so '8:5' gives 08:05 and '8' gives 08:00.
 */
const two = (value: string | undefined): string => String(Number(value) || 0).padStart(2, '0');

/** A moment without its year and seconds. */
export const dayAndTime = (at: number): string =>
  new Date(at).toLocaleString(langTag(), { month: 'numeric', day: 'numeric', ...clockStyle() });

/** A schedule in words. */
export function describeSchedule(spec: ScheduleSpec): string {
  if (spec.kind === 'once') return tx('{when} 一次', { when: dayAndTime(spec.at) });
  if (spec.kind === 'every') {
    // 120 minutes read as 2 hours, but 90 would be 1.5 and so stay in minutes.
    const hours = spec.minutes / 60;
    return Number.isInteger(hours) ? tx('每 {n} 小时', { n: hours }) : tx('每 {n} 分钟', { n: spec.minutes });
  }
  const [hour, minute] = spec.time.split(':');
  const time = `${two(hour)}:${two(minute)}`;
  // Without days the set is empty, which means every day just as all seven do.
  const days = [...new Set(spec.days)].sort();
  if (days.length === 0 || days.length === 7) return tx('每天 {time}', { time });
  const names = [tx('周日'), tx('周一'), tx('周二'), tx('周三'), tx('周四'), tx('周五'), tx('周六')];
  return tx('每{days} {time}', { days: days.map((day) => names[day]).join(tx('、')), time });
}
