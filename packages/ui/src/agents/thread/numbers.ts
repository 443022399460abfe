/*
 * Formats token counts, prices and durations for display, with thresholds chosen so that rounding
 * never yields a full next unit, such as 1000k or 60 seconds.
 */
import { decimalText, langTag, tx } from '@lumivane/core/i18n';

const oneDecimal = (value: number): string => decimalText(value, value < 100 ? 1 : 0);

/** 950, 12.3k, 1.2M. */
export function compactNumber(value: number): string {
  // 999.4 gives 999, while 999.5 would round to 1000 and so goes on to the thousands.
  if (value < 999.5) return String(Math.round(value));
  return value < 999_500 ? `${oneDecimal(value / 1e3)}k` : `${oneDecimal(value / 1e6)}M`;
}

export const groupedNumber = (value: number): string => value.toLocaleString(langTag());

const dollars = (amount: number): string =>
  amount.toLocaleString(langTag(), {
    style: 'currency',
    currency: 'USD',
    currencyDisplay: 'narrowSymbol',
    minimumFractionDigits: amount < 0.1 ? 3 : 2,
    maximumFractionDigits: amount < 0.1 ? 3 : 2,
    useGrouping: false,
  });

/** An amount in US dollars; empty for none. */
export function fmtUsd(amount: number | undefined): string {
  // Zero, a missing amount and a negative one all give an empty string, which callers filter out.
  if (!amount || amount < 0) return '';
  return amount < 0.001 ? `<${dollars(0.001)}` : dollars(amount);
}

export function fmtDuration(ms: number): string {
  if (ms < 999.5) return tx('{n} 毫秒', { n: Math.round(ms) });
  // Rounded before the unit is chosen: 59,600 ms becomes 60 seconds and is shown as 1 minute 0
  // seconds. Below ten seconds the tenths come from the unrounded time, so 9,400 ms keeps its 9.4.
  const seconds = Math.round(ms / 1000);
  if (seconds < 60) return tx('{n} 秒', { n: seconds < 10 ? oneDecimal(ms / 1000) : seconds });
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return tx('{m} 分 {s} 秒', { m: minutes, s: seconds % 60 });
  // 3,725,000 ms are 3,725 seconds, or 62 whole minutes, and give 1 hour 2 minutes; the seconds
  // are dropped.
  return tx('{h} 小时 {m} 分', { h: Math.floor(minutes / 60), m: minutes % 60 });
}
