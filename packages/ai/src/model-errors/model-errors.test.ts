/*
 * Checks how `explainError` sorts providers' error texts and what it tells the user. Each row
 * gives the expected kind, a piece of the Chinese message and the raw text. Many texts carry
 * status 429 or wording that suits several causes, so the rows also pin down the order of
 * `CAUSES`. The same texts then check that `isOverflow` agrees and that the English message is
 * complete.
 */
import { setLang } from '@lumivane/core/i18n';
import { expect, it, onTestFinished } from 'vitest';
import { isOverflow } from '../compaction/index.ts';
import type { AssistantMessage } from '../messages/index.ts';
import { explainError } from './index.ts';

/**
 * `neverFits` compares this limit with the requested amount. A request for 1800 fits into 8000, so
 * that row goes on to `rate`, whereas the row with 9100 is already decided by the words "Request
 * too large".
 */
const PER_MINUTE = 'on tokens per minute (TPM): Limit 8000';
/**
 * The doubled backslashes leave `\n` as an escape inside the JSON text, where a real line break
 * would make it invalid. The message speaks of an exceeded quota even for a limit per minute. The
 * `retry in` after it keeps the `quota` pattern from matching, so `Minute` ends as `rate`, while
 * `PerDay` in the quota id leads to `quota` unless the limit is 0.
 */
const gemini = (limit: number, per: string, wait: string) => {
  const message = `You exceeded your current quota, please check your plan and billing details.\\n* Quota exceeded for metric: generate_content_free_tier_requests, limit: ${limit}, model: gemini-9\\nPlease retry in ${wait}.`;
  return `{"error":{"code":429,"message":"${message}","status":"RESOURCE_EXHAUSTED","details":[{"violations":[{"quotaId":"GenerateRequestsPer${per}PerProjectPerModel-FreeTier"}]}]}}`;
};

