/*
 * Cuts a request body into fingerprinted parts and tells how far it still agrees with the previous
 * one. Bodies of several providers are brought into one order: settings, system prompt, tools,
 * messages. Comparison then walks both lists from the front and stops at the first part that
 * differs, so the order of the parts decides the outcome.
 */
import { hashText, IMAGE_TOKENS, type PrefixDelta, roughTokens } from '../messages/index.ts';

// biome-ignore lint/suspicious/noExplicitAny: request bodies of every provider's own making.
type Wire = any;

export interface RequestPart {
  path: string;
  /** Fingerprint. */
  h: string;
  tok: number;
  /** Role and tool of a message. */
  r?: string;
  tn?: string;
}

const SETTINGS = ['model', 'thinking', 'reasoning', 'reasoning_effort', 'output_config', 'tool_choice', 'temperature'];
const NESTED_SETTINGS = ['thinkingConfig', 'toolConfig', 'temperature'];
const LONG_BASE64 = /^(?:data:[^,]{1,60},)?[\w+/]{2000}/;
const LONG_RUN = /[\w+/]{2000}/;

function partOf(path: string, value: unknown): RequestPart {
  let images = 0;
  // `JSON.stringify(undefined)` gives no string, so a missing value is fingerprinted as null.
  let json = JSON.stringify(value ?? null);
  // Looking at each value takes ten times as long, and most parts hold neither.
  if (json.includes('"cache_control"') || (json.length > 2000 && LONG_RUN.test(json)))
    json = JSON.stringify(value, (key, item) => {
      // The cache's own marker moves to the end with every request.
      if (key === 'cache_control') return undefined;
      if (typeof item !== 'string' || !LONG_BASE64.test(item)) return item;
      images++;
      // Length and last 64 characters stand in for the data, so a string of 50000 shrinks to 70.
      // Its tokens are counted by `IMAGE_TOKENS` instead of by its length.
      return `${item.length}:${item.slice(-64)}`;
    });
  return { path, h: hashText(json), tok: roughTokens(json) + images * IMAGE_TOKENS };
}

const listOf = (value: unknown): Wire[] => (Array.isArray(value) ? value : []);

/** The role of a message of any provider, and the first tool that it calls or answers. */
export function messageRole(message: Wire, idToName: Map<string, string>): Pick<RequestPart, 'r' | 'tn'> {
  const call = (id: string | undefined, name: string) => {
    if (id) idToName.set(id, name);
    return name;
  };
  const toolOf = (item: Wire): string | undefined => {
    if (item?.type === 'function_call') return call(item.call_id, item.name);
    if (item?.type === 'tool_use') return call(item.id, item.name);
    if (item?.toolUse) return call(item.toolUse.toolUseId, item.toolUse.name);
    // An answer may carry just the id of its call. The name is found because messages are read in
    // order and the call has registered it before.
    const answered = item?.tool_call_id ?? item?.call_id ?? item?.tool_use_id ?? item?.toolResult?.toolUseId;
    return idToName.get(answered) ?? (item?.functionCall ?? item?.functionResponse)?.name;
  };
  // Every call is visited, though one name is reported, so that later answers to the others find
  // theirs too.
  const tools = [
    ...listOf(message?.tool_calls).map((each) => call(each.id, each.function?.name ?? each.name)),
    ...[message, ...listOf(message?.content ?? message?.parts)].map(toolOf),
  ];
  const role = message?.role ?? message?.type;
  const tool = tools.find(Boolean);
  return { ...(role && { r: role }), ...(tool && { tn: tool }) };
}

/** A request body in the order in which providers cache it. */
export function requestParts(body: Wire, idToName = new Map<string, string>()): RequestPart[] {
  const key = ['messages', 'input', 'contents'].find((name) => Array.isArray(body?.[name])) ?? 'messages';
  let messages = listOf(body?.[key]);
  let system = body?.system ?? body?.instructions ?? body?.config?.systemInstruction;
  // A system prompt sent as first message becomes the `system` part, and the message after it is
  // then numbered 0.
  if (system === undefined && ['system', 'developer'].includes(messages[0]?.role)) [system, ...messages] = messages;
  // Each setting has a fixed place, and a missing one turns into null there.
  const settings = [SETTINGS.map((name) => body?.[name]), NESTED_SETTINGS.map((name) => body?.config?.[name])];
  const tools = listOf(body?.tools ?? body?.config?.tools ?? body?.toolConfig?.tools);
  return [
    partOf('cfg', settings),
    partOf('system', system),
    ...tools.map((tool, i) => partOf(`tools[${i}]`, tool)),
    ...messages.map((message, i) => ({ ...partOf(`${key}[${i}]`, message), ...messageRole(message, idToName) })),
  ];
}

/**
 * If three parts are followed by a fourth, the result is `append`, and `add` and `tail` both hold
 * the fourth's tokens. If the second of three changes, `f` is its path, `i` is 1, `add` is 0 and
 * `tail` sums the last two.
 */
export function prefixDelta(previous: RequestPart[] | undefined, parts: RequestPart[]): PrefixDelta {
  const tokensFrom = (start: number) => parts.slice(start).reduce((sum, part) => sum + part.tok, 0);
  const n = parts.length;
  if (!previous?.length) return { f: 'first', n, add: tokensFrom(0), tail: tokensFrom(0) };

  const shared = Math.min(previous.length, n);
  let i = 0;
  while (i < shared && parts[i].path === previous[i].path && parts[i].h === previous[i].h) i++;
  const sizes = { n, add: tokensFrom(previous.length), tail: tokensFrom(i) };
  if (i === previous.length) return { f: i === n ? 'same' : 'append', ...sizes };
  // When parts were dropped from the end, `parts[i]` doesn't exist, and role and tool come from
  // the first dropped one.
  const { path, r, tn } = parts[i] ?? previous[i];
  return { f: i === n ? 'removed' : path, i, ...(r && { r }), ...(tn && { tn }), ...sizes };
}
