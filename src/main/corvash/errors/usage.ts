/*
 * Builds the error records for a used-up limit and for a full context. usedUp passes the name,
 * window and reset moment to usageMessage for the wording, and keeps the reset in the record only
 * when there is one.
 */
import type { KvErrorInfo, KvErrorKind } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { WINDOW_NAME, waitText } from '@lumivane/core/usage-windows';

export { WINDOW_ORDER, waitText } from '@lumivane/core/usage-windows';

export type ErrInfo = KvErrorInfo & { kind: KvErrorKind };

export function usageMessage(name: string, window?: string, resetsAt?: number, now = Date.now()): string {
  // An unknown window yields no label, and the sentence then leaves it out, just as it does a
  // missing wait.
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
