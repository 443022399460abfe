import { langTag } from './translate.ts';

/** A number with at most so many decimals, or with exactly as many, behind the language's own point or comma. */
export function decimalText(value: number, most: number, { exact = false } = {}): string {
  const rounded = Number(value.toFixed(most));
  const digits = { maximumFractionDigits: most, minimumFractionDigits: exact ? most : 0 };
  return rounded.toLocaleString(langTag(), { ...digits, useGrouping: false });
}

/** A number of hundredths with its sign, which some languages keep apart by a blank. */
export const percentText = (percent: number): string =>
  (percent / 100).toLocaleString(langTag(), { style: 'percent', maximumFractionDigits: 2, useGrouping: false });

/** A number as somebody types it, also with a comma or a real minus sign; NaN when it is none. */
export function typedNumber(text: string): number {
  const typed = text.trim().replace('−', '-').replace(',', '.');
  return typed === '' ? Number.NaN : Number(typed);
}
