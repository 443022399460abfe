/*
 * Checks the figures printed on a set's tile and the wording of past times. Dates are given
 * without a time zone and so count as local time, which lets the expected days hold wherever the
 * tests run. The language is set by the tests that need it and put back after each one.
 */
import { getLang, LANGS, setLang } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { afterEach, expect, it } from 'vitest';
import { relativeTime, setCardStats } from './figures.ts';

const before = getLang();
afterEach(() => setLang(before));

/**
 * Builds the least that `setCardStats` reads. Sources are empty objects because just their number
 * counts, and `opened` is left out when not given, so that the date falls back to `created`.
 */
const set = (created: string, count = 0, opened?: string) => ({
  meta: { name: '', created, ...(opened && { opened }) },
  sources: Array.from({ length: count }, () => ({}) as SourceEntry),
});

// Rarity is 1 plus the number of thresholds 1, 3, 6 and 11 that are reached: 10 sources reach
// three of them and give 4, 11 reach all and give 5.
it.each([
  [0, 1],
  [2, 2],
  [3, 3],
  [10, 4],
  [11, 5],
])('gives a set of %i sources the rarity %i', (count, rarity) => {
  expect(setCardStats(set('', count))).toMatchObject({ n: count, rarity });
});

it('counts the day of the year on which a set was made', () => {
  expect(setCardStats(set('2024-01-01T00:00:00', 0, '2024-03-05T10:00:00'))).toMatchObject({
    year: 2024,
    no: '001',
    date: '2024-03-05',
  });
  // Where summer time holds, this is less than 182 whole days after the year's beginning.
  expect(setCardStats(set('2026-07-01T00:30:00'))).toMatchObject({ no: '182' });
  // 31 days of January and one of February make 32.
  expect(setCardStats(set('2023-02-01T12:00:00'))).toMatchObject({ no: '032', date: '2023-02-01' });
  expect(setCardStats(set('long ago'))).toMatchObject({ year: new Date().getFullYear(), no: '001', date: '' });
});

const SECOND = 1000;
const HOUR = 3600 * SECOND;
it.each([
  [59.4 * SECOND, 'just now'],
  [59.6 * SECOND, '1 min ago'],
  [2 * HOUR, '2 h ago'],
  [26 * HOUR, '1 day ago'],
  [29.9 * 24 * HOUR, '29 days ago'],
  [60 * 24 * HOUR, 'Oct 16'],
  [400 * 24 * HOUR, 'Nov 10, 2022'],
])('says how long ago %i ms are', (ago, text) => {
  setLang('en');
  // Noon leaves room for the hour by which a clock change may shift the earlier dates.
  const now = new Date(2023, 11, 15, 12).getTime();
  expect(relativeTime(now - ago, now)).toBe(text);
});

it('writes the dates of each language as the browser does', () => {
  const now = new Date(2023, 11, 15).getTime();
  for (const { id } of LANGS) {
    setLang(id);
    // Stops at November 11, which is 34 days before `now`. A day in December would be less than 30
    // days back and be given as a number of days.
    for (let month = 0; month < 11; month++)
      for (const year of [2022, 2023]) {
        const options: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric' };
        if (year === 2022) options.year = 'numeric';
        const date = new Date(year, month, month + 1);
        expect(relativeTime(date.getTime(), now)).toBe(new Intl.DateTimeFormat(id, options).format(date));
      }
  }
});