// An undefined kind with an empty text means that no cause may match. The waits follow `waitText`:
// 5.6 s is rounded up to 6, and 16m39.84s becomes 1000 s and then 17 minutes. For daily quotas a
// wait below 100 s is withheld, so the row with 59.1s expects the sentence to end without one. A
// current amount of 1,035,480 is more than twice the limit of 500,000 and gives `limit`; 510,000
// is not and gives `rate`. Some rows break off inside an echoed field, because `ECHO` has to
// remove an unclosed value too.
it.each<[kind: string | undefined, says: string, refusal: string]>([
  [
    'limit',
    '每分钟的用量上限，等也没用',
    `413: {"message":"Request too large for model \`a\` ${PER_MINUTE}, Requested 9100, please reduce your message size and try again. Need more tokens? Upgrade today"}`,
  ],
  [
    'limit',
    '每分钟的用量上限，等也没用',
    'OpenAI API error (429): {"message":"Request too large for gpt-5 on tokens per min (TPM): Limit 30000, Requested 42000. The input or output tokens must be reduced in order to run successfully."}',
  ],
  [
    'limit',
    '每分钟的用量上限，等也没用',
    '429: {"message":"Your account request reached organization TPM rate limit, current: 1035480, limit: 500000"}',
  ],
  [
    'rate',
    '等一会儿再试，',
    '429: {"message":"Your account request reached organization TPM rate limit, current: 510000, limit: 500000"}',
  ],
  [
    'rate',
    '要等 6 秒',
    `429: {"message":"Rate limit reached for model \`a\` ${PER_MINUTE}, Used 7000, Requested 1800. Please try again in 5.6s."}`,
  ],
  [
    'rate',
    '要等 1 秒',
    '429: {"message":"Your account reached max request per minute limit, rate limit: 3, please try again after 1 seconds"}',
  ],
  ['rate', '等一会儿再试（服务商说要等 9 秒）', gemini(10, 'Minute', '9s')],
  ['limit', '套餐不含这个模型', gemini(0, 'Day', '25.2s')],
  ['quota', '明天才恢复。', gemini(20, 'Day', '59.1s')],
  ['quota', '明天才恢复。', '429: {"message":"Rate limit exceeded: free-models-per-day. Add 10 credits"}'],
  [
    'quota',
    '明天才恢复（服务商说要等 17 分钟）',
    '429: {"message":"Rate limit reached on tokens per day (TPD): Limit 100000, Used 99336, Requested 1821. Please try again in 16m39.84s."}',
  ],
  [
    'quota',
    '2026-12-30 03:12:45 恢复',
    '429: {"code":"1308","message":"已达到 5 小时的使用上限。您的限额将在 2026-12-30 03:12:45 重置。"}',
  ],
  [
    'quota',
    '充值',
    `xai API error (403): 403 "Your newly created team doesn't have any credits yet. You can purchase credits"`,
  ],
  [
    'limit',
    '余额不够付这次请求',
    '402: {"message":"This request requires more credits, or fewer max_tokens. You requested up to 128000 tokens, but can only afford 4800.","code":402}',
  ],
  [
    'region',
    '国家或地区',
    'OpenAI API error (403): {"code":"unsupported_country_region_territory","message":"Country, region, or territory not supported"}',
  ],
  [
    'region',
    '国家或地区',
    '{"error":{"code":400,"message":"User location is not supported for the API use.","status":"FAILED_PRECONDITION"}}',
  ],
  [
    'region',
    '国家或地区',
    '403 {"error":{"message":"Access to Anthropic models is not allowed from unsupported countries, regions, or territories."}}',
  ],
  ['region', '多半', '403 {"type":"error","error":{"type":"forbidden","message":"Request not allowed"}}'],
  ['refused', '内容审核', '400 {"error":{"message":"Output blocked by content filtering policy"}}'],
  [
    'refused',
    '内容审核',
    'OpenAI API error (400): {"message":"Invalid prompt: your prompt was flagged as potentially violating our usage policy.","code":"invalid_prompt"}',
  ],
  ['refused', '内容审核', 'xai API error (403): 403 "Content violates usage guidelines. Team: a"'],
  ['refused', '内容审核', '400: {"code":"1301","message":"系统检测到输入或生成内容可能包含不安全或敏感内容"}'],
  ['refused', '内容审核', '403: {"message":"a/b requires moderation on A. Your input was flagged for \\"violence\\""}'],
  ['overflow', '上下文长度', '400: {"message":"Your request exceeded model token limit: 262144 (requested: 300000)"}'],
  [
    'overflow',
    '上下文长度',
    '400 {"error":{"message":"input length and `max_tokens` exceed context limit: 188240 + 21333 > 200000"}}',
  ],
  ['quota', '充值', '403: {"message":"Key limit exceeded (total limit). Manage it using your settings","code":403}'],
  ['overflow', '内容太大', '413 {"error":{"type":"request_too_large","message":"Request exceeds the maximum size"}}'],
  ['server', '太忙', '429: {"code":"1305","message":"该模型当前访问量过大，请您稍后再试"}'],
  [undefined, '', '400: {"message":"No such parameter"}'],
  // What the user or the model has written says nothing of the cause.
  [undefined, '', '422: {"detail":[{"msg":"Field required","input":"{\\"limit: 0\\": \\"context length, per day"}]}'],
  [undefined, '', '422: {"detail":[{"msg":"Field required","input":[{"content":"prompt is too long, per day'],
  ['server', '太忙', '400: {"error":{"message":"Failed to call a function.","failed_generation":"limit: 0 per day'],
])('tells %s (%s) from %j', (kind, says, errorMessage) => {
  // This has to run before the switch to English, as the expected pieces are Chinese.
  const failure = explainError(errorMessage, 'Zarize');
  expect([failure?.kind, failure?.message ?? '']).toEqual([kind, expect.stringContaining(says)]);
  // A request too large for the limit per minute reads much like an overflow, but must not be
  // taken for one here either.
  expect(isOverflow({ stopReason: 'error', errorMessage } as AssistantMessage)).toBe(kind === 'overflow');
  // Registered before the switch, so the language is restored even when the last expectation
  // fails; otherwise the next rows would get English messages.
  onTestFinished(() => setLang('zh'));
  setLang('en');
  // A Chinese character would mean a missing translation, and a brace a placeholder that was not
  // filled in.
  expect(explainError(errorMessage, '')?.message ?? '').not.toMatch(/[一-龥{}]/);
});
