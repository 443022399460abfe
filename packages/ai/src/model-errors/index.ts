import type { ModelFailure } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

const withoutSecrets = (text: string) => text.replace(/\b(sk-|xai-|gsk_|AIza|Bearer\s+)[\w.*-]{8,}/g, '$1***');

/** Fields in which a provider repeats what it was sent, or what the model wrote. */
const ECHO = /"(?:input|failed_generation|flagged_input)"\s*:\s*(?:"(?:[^"\\]|\\.)*"?|[^\s"][\s\S]*)/g;

/** An error's text without the words of the conversation, which say nothing of the cause. */
export const withoutEchoes = (text = ''): string => text.replace(ECHO, '');

/** The innermost `message` of an error body; gateways wrap the provider's body in one of their own. */
function messageIn(text: string): string {
  let body: unknown;
  try {
    body = JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  } catch {
    return text;
  }
  while (typeof body === 'object' && body !== null) {
    const { error, message, detail } = body as Record<string, unknown>;
    body = (typeof error === 'object' ? error : null) ?? message ?? error ?? detail;
  }
  return typeof body === 'string' && body.trim() ? messageIn(body) : text;
}

/** One plain line for the user from a provider's error text. */
export function cleanError(raw: string | undefined): string {
  const message = messageIn(raw?.replace(/; stack=[\s\S]*/, '') ?? '')
    .replace(/<(?:!doctype|html)[\s\S]*/i, (page) => /<title>([^<]*)/i.exec(page)?.[1] ?? '')
    .replace(/^(?:\w*Error: |Credential store \w+ failed(?: for [\w-]+)?: )+/, '');
  const line = withoutSecrets(message).replace(/\s+/g, ' ').trim();
  if (!line) return tx('模型请求失败');
  return line.length > 400 ? `${line.slice(0, 400)}…` : line;
}

interface Cause {
  kind: NonNullable<ModelFailure['kind']>;
  /** Matches the HTTP status. */
  status?: RegExp;
  words: RegExp | ((text: string) => boolean);
  say(kernel: string, text: string): string;
  inSettings?: boolean;
}

/** How long the text of an error asks to be left alone, in milliseconds. */
export function waitNamedIn(text = ''): number | undefined {
  const [, hours = 0, minutes = 0, count, unit] =
    /(?:retry|try again) (?:in|after) (?:(\d+)h)?(?:(\d+)m(?!s))?([\d.]*\d) ?(ms|s)/i.exec(text) ?? [];
  if (!count) return undefined;
  return (Number(hours) * 60 + Number(minutes)) * 60_000 + Number(count) * (unit!.toLowerCase() === 'ms' ? 1 : 1000);
}

/** Below `least` seconds it is kept back: some name a short wait for what returns in hours. */
function waitText(text: string, least = 1): string {
  const seconds = Math.ceil((waitNamedIn(text) ?? 0) / 1000);
  if (seconds < least) return '';
  return seconds <= 100
    ? tx('（服务商说要等 {n} 秒）', { n: seconds })
    : tx('（服务商说要等 {n} 分钟）', { n: Math.ceil(seconds / 60) });
}

function renewalText(text: string): string {
  const [time] = /\d{4}-\d\d-\d\d(?:T| at | )\d\d:\d\d(?::\d\d)?(?:Z| UTC)?/.exec(text) ?? [];
  return time ? tx('（服务商说 {time} 恢复）', { time }) : '';
}

const amountAfter = (word: string, text: string) =>
  Number(new RegExp(`\\b${word}:? ([\\d,]+)`, 'i').exec(text)?.[1]?.replaceAll(',', ''));

/** Fewer tokens than this are no answer. */
const LEAST_ANSWER = 1000;

/** The answer for which the account still has room, where a refusal names it that was asked for a longer one. */
export function answerWithin(refusal: string, asked: number): number | undefined {
  const [limit, requested] = [amountAfter('limit', refusal), amountAfter('requested', refusal)];
  const most = amountAfter('only afford', refusal) || (requested > limit ? limit - (requested - asked) : 0);
  // Balances and counts move a little meanwhile.
  return most >= LEAST_ANSWER && most < asked ? Math.floor(most * 0.95) : undefined;
}

/** Whether a request alone is more than the account may use in a minute. */
function neverFits(text: string): boolean {
  if (/request too large\b[\s\S]*(?:per.min|limit:? \d)/i.test(text)) return true;
  if (!/per.min|\bTPM\b/i.test(text)) return false;
  const limit = amountAfter('limit', text);
  // The current amount holds earlier requests too, and those were within the limit.
  return amountAfter('requested', text) > limit || amountAfter('current', text) > 2 * limit;
}

