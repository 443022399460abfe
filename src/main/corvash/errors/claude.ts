/*
 * Turns a failed run of Claude Code into a kind, a message for the user and, where one helps, an
 * action. The evidence is the error text together with the error name, HTTP status, end reason and
 * limit that came with it. The checks run from the most specific to the most general and the first
 * match wins, so their order is part of the behaviour. Error output of a process without a result
 * takes the same path with its text alone.
 */
import { tx } from '@lumivane/core/i18n';
import { cmpVersion } from '../catalog/index.ts';
import { redactOutput } from '../secrets/index.ts';
import { momentOf } from './limits.ts';
import { contextFull, type ErrInfo, usedUp } from './usage.ts';

export interface ClaudeFail {
  text: string;
  /** The error's name on the assistant's line. */
  assistantError?: string;
  apiStatus?: number | null;
  terminalReason?: string;
  limit?: { type?: string; resetsAt?: number; rejected?: boolean };
  /** The version that the session reported at its start. */
  sessionVersion?: string;
  name?: string;
  now?: number;
}

export const CLAUDE_LOGIN = 'claude auth login';

/**
 * Functions, so that tx runs when an error is classified and not when the module loads. The two
 * reasons about a full context are absent because classifyClaude answers them before it looks
 * here.
 */
const TERMINAL = new Map(
  Object.entries({
    malformed_tool_use_exhausted: () => tx('Claude 连续多次调用工具出错，已放弃'),
    budget_exhausted: () => tx('Claude 停止了：这一轮的 token 预算用完了'),
    rapid_refill_breaker: () => tx('Claude 停止了：压缩后上下文又很快填满了'),
    image_error: () => tx('Claude 停止了：对话里有一张图片处理不了'),
    model_error: () => tx('Claude 停止了：模型返回了错误'),
  }),
);

/** A result with one of these reasons has failed, even without its error flag. */
export const CLAUDE_BAD_TERMINAL = new Set([...TERMINAL.keys(), 'prompt_too_long', 'blocking_limit']);

const TOO_OLD =
  /Claude Code (\d+\.\d+\.\d+) does not support this model; version (\d+\.\d+\.\d+) or newer is required/i;
/**
 * The lookbehind accepts /login as a command but not as the end of a path such as /api/login.
 */
const LOGIN =
  /not logged in|(?<![\w/])\/login\b|invalid (?:api key|x-api-key)|oauth token (?:has )?expired|authentication[_ ](?:failed|error)|please run.{0,200}login/i;
const THROTTLED = /temporarily limiting requests|not your usage limit/i;
const CONTEXT = /prompt is too long|context (?:window|length|limit)|output token limit/i;
const USAGE = /(?:usage|weekly|5-hour) limit|rate limit reached|hit your (?:\w+ )?limit|out of extra usage/i;
const CREDIT = /credit balance is too low|insufficient (?:credit|balance|funds)/i;

function versionError(text: string, sessionVersion?: string): ErrInfo | undefined {
  const [, cur, v] = TOO_OLD.exec(text) ?? [];
  if (!cur || !v) return undefined;
  const raw = redactOutput(text).slice(0, 2000);
  // The error names an older version than the session reported, and the session's own is new
  // enough. With 1.0.0 in the text, 2.0.0 required and 2.1.0 reported, an update would not help,
  // so the action leads to the settings.
  if (sessionVersion && cmpVersion(cur, sessionVersion) < 0 && cmpVersion(sessionVersion, v) >= 0) {
    const message = tx('API 网关把版本号改写成了 {v}，本机的 Claude Code 版本是够的', { v: cur });
    return { kind: 'version', message, action: { type: 'settings' }, raw };
  }
  const message = tx(
    'Corvash：这个模型需要更新的 Claude Code（要 {v} 或更高，本机是 {cur}）。更新 Claude Code 后点「重新检测」',
    { v, cur },
  );
  return { kind: 'version', message, action: { type: 'redetect' }, raw };
}

export function classifyClaude(fail: ClaudeFail): ErrInfo {
  const { assistantError: error, apiStatus: status, terminalReason: reason = '', limit, name = 'Claude' } = fail;
  // The type promises a string, but another value at run time would make trim throw.
  const text = typeof fail.text === 'string' ? fail.text.trim() : '';
  const version = versionError(text, fail.sessionVersion);
  if (version) return version;
  if (error === 'authentication_failed' || LOGIN.test(text)) {
    const message = tx('Claude Code 还没有登录：请先在你自己的终端里运行 claude 登录，再回来重试');
    return { kind: 'auth', message, action: { type: 'login', command: CLAUDE_LOGIN } };
  }
  // Must precede the usage check: "not your usage limit" contains "usage limit" and would be
  // reported as a spent allowance.
  if (THROTTLED.test(text))
    return { kind: 'overloaded', message: tx('Claude 暂时在限流（不是你的额度用完了），稍后再试') };
  // Text that also speaks of a usage limit is left for the checks below.
  if (reason === 'prompt_too_long' || (CONTEXT.test(text) && !USAGE.test(text))) return contextFull();
  if (error === 'billing_error' || CREDIT.test(text))
    return { kind: 'usage_limit', message: tx('Claude 账户余额不足') };
  // A rejected limit counts only without an HTTP status; with status 500, for example, the failure
  // is not blamed on the allowance by that flag.
  if (error === 'rate_limit' || status === 429 || (limit?.rejected && !status) || USAGE.test(text))
    return usedUp(name, limit?.type, momentOf(limit?.resetsAt), fail.now);
  // Comes after the usage check, so this reason means a full context only when nothing pointed to
  // a spent allowance.
  if (reason === 'blocking_limit') return contextFull();
  if (status === 529 || error === 'overloaded' || /overloaded/i.test(text))
    return { kind: 'overloaded', message: tx('Claude 服务繁忙（529），稍后再试') };
  return { kind: 'other', message: TERMINAL.get(reason)?.() ?? (redactOutput(text) || tx('Claude Code 出错了')) };
}

/** For a process that ended without a result; nothing when its last words tell nothing. */
export function classifyClaudeStderr(text: string): ErrInfo | undefined {
  // Only the text patterns can match here, as no status, error name or end reason is given.
  const info = classifyClaude({ text });
  return info.kind === 'other' ? undefined : info;
}
