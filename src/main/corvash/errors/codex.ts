/*
 * Turns a failure reported by Codex into an ErrInfo record. classifyCodex reads the structured
 * error name, an HTTP status nested under it and the joined message text, then tries its cases in
 * a fixed order, where the first match returns. A usage failure goes on to usedUp, with the reset
 * moment from the limit or else parsed out of the text by codexResetFromText. A failure that
 * matches no case keeps its own words, passed through redactOutput.
 */
import { tx } from '@lumivane/core/i18n';
import { redactOutput } from '../secrets/index.ts';
import { contextFull, type ErrInfo, usedUp } from './usage.ts';

interface CodexError {
  message?: string;
  /** A name, or a record whose first key is the name. */
  codexErrorInfo?: string | Record<string, { httpStatusCode?: number | null } | null> | null;
  additionalDetails?: string | null;
}

export interface CodexFail {
  err?: CodexError | null;
  limit?: { window?: string; resetsAt?: number };
  failedAt?: number;
  name?: string;
}

export const CODEX_LOGIN = 'codex login';

const WITH_STATUS = [
  'httpConnectionFailed',
  'responseStreamConnectionFailed',
  'responseStreamDisconnected',
  'responseTooManyFailedAttempts',
];
const LOGIN =
  /unexpected status 401|missing bearer or basic authentication|not logged in|codex account authentication required/i;
const USAGE = /usage limit|hit your limit/i;
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
const RETRY_AT = /[Tt]ry again at (?:([A-Z][a-z]{2}) (\d\d?)(?:st|nd|rd|th), (\d{4}) )?(\d\d?):(\d\d) ([AP])M/;

/** Codex writes local time without seconds, so the minute after counts. */
export function codexResetFromText(text: string, failedAt = Date.now()): number | undefined {
  // Without a match all six stay undefined, so a missing hour means failure; the date part is
  // optional, and without it the day of `failedAt` counts.
  const [, month, day, year, hour, minute, half] = RETRY_AT.exec(text) ?? [];
  if (!hour || (month && !MONTHS.includes(month))) return undefined;
  const date = month ? new Date(Number(year), MONTHS.indexOf(month), Number(day)) : new Date(failedAt);
  // The remainder by 12 turns 12 AM into hour 0 and 12 PM into hour 12. So 3:37 PM becomes 15:37,
  // and the added minute makes it 15:38.
  const moment = date.setHours((Number(hour) % 12) + (half === 'P' ? 12 : 0), Number(minute), 0, 0) + 60_000;
  return moment > failedAt ? moment : undefined;
}

export function codexRetryProgress(err?: CodexError | null): { attempt?: number; max?: number } {
  // A message with "2/5" gives attempt 2 and max 5; without such a pair the result is an empty
  // object.
  const [, attempt, max] = /(?<!\d)(\d+)\s*\/\s*(\d+)/.exec(err?.message ?? '') ?? [];
  return attempt ? { attempt: Number(attempt), max: Number(max) } : {};
}

export function classifyCodex({ err, limit, failedAt = Date.now(), name = 'Codex' }: CodexFail): ErrInfo {
  const given = err?.codexErrorInfo ?? '';
  const info = typeof given === 'string' ? { [given]: null } : given;
  const [error] = Object.keys(info);
  const status = WITH_STATUS.map((key) => info[key]?.httpStatusCode).find((code) => typeof code === 'number');
  const text = [err?.message, err?.additionalDetails].filter((part) => typeof part === 'string' && part).join('\n');
  if (error === 'unauthorized' || status === 401 || LOGIN.test(text)) {
    const message = tx('Codex 还没有登录：请先在你自己的终端里运行 codex login，再回来重试');
    return { kind: 'auth', message, action: { type: 'login', command: CODEX_LOGIN } };
  }
  // Must stay ahead of the usage case, which also accepts `rateLimitExceeded`: only one with no
  // usage words, window or reset moment counts as throttling.
  if (error === 'rateLimitExceeded' && !USAGE.test(text) && !limit?.window && !limit?.resetsAt)
    return { kind: 'overloaded', message: tx('Codex 暂时在限流（不是你的额度用完了），稍后再试') };
  if (error === 'usageLimitExceeded' || error === 'rateLimitExceeded' || status === 429 || USAGE.test(text))
    return usedUp(name, limit?.window, limit?.resetsAt ?? codexResetFromText(text, failedAt), failedAt);
  if (error === 'contextWindowExceeded') return contextFull();
  if (error === 'serverOverloaded' || status === 503 || status === 529)
    return { kind: 'overloaded', message: tx('Codex 服务繁忙，稍后再试') };
  return { kind: 'other', message: redactOutput(text) || tx('Codex 出错了') };
}
