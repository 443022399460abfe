// What the end of a turn reports.
import type { Usage } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { type CodexFail, classifyCodex, type ErrInfo } from '../../errors/index.ts';
import { numberOf, recordOf, textOf } from '../../streams/index.ts';

/** `limit` is the usage window that is known to be used up. */
export function codexError(error: unknown, limit?: CodexFail['limit'], failedAt?: number): ErrInfo {
  const fields = recordOf(error);
  return classifyCodex({ err: { ...fields, message: textOf(fields.message) }, limit, failedAt });
}

/** Of the latest request. Codex counts the cached tokens among the input. */
export function codexUsage(usage: unknown): Usage | undefined {
  const { last } = recordOf(usage);
  if (!isRecord(last)) return undefined;
  const [cacheRead, cacheWrite] = [numberOf(last.cachedInputTokens), numberOf(last.cacheWriteInputTokens)];
  const input = Math.max(0, numberOf(last.inputTokens) - cacheRead - cacheWrite);
  return { input, output: numberOf(last.outputTokens), cacheRead, cacheWrite, cost: 0, calls: 1, subscription: true };
}
