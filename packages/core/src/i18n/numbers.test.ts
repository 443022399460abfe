/*
 * Checks how decimals and percentages are written in several interface languages, and how typed
 * numbers are read.
 */
import { afterEach, expect, it } from 'vitest';
import { decimalText, percentText, setLang, typedNumber } from './index.ts';

afterEach(() => setLang('zh'));

it.each([
  ['en', '2.3', '0.040', '1200.5'],
  ['zh', '2.3', '0.040', '1200.5'],
  ['pt', '2,3', '0,040', '1200,5'],
] as const)('writes decimals as in %s', (lang, ...texts) => {
  setLang(lang);
  // 2.34 is rounded to one place, `exact` pads 0.04 to three, and 1200.5 gets neither a second
  // decimal nor a mark between its thousands.
  expect([decimalText(2.34, 1), decimalText(0.04, 3, { exact: true }), decimalText(1200.5, 2)]).toEqual(texts);
});

it.each([
  ['en', '7%', '1250%'],
  ['zh', '7%', '1250%'],
  ['de', '7\u00a0%', '1250\u00a0%'],
] as const)('writes hundredths as in %s', (lang, ...texts) => {
  setLang(lang);
  expect([percentText(7), percentText(1250)]).toEqual(texts);
});

it('reads numbers however they are typed', () => {
  expect([' 0,5 ', '0.5', '−12,25', '7', '', '1,2,3', 'x'].map(typedNumber)).toEqual([
    0.5,
    0.5,
    -12.25,
    7,
    NaN,
    NaN,
    NaN,
  ]);
});
