/*
 * Turns a time into a day heading: today, yesterday, or a date that names the year only when it
 * isn't the current one.
 */
import { getLang, langTag, tx } from '@lumivane/core/i18n';

const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0);

export function dayLabel(time: number): string {
  const [date, today] = [new Date(time), new Date()];
  // Where clocks change, two midnights can be 23 or 25 hours apart; rounding turns 0.96 or 1.04
  // into 1.
  const days = Math.round((midnight(today) - midnight(date)) / 86_400_000);
  if (days === 0) return tx('今天');
  if (days === 1) return tx('昨天');
  const isThisYear = date.getFullYear() === today.getFullYear();
  if (getLang() !== 'zh') {
    const year = isThisYear ? undefined : 'numeric';
    return date.toLocaleDateString(langTag(), { month: 'long', day: 'numeric', weekday: 'short', year });
  }
  const year = isThisYear ? '' : `（${date.getFullYear()}）`;
  return `${date.getMonth() + 1} 月 ${date.getDate()} 日${year} 星期${'日一二三四五六'[date.getDay()]}`;
}
