import type { KvErrorInfo, KvErrorKind } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

export type ErrInfo = KvErrorInfo & { kind: KvErrorKind };

const MINUTES_A_DAY = 1440;

const WINDOW_NAME = new Map(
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

export function usageMessage(name: string, window?: string, resetsAt?: number, now = Date.now()): string {
  const [win, wait] = [WINDOW_NAME.get(window ?? '')?.(), waitText(resetsAt, now)];
  if (win && wait) return tx('{name} 的 {win}额度用完了，约 {wait}后重置', { name, win, wait });
  if (win) return tx('{name} 的 {win}额度用完了', { name, win });
  return wait ? tx('{name} 额度用完了，约 {wait}后重置', { name, wait }) : tx('{name} 额度用完了', { name });
}

export const usedUp = (
  name: string,
  window: string | undefined,
  resetsAt: number | undefined,
  now?: number,
): ErrInfo => ({
  kind: 'usage_limit',
  message: usageMessage(name, window, resetsAt, now),
  ...(resetsAt && { resetsAt }),
});

export const contextFull = (): ErrInfo => ({
  kind: 'context_full',
  message: tx('上下文满了：请压缩上下文，或开一段新对话'),
});
