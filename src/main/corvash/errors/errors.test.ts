/*
 * Checks how failures of Claude Code, Codex and an ACP start are classified, and how usage windows
 * are read from raw reports. Each table row gives a partial failure and only the result fields
 * that matter to it, since toMatchObject ignores the rest. The rows share one fixed `now`, so the
 * expected waits do not depend on the clock.
 */
import { expect, it } from 'vitest';
import {
  type ClaudeFail,
  type CodexFail,
  classifyAcpStart,
  classifyClaude,
  classifyCodex,
  claudeLimits,
  codexLimits,
  exhaustedOf,
} from './index.ts';

/**
 * Months count from 0, so this is 20 November, 10:00 local time, the same zone in which
 * codexResetFromText reads its times.
 */
const now = new Date(2026, 10, 20, 10).getTime();
const key = `sk-${'a1'.repeat(12)}`;
const TOO_OLD = 'Claude Code 1.0.0 does not support this model; version 2.1.0 or newer is required.';
const EXTRA = 'API Error: 400 Third-party apps now draw from your extra usage, not your plan limits.';

// In the first row the reset is in seconds: 4800 of them are 80 minutes, hence 1 hour 20 in the
// message and 4,800,000 in milliseconds.
it.each<[Partial<ClaudeFail>, object]>([
  [
    { assistantError: 'rate_limit', limit: { type: 'five_hour', resetsAt: now / 1000 + 4800, rejected: true } },
    { kind: 'usage_limit', resetsAt: now + 4_800_000, message: 'Claude 的 5小时额度用完了，约 1 小时 20 分钟后重置' },
  ],
  [
    { text: 'temporarily limiting requests (not your usage limit)', assistantError: 'rate_limit' },
    { kind: 'overloaded' },
  ],
  [{ text: 'Context limit reached · /compact or /clear to continue' }, { kind: 'context_full' }],
  [{ terminalReason: 'blocking_limit' }, { kind: 'context_full' }],
  [{ terminalReason: 'blocking_limit', limit: { rejected: true } }, { message: 'Claude 额度用完了' }],
  [{ text: 'Too large', apiStatus: 400, limit: { rejected: true } }, { kind: 'other' }],
  [{ text: 'Not logged in · Please run /login' }, { kind: 'auth', action: { command: 'claude auth login' } }],
  [{ text: TOO_OLD }, { action: { type: 'redetect' }, raw: TOO_OLD }],
  [{ text: TOO_OLD, sessionVersion: '2.1.329' }, { action: { type: 'settings' } }],
  [{ text: EXTRA }, { kind: 'other', message: EXTRA }],
  [{ text: `No file src/login.ts for ${key}` }, { kind: 'other', message: 'No file src/login.ts for ***' }],
])('classifies %j of Claude Code', (fail, info) =>
  expect(classifyClaude({ text: '', now, ...fail })).toMatchObject(info),
);

// With `now` at 10:00, 12:30 AM of the same day is already past, so no wait is named. 25 November
// 1:06, with the added minute, is 4 days, 15 hours and 6 minutes away, and the message leaves out
// the minutes.
it.each<[CodexFail, object]>([
  [{ err: { codexErrorInfo: { responseTooManyFailedAttempts: { httpStatusCode: 401 } } } }, { kind: 'auth' }],
  [{ err: { codexErrorInfo: 'rateLimitExceeded' } }, { kind: 'overloaded' }],
  [
    { err: { codexErrorInfo: 'rateLimitExceeded' }, limit: { window: 'seven_day' } },
    { message: 'Codex 的 7天额度用完了' },
  ],
  [{ err: { message: 'usage limit. Try again at 3:37 PM.' } }, { resetsAt: new Date(2026, 10, 20, 15, 38).getTime() }],
  [{ err: { message: 'usage limit. Try again at 12:30 AM.' } }, { message: 'Codex 额度用完了' }],
  [
    { err: { message: 'usage limit, try again at Nov 25th, 2026 1:05 AM.' } },
    { message: 'Codex 额度用完了，约 4 天 15 小时后重置' },
  ],
  [{ err: { message: 'm', additionalDetails: key } }, { kind: 'other', message: 'm\n***' }],
  [{}, { message: 'Codex 出错了' }],
])('classifies %j of Codex', (fail, info) => expect(classifyCodex({ failedAt: now, ...fail })).toMatchObject(info));

// The key, a space and 280 letters make 27 + 1 + 280 = 308 characters. Cutting to the last 300
// before redacting would take off `sk-` and leave the rest of the key unrecognized.
it('leaves no end of a key in the last words of an agent', () =>
  expect(
    classifyAcpStart({ name: 'A', stage: 'exit', stderr: `\x1b[31m${key} ${'x'.repeat(280)}` }).message,
  ).not.toContain('a1'));

it('reads usage windows in their order, and finds the one that holds work up', () => {
  const unifiedWindows = { odd: 3, seven_day: { utilization: 91, resetsAt: 1795500000, status: 'rejected' } };
  const limits = claudeLimits({ status: 'rejected', rateLimitType: 'five_hour', resetsAt: 1795000000, unifiedWindows });
  expect(limits).toStrictEqual([
    { window: 'five_hour', resetsAt: 1795000000000, status: 'rejected' },
    { window: 'seven_day', used: 0.91, resetsAt: 1795500000000, status: 'rejected' },
    { window: 'odd' },
  ]);
  // Both windows are rejected, so the later reset decides.
  expect(exhaustedOf(limits)).toEqual({ window: 'seven_day', resetsAt: 1795500000000 });
  const snapshot = {
    primary: { usedPercent: 120, windowDurationMins: 60 },
    secondary: { usedPercent: 95, windowDurationMins: 300 },
  };
  // 120 percent is capped at 1, and the named snapshot and the plain string add nothing. The
  // 300-minute window comes first although it was given second.
  expect([snapshot, { ...snapshot, limitName: 'One model' }, '[redacted]'].flatMap(codexLimits)).toStrictEqual([
    { window: 'five_hour', used: 0.95, status: 'warn' },
    { window: 'w60', used: 1, status: 'rejected' },
  ]);
});
