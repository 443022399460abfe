// How a reply ended, from its `result` line.
import type { KvEvent } from '@lumivane/core/channels';
import type { JsonRecord } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { CLAUDE_BAD_TERMINAL } from '../../errors/index.ts';
import { numberOf, recordOf, textOf } from '../../streams/index.ts';

const LOST_SESSION =
  /no conversation found|no message found with message\.uuid|session.*not found|not a UUID|does not match any session/i;

export const claudeSessionLost = (message: string): boolean => LOST_SESSION.test(message);

/** Makes the chat forget its session, unless it must hold on to it. */
export const lostSession = (strictResume?: boolean): KvEvent[] =>
  strictResume
    ? [{ type: 'error', kind: 'other', message: tx('续接这段会话失败，会话已保留') }]
    : [
        { type: 'harness_session', shell: 'claude', id: '' },
        { type: 'error', kind: 'other', message: tx('找不到这段会话，已开始新的') },
      ];

export function outcomeOf(line: JsonRecord, expectsInterrupt: boolean) {
  const reason = textOf(line.terminal_reason);
  const interrupted = reason === 'aborted_tools' || (reason === 'aborted_streaming' && expectsInterrupt);
  const flagged = line.is_error === true || textOf(line.subtype).startsWith('error_');
  const refused = line.api_error_status === 429 || line.api_error_status === 529;
  return {
    interrupted,
    failed: !interrupted && (flagged || refused || CLAUDE_BAD_TERMINAL.has(reason)),
    /** Whether the shell will go on to wait for its background tasks. */
    goesOn: !interrupted && !flagged,
  };
}

export const failureText = ({ result, errors, subtype }: JsonRecord): string =>
  textOf(result) || (Array.isArray(errors) ? errors.filter(textOf).join('\n') : '') || textOf(subtype);

function tokensOf(usage: unknown) {
  const counts = recordOf(usage);
  return {
    input: numberOf(counts.input_tokens),
    output: numberOf(counts.output_tokens),
    cacheRead: numberOf(counts.cache_read_input_tokens),
    cacheWrite: numberOf(counts.cache_creation_input_tokens),
  };
}

export function claudeUsage(usage: unknown) {
  const tokens = tokensOf(usage);
  return Object.values(tokens).some(Boolean) ? { ...tokens, cost: 0, calls: 1, subscription: true } : undefined;
}

/** Of one request. A turn's totals count the cache again with each request. */
export function claudeCtxUsed(usage: unknown): number {
  const { input, cacheRead, cacheWrite } = tokensOf(usage);
  return input + cacheRead + cacheWrite;
}

/** 0 when it is not told. */
export function claudeWindow(modelUsage: unknown, model: string): number {
  const windowOf = (entry: unknown) => Math.max(0, numberOf(recordOf(entry).contextWindow));
  const entries = recordOf(modelUsage);
  return windowOf(entries[model]) || Math.max(0, ...Object.values(entries).map(windowOf));
}