/**
 * The first that fits counts: an empty account, a filter and an overflow also come with the status of a rate limit, and
 * what no wait can cure may name a wait all the same.
 */
const CAUSES: Cause[] = [
  {
    kind: 'version',
    words:
      /(?:claude code|client|cli)\b.{0,120}(?:too old|outdated|out of date|version \d+\.\d+\.\d+ or (?:newer|later|higher))|requires a newer version/i,
    say: (k) => tx('{k}：服务端说客户端版本太旧。请更新 Lumivane 后重试', { k }),
    inSettings: true,
  },
  {
    kind: 'region',
    words:
      /unsupported_country|(?:country|region|territory|location)\b.{0,30} not (?:supported|allowed|available)|(?:not (?:available|supported|allowed|accessible)|unavailable) (?:in|from|for) (?:your|this|unsupported) (?:country|countries|region|location|territory)/i,
    say: (k) =>
      tx('{k}：服务商不向你网络所在的国家或地区提供服务。请换一家服务商的模型；如果人在支持的地区，请检查代理', { k }),
    inSettings: true,
  },
  {
    kind: 'region',
    words: /"forbidden"[\s\S]*request not allowed|^403 request not allowed/i,
    say: (k) =>
      tx(
        '{k}：服务商不接受从这里发出的请求，多半是因为它不向这个国家或地区提供服务。请检查代理，或换一家服务商的模型',
        { k },
      ),
    inSettings: true,
  },
  {
    kind: 'refused',
    words:
      /content_filter|finish_reason: sensitive|model refused to|stopped with: (?:safety|recitation|prohibited_content|blocklist|spii)|prompt blocked|data_?inspection_?failed|content exists risk|content filtering policy|invalid_prompt|flagged as potentially violating|violates? (?:our |the )?usage (?:guidelines|polic)|"code"\s*:\s*"?1301\b|requires moderation|new_sensitive|considered high risk|不安全或敏感内容/i,
    say: (k) => tx('{k}：模型或服务商的内容审核拒绝了这次请求。请换个说法，或换一个模型', { k }),
  },
  {
    kind: 'limit',
    words: /\blimit:? 0(?![.,]?\d)/i,
    say: (k) => tx('{k}：这个账号的套餐不含这个模型，等也没用。请换一个模型，或在服务商那里升级', { k }),
    inSettings: true,
  },
  {
    kind: 'limit',
    words: /fewer max_tokens|can only afford/i,
    say: (k) => tx('{k}：账号余额不够付这次请求可能的最高费用。请充值，或换一个便宜些的模型', { k }),
    inSettings: true,
  },
  {
    kind: 'quota',
    words:
      /per.?day\b|PerDay|\b[RT]PD\b|daily.{0,20}(?:limit|quota|allowance)|(?:今日|今天|当日|每日|每天).{0,12}(?:上限|额度|限额|次数)/i,
    say: (k, text) =>
      tx('{k}：这个账号今天的用量到上限了，几小时后或明天才恢复{wait}。现在要用，请换一个模型', {
        ...{ k, wait: waitText(text, 100) },
      }),
    inSettings: true,
  },
  {
    kind: 'limit',
    words: neverFits,
    say: (k) =>
      tx('{k}：这一次请求就超过了账号每分钟的用量上限，等也没用。请缩短内容、换一个模型，或在服务商那里升级', { k }),
    inSettings: true,
  },
  {
    kind: 'overflow',
    words:
      /context.(?:length|window|size|limit)|prompt (?:is )?too long|input token count.*exceeds|range of input length|model token limit|maximum prompt length|reduce the length of the messages|too (?:many images|much media)/i,
    say: (k) => tx('{k}：内容超出了这个模型的上下文长度。请缩短内容，或换一个上下文更长的模型', { k }),
  },
  {
    kind: 'overflow',
    status: /413/,
    words: /request(?:_| )too(?:_| )large/i,
    say: (k) => tx('{k}：内容太大，服务商不收。请缩短内容或减少图片', { k }),
  },
  {
    kind: 'quota',
    status: /402/,
    words:
      /insufficient.(?:quota|balance|credit)|credit balance|(?:exceeded your current quota|check your plan and billing)(?![\s\S]*retry in)|free tier .{0,40}exhausted|usage.limit|extra usage|key limit exceeded|arrearage|any credits|used all available credits|spending limit|limit will reset|余额不足|欠费|使用上限/i,
    say: (k, text) =>
      tx('{k}：这个账号的额度用完了。请到服务商那里充值或等额度恢复{renewal}，也可以在设置里换一个模型', {
        ...{ k, renewal: renewalText(text) },
      }),
    inSettings: true,
  },
  {
    kind: 'network',
    words: /connection error|fetch failed|ENOTFOUND|EAI_AGAIN|ECONNREFUSED|E(?:NET|HOST)UNREACH|ETIMEDOUT|timed out/i,
    say: (k) => tx('{k}：连不上模型服务。请检查网络或代理，然后重试', { k }),
  },
  {
    kind: 'auth',
    status: /401/,
    words:
      /(?:invalid|incorrect|no).(?:x-)?api.?key|api key (?:not valid|expired)|authentication_error|invalid_grant|oauth refresh failed|provider is not configured/i,
    say: (k) => tx('{k}：API key 不对，或者登录已失效。请在设置里重新填写或登录', { k }),
    inSettings: true,
  },
  {
    kind: 'rate',
    status: /429/,
    words: /rate.?limit|too many requests|RESOURCE_EXHAUSTED|requested \d+s retry delay|速率限制|请求频率/i,
    say: (k, text) =>
      tx('{k}：请求太频繁，被服务商限流了。请等一会儿再试{wait}，或换一个模型', { k, wait: waitText(text) }),
  },
  {
    kind: 'model',
    words: /model_not_found|model.{0,80}(?:does not exist|not found)|not_found_error.*model/i,
    say: (k) => tx('{k}：服务商没有这个模型，或者这个账号不能用它。请在设置里换一个模型', { k }),
    inSettings: true,
  },
  {
    kind: 'cut',
    words:
      /^terminated|other side closed|socket hang up|ECONNRESET|stream ended (?:without|before)|premature close|incomplete json segment|malformed server-sent|could not parse \w+ sse/i,
    say: (k) => tx('{k}：回复到一半连接断了。请重试', { k }),
  },
  {
    kind: 'server',
    status: /5\d\d/,
    words: /overloaded|server had an error|malformed_function_call|failed to call a function|访问量过大/i,
    say: (k) => tx('{k}：服务商那边出了故障或太忙。请稍后重试，或换一个模型', { k }),
  },
];

