// Every shell's failures as one record. What is not recognized for sure is shown in the shell's own words, redacted.
import type { ShellState } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { cleanOutput } from '../output/index.ts';
import { redactOutput } from '../secrets/index.ts';
import type { ErrInfo } from './usage.ts';

export { CLAUDE_BAD_TERMINAL, CLAUDE_LOGIN, type ClaudeFail, classifyClaude, classifyClaudeStderr } from './claude.ts';
export { CODEX_LOGIN, type CodexFail, classifyCodex, codexResetFromText, codexRetryProgress } from './codex.ts';
export { claudeLimits, codexLimits, codexWindowName, exhaustedOf } from './limits.ts';
export { type ErrInfo, usageMessage, waitText } from './usage.ts';

/**
 * The state picks only the kind: `old` gives `version`, `broken` gives `crash`, the rest `other`.
 * The action is the same for them all.
 */
export const stateError = (state: Exclude<ShellState, 'ok'>, message: string): ErrInfo => ({
  kind: state === 'old' ? 'version' : state === 'broken' ? 'crash' : 'other',
  message,
  action: { type: 'redetect' },
});

export interface AcpStartFail {
  name: string;
  stage: 'spawn' | 'exit' | 'timeout';
  /** The error of the start, or of the request that timed out. */
  detail?: string;
  stderr?: string;
  secs?: number;
}

export function classifyAcpStart({ name, stage, detail = '', stderr = '', secs = 60 }: AcpStartFail): ErrInfo {
  // Cleaning has to come before the cut, or the cut could split a key so that its end is no longer
  // recognized. Trimming first keeps trailing blank lines from using up the 300 characters.
  const lastWords = cleanOutput(stderr).trim().slice(-300);
  // Empty output stays an empty string, so no lone line break is added to the message.
  const tail = lastWords && `\n${lastWords}`;
  if (stage === 'exit') return stateError('broken', tx('{name} 一启动就退出了', { name }) + tail);
  if (stage === 'spawn')
    return stateError('broken', tx('{name} 没能启动：{reason}', { name, reason: redactOutput(detail) || '?' }) + tail);
  // Only a detail that begins with one of these two request names counts as the handshake; an
  // empty one falls to opening the session.
  const step = /^(?:initialize|authenticate)/.test(detail) ? tx('握手') : tx('开会话');
  const message = tx('{name} 没有响应：{step}超过 {s} 秒没有回音，这一轮已停下，可以再发一次试试', {
    name,
    step,
    s: secs,
  });
  // Same kind as a broken start, but without the redetect action that stateError would add.
  return { kind: 'crash', message: message + tail };
}
