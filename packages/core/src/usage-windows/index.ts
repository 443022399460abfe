// The periods in which a subscription's use is limited.
import { tx } from '../i18n/index.ts';

const MINUTES_A_DAY = 1440;

export const WINDOW_NAME = new Map(
  Object.entries({
    five_hour: () => tx('5小时'),
    seven_day: () => tx('7天'),
    seven_day_opus: () => tx('7天 Opus'),
    seven_day_sonnet: () => tx('7天 Sonnet'),
    seven_day_overage_included: () => tx('7天'),
    overage: () => tx('额外用量'),
  }),
);

/** The order of display. */
export const WINDOW_ORDER = [...WINDOW_NAME.keys()];

/** Nothing for a moment that has passed, or is over 30 days away. */
export function waitText(resetsAt?: number, now = Date.now()): string | undefined {
  const n = Math.ceil(((resetsAt ?? Number.NaN) - now) / 60_000);
  if (!(n > 0 && n <= 30 * MINUTES_A_DAY)) return undefined;
  const [d, h, m] = [Math.floor(n / MINUTES_A_DAY), Math.floor((n % MINUTES_A_DAY) / 60), n % 60];
  if (d > 0) return h > 0 ? tx('{d} 天 {h} 小时', { d, h }) : tx('{d} 天', { d });
  if (h > 0) return m > 0 ? tx('{h} 小时 {m} 分钟', { h, m }) : tx('{h} 小时', { h });
  return tx('{n} 分钟', { n });
}