/**
 * Says what went wrong and what to do about it, when the provider's text is of a known kind. The kernel is the name of
 * the engine that met the error.
 */
export function explainError(text: string | undefined, kernel: string): ModelFailure | undefined {
  // What is said of a model on this computer is in our own words already, and no matter of provider or network.
  if (!text || /^(?:The local|Local) (?:model|engine) /.test(text)) return undefined;
  const whole = withoutSecrets(withoutEchoes(text)).slice(0, 20_000);
  const raw = withoutSecrets(text).slice(0, 2000);
  const status = /(?:^|error \(|"code":\s*)([45]\d\d)\b/.exec(whole.slice(0, 2000))?.[1] ?? '';
  const fits = ({ words }: Cause) => (typeof words === 'function' ? words(whole) : words.test(whole));
  const cause = CAUSES.find(fits) ?? CAUSES.find((cause) => cause.status?.test(status));
  if (!cause) return undefined;
  const failure: ModelFailure = { message: cause.say(kernel, whole), kind: cause.kind, raw };
  if (cause.inSettings) failure.action = { type: 'settings' };
  const required = cause.kind === 'version' && /(\d+\.\d+\.\d+) or (?:newer|later|higher)/i.exec(raw)?.[1];
  return required ? { ...failure, required } : failure;
}

const LASTING: ModelFailure['kind'][] = ['quota', 'limit', 'region', 'refused'];

/** Whether no wait cures it, or only one of hours. Many come with the status of a passing rate limit. */
export const isLasting = (text: string | undefined): boolean => LASTING.includes(explainError(text, '')?.kind);

const PASSING: ModelFailure['kind'][] = ['network', 'cut', 'server', 'rate'];

/** Whether the same request may succeed in a while, with nobody doing anything about it. */
export const isPassing = (text: string | undefined): boolean => PASSING.includes(explainError(text, '')?.kind);

/** The event that shows a failed request in a chat. `rewrite` may add to the message of an error of no known kind. */
export function aiErrorEvent(
  raw: string | undefined,
  kernel: string,
  rewrite: (message: string) => string = (message) => message,
): { type: 'error' } & ModelFailure {
  return { type: 'error', ...(explainError(raw, kernel) ?? { message: rewrite(cleanError(raw)) }) };
}
