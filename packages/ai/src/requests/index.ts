// What some provider would refuse in a request, and in every later one of the same conversation.
import type { AssistantMessageEvent, StreamOptions, TranscriptContext } from '@earendil-works/pi-ai';
import { isRecord } from '@lumivane/core/formats';
import { mt } from '@lumivane/core/i18n';
import { answerWithin } from '../model-errors/index.ts';
import { declaredSchema } from '../tool-schema/index.ts';

/** Vendors and models for which user and assistant must take turns, a tool's results counting as the user's. */
const IN_TURNS = /hunyuan|gemma|mi[sx]tral|ministral|magistral|devstral|codestral|pixtral|voxtral/i;
/** OpenAI's answer to organisations that it doesn't know. */
const NO_SUMMARIES = /must be verified to generate reasoning summar/i;

type Json = Record<string, unknown>;

const partsOf = (content: unknown): unknown[] =>
  Array.isArray(content) ? content : [{ type: 'text', text: String(content ?? '') }];

const joined = (one: unknown, other: unknown): unknown =>
  typeof one === 'string' && typeof other === 'string' ? `${one}\n\n${other}` : [...partsOf(one), ...partsOf(other)];

/** What the model says before a user who speaks right after a result. The library shows a result's pictures so. */
const between = ({ content }: Json): string =>
  /^Attached image\(s\) from tool result/.test(Object(partsOf(content)[0]).text)
    ? mt('（下面看图片）', '(Now the picture)')
    : mt('（被打断了）', '(Interrupted)');

/** A turn that was stopped leaves a result or a question without an answer. */
function inTurns(messages: readonly Json[]): Json[] {
  const sent: Json[] = [];
  for (const message of messages) {
    const before = sent.at(-1);
    if (message.role === 'user' && before?.role === 'user')
      sent[sent.length - 1] = { ...before, content: joined(before.content, message.content) };
    else if (message.role === 'user' && before?.role === 'tool')
      sent.push({ role: 'assistant', content: between(message) }, message);
    else sent.push(message);
  }
  return sent;
}

const ACCEPTED_NAME = /^[a-z_][\w-]{0,63}$/i;
/** Where the formats keep a call or its result. */
const WITHIN = ['function', 'functionCall', 'functionResponse'];
const LISTS = ['messages', 'input', 'contents', 'tool_calls', 'toolCalls', 'content', 'parts'];

/**
 * Models sometimes call a tool by a name that they made up. Its call stays in the conversation, and a name that no tool
 * may have would be refused in each later request. The same object where all names are in order.
 */
function withTrueNames(part: Json): Json {
  const mended: Json = {};
  const { name } = part;
  if (typeof name === 'string' && !ACCEPTED_NAME.test(name))
    mended.name = `_${name}`.replace(/[^\w-]/g, '_').slice(0, 64);
  for (const key of WITHIN) {
    const inner = part[key];
    const named = isRecord(inner) ? withTrueNames(inner) : inner;
    if (named !== inner) mended[key] = named;
  }
  for (const key of LISTS) {
    const list = part[key];
    if (!Array.isArray(list)) continue;
    const items = list.map((item) => (isRecord(item) ? withTrueNames(item) : item));
    if (items.some((item, at) => item !== list[at])) mended[key] = items;
  }
  return Object.keys(mended).length > 0 ? { ...part, ...mended } : part;
}

/**
 * A request's body as its model takes it, whatever was left in the conversation; the same one where nothing is amiss.
 * The vendor's name or host counts too, since some serve other makers' models by their own rules.
 */
export function fitBody(sent: unknown, vendor: string, { summaries = true } = {}): unknown {
  if (!isRecord(sent)) return sent;
  const body = withTrueNames(sent);
  const { model, messages, reasoning } = body;
  if (IN_TURNS.test(`${vendor} ${model}`) && Array.isArray(messages)) return { ...body, messages: inTurns(messages) };
  if (summaries || !isRecord(reasoning)) return body;
  const { summary: _, ...silent } = reasoning;
  return { ...body, reasoning: silent };
}

const ANSWER_FIELDS = ['max_tokens', 'max_completion_tokens', 'max_output_tokens'];

/** The request again, for an answer that the account can pay; nothing where that was not what it was refused for. */
export function withShorterAnswer(body: unknown, refusal = ''): Json | undefined {
  const [field] = isRecord(body) ? ANSWER_FIELDS.filter((name) => typeof body[name] === 'number') : [];
  const most = field && answerWithin(refusal, Number((body as Json)[field]));
  return most ? { ...(body as Json), [field]: most } : undefined;
}

export const refusesSummaries = (error: string | undefined): boolean => NO_SUMMARIES.test(error ?? '');

const fitTools = ({ messages, ...context }: TranscriptContext): TranscriptContext => ({
  ...context,
  messages: messages.map((message) =>
    message.role === 'system' && message.toolsAdded
      ? {
          ...message,
          toolsAdded: message.toolsAdded.map((tool) => ({ ...tool, parameters: declaredSchema(tool.parameters) })),
        }
      : message,
  ),
});

/** The keys whose owners get no summaries of the model's thoughts. */
const unverified = new Set<string | undefined>();

/** Sends a request in a form that its provider takes. Calls are still held against the tools' own schemas. */
export async function* sendFitting<Options extends StreamOptions>(
  context: TranscriptContext,
  options: Options | undefined,
  send: (context: TranscriptContext, options: Options) => AsyncIterable<AssistantMessageEvent>,
): AsyncGenerator<AssistantMessageEvent> {
  const key = options?.apiKey;
  const fitting = fitTools(context);
  let sent: unknown;
  let shorter: Json | undefined;
  for (;;) {
    const summaries = !unverified.has(key);
    const asked: StreamOptions = {
      ...options,
      async onPayload(body, model) {
        sent = shorter ?? fitBody((await options?.onPayload?.(body, model)) ?? body, model.provider, { summaries });
        return sent;
      },
    };
    let isRefused = false;
    for await (const event of send(fitting, asked as Options)) {
      if (event.type === 'error') {
        const { errorMessage } = event.error;
        const isUnverified = summaries && refusesSummaries(errorMessage);
        if (isUnverified) unverified.add(key);
        const affordable = shorter ? undefined : withShorterAnswer(sent, errorMessage);
        shorter ??= affordable;
        isRefused = isUnverified || affordable !== undefined;
      }
      if (isRefused) break;
      yield event;
    }
    if (!isRefused) return;
  }
}
