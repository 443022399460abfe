import type { ModelFailure } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';

const withoutSecrets = (text: string) => text.replace(/\b(sk-|xai-|gsk_|AIza|Bearer\s+)[\w.*-]{8,}/g, '$1***');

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
  words: RegExp;
  say(kernel: string): string;
  inSettings?: boolean;
}

/** The first that fits counts: an empty account and an overflow also come with the status of a rate limit. */
const CAUSES: Cause[] = [
  {
    kind: 'version',
    words:
      /(?:claude code|client|cli)\b.{0,120}(?:too old|outdated|out of date|version \d+\.\d+\.\d+ or (?:newer|later|higher))|requires a newer version/i,
    say: (k) => tx('{k}：服务端说客户端版本太旧。请更新 Lumivane 后重试', { k }),
    inSettings: true,
  },
  {
    kind: 'refused',
    words:
      /content_filter|finish_reason: sensitive|model refused to|stopped with: (?:safety|recitation|prohibited_content|blocklist|spii)|prompt blocked|data_inspection_failed|content exists risk/i,
    say: (k) => tx('{k}：模型或服务商的内容审核拒绝了这次请求。请换个说法，或换一个模型', { k }),
  },
  {
    kind: 'overflow',
    status: /413/,
    words:
      /context.(?:length|window|size)|prompt (?:is )?too long|input token count.*exceeds|range of input length|request too large|too (?:many images|much media)/i,
    say: (k) => tx('{k}：内容超出了这个模型的上下文长度。请缩短内容，或换一个上下文更长的模型', { k }),
  },
  {
    kind: 'quota',
    status: /402/,
    words:
      /insufficient.(?:quota|balance|credit)|credit balance|(?:exceeded your current quota|check your plan and billing)(?![\s\S]*retry in)|free tier .{0,40}exhausted|usage.limit|extra usage|arrearage|余额不足|欠费/i,
    say: (k) => tx('{k}：这个账号的额度用完了。请到服务商那里充值或等额度恢复，也可以在设置里换一个模型', { k }),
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
    words: /rate.?limit|too many requests|RESOURCE_EXHAUSTED|requested \d+s retry delay/i,
    say: (k) => tx('{k}：请求太频繁，被服务商限流了。请等一会儿再试，或换一个模型', { k }),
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
    words: /overloaded|server had an error|malformed_function_call|failed to call a function/i,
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
  const raw = withoutSecrets(text).slice(0, 2000);
  const status = /(?:^|error \(|"code":\s*)([45]\d\d)\b/.exec(raw)?.[1] ?? '';
  const cause = CAUSES.find((cause) => cause.words.test(raw) || cause.status?.test(status));
  if (!cause) return undefined;
  const failure: ModelFailure = { message: cause.say(kernel), kind: cause.kind, raw };
  if (cause.inSettings) failure.action = { type: 'settings' };
  const required = cause.kind === 'version' && /(\d+\.\d+\.\d+) or (?:newer|later|higher)/i.exec(raw)?.[1];
  return required ? { ...failure, required } : failure;
}

/** The event that shows a failed request in a chat. `rewrite` may add to the message of an error of no known kind. */
export function aiErrorEvent(
  raw: string | undefined,
  kernel: string,
  rewrite: (message: string) => string = (message) => message,
): { type: 'error' } & ModelFailure {
  return { type: 'error', ...(explainError(raw, kernel) ?? { message: rewrite(cleanError(raw)) }) };
}
