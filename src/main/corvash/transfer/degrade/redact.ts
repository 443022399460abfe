import { setImmediate } from 'node:timers/promises';
import { redactRandom } from '@lumivane/ai/guard';
import { isRecord } from '@lumivane/core/formats';
import type { HistoryItem } from '../../history/index.ts';
import { redactTokens } from '../../secrets/index.ts';

/** How long the main process may be kept from its other work. */
const SLICE_MS = 15;

/** `redacted` counts the texts that changed. */
export async function redactItems(items: readonly HistoryItem[]): Promise<{ items: HistoryItem[]; redacted: number }> {
  let redacted = 0;

  function mask(text: string): string {
    const masked = redactRandom(redactTokens(text));
    if (masked !== text) redacted++;
    // Codex and some services refuse half a character, which a program that cuts its output may have left.
    return masked.toWellFormed();
  }

  function maskWithin(value: unknown): unknown {
    if (typeof value === 'string') return mask(value);
    if (Array.isArray(value)) return value.map(maskWithin);
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, maskWithin(inner)]));
  }

  function maskItem(item: HistoryItem): HistoryItem {
    if (item.kind !== 'call') return { ...item, text: mask(item.text) };
    const { shell, input } = item;
    return {
      ...item,
      ...(shell && { shell: { ...shell, command: mask(shell.command) } }),
      ...(input !== undefined && { input: maskWithin(input) }),
    };
  }

  const masked: HistoryItem[] = [];
  let sliceEnd = performance.now() + SLICE_MS;
  for (const item of items) {
    masked.push(maskItem(item));
    if (performance.now() < sliceEnd) continue;
    await setImmediate();
    sliceEnd = performance.now() + SLICE_MS;
  }
  return { items: masked, redacted };
}
