/*
 * Checks the wording of each kind of schedule in Chinese, and that of a daily one in English.
 */
import type { ScheduleSpec } from '@lumivane/core/channels';
import { setLang } from '@lumivane/core/i18n';
import { afterEach, expect, it } from 'vitest';
import { describeSchedule } from './index.ts';

afterEach(() => setLang('zh'));

// Among the daily cases, '8:5' is padded to 08:05 and the days 3, 0, 1 come out from Sunday on,
// while all seven read as every day.
it.each<[ScheduleSpec, string]>([
  [{ kind: 'once', at: new Date(2026, 2, 3, 9, 5).getTime() }, '3/3 09:05 一次'],
  [{ kind: 'every', minutes: 90 }, '每 90 分钟'],
  [{ kind: 'every', minutes: 120 }, '每 2 小时'],
  [{ kind: 'daily', time: '8:5', days: [3, 0, 1] }, '每周日、周一、周三 08:05'],
  [{ kind: 'daily', time: '08:00', days: [0, 1, 2, 3, 4, 5, 6] }, '每天 08:00'],
])('%o', (spec, text) => {
  expect(describeSchedule(spec)).toBe(text);
});

it('lists days as English does', () => {
  setLang('en');
  expect(describeSchedule({ kind: 'daily', time: '08:00', days: [1, 5] })).toBe('Every Monday, Friday at 08:00');
});
