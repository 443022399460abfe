// What the writers of both shells' sessions have in common.
import { tx } from '@lumivane/core/i18n';
import type { HistoryItem } from '../history/index.ts';

export const nothingToTransfer = (): Error => new Error(tx('这段对话里没有可转接的内容'));

export function checkWords(items: HistoryItem[]): void {
  if (!items.some(({ kind }) => kind === 'user' || kind === 'assistant')) throw nothingToTransfer();
  for (const item of items) if (item.kind === 'call') shellOf(item);
}

export function shellOf({ shell }: Extract<HistoryItem, { kind: 'call' }>): { command: string; cwd?: string } {
  if (!shell) throw new Error(tx('转接内容里还有没降级的工具调用'));
  return shell;
}

/** Follows the items' own times as far as the stamps keep rising. */
export function risingStamps(now: number): (at?: number) => string {
  let last = 0;
  // Rows by the thousand share a second, whose text is the most work.
  let [second, start] = [0, ''];
  return (at = 0) => {
    const own = at > 0 && new Date(at).getTime();
    last = Math.max(last + 1, own || (last > 0 ? 0 : now));
    if (last >= second + 1000 || !start) {
      second = last - (last % 1000);
      start = new Date(second).toISOString().slice(0, -4);
    }
    return `${start}${String(last - second).padStart(3, '0')}Z`;
  };
}
