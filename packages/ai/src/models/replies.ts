import type { AssistantMessage, AssistantMessageEvent, StreamOptions } from '@earendil-works/pi-ai';
import { isLasting } from '../model-errors/index.ts';
import { createPieceMender } from './pieces.ts';
import type { ChatModel } from './vendors.ts';

type FetchFunction = typeof fetch;

/** The library would ask again after each refusal with this status. */
async function withAdvice(response: Response): Promise<Response> {
  const { status, statusText, url } = response;
  const text = await response.text();
  const headers = new Headers(response.headers);
  if (isLasting(`${status}: ${text}`)) headers.set('x-should-retry', 'false');
  return Object.defineProperty(new Response(text, { status, statusText, headers }), 'url', { value: url });
}

/**
 * A fetch for event streams. Some gateways refuse with status 200, by a page or by JSON: then that is what the reading
 * fails with.
 */
export function streamFetch(inner: FetchFunction = fetch) {
  let latest: Uint8Array[] = [];

  function reader(): TransformStream<Uint8Array, Uint8Array> {
    const decoder = new TextDecoder();
    let beginning = '';
    /** What may be a refusal, until the first letter of an event shows that it is none. */
    let held: Uint8Array[] | undefined = [];
    return new TransformStream({
      transform(chunk, controller) {
        latest = [...latest.slice(-1), chunk];
        if (!held) return controller.enqueue(chunk);
        held.push(chunk);
        beginning += decoder.decode(chunk, { stream: true });
        if (!/^\s*[^\s<{]/.test(beginning)) return;
        for (const each of held) controller.enqueue(each);
        held = undefined;
      },
      flush(controller) {
        if (/^\s*(?:<|\{[\s\S]*"error"\s*:\s*(?!null))/.test(beginning) && held)
          controller.error(new Error(beginning.slice(0, 10_000)));
        else for (const each of held ?? []) controller.enqueue(each);
      },
    });
  }

  return {
    async fetch(...request: Parameters<FetchFunction>): Promise<Response> {
      latest = [];
      const response = await inner(...request);
      if (response.status === 429) return withAdvice(response);
      if (response.status !== 200 || !response.body) return response;
      const { status, statusText, headers, url } = response;
      const read = new Response(response.body.pipeThrough(reader()), { status, statusText, headers });
      return Object.defineProperty(read, 'url', { value: url });
    },
    /** Whether the server has said that the stream is over. */
    isDone: (): boolean => /^data: ?\[DONE\]/m.test(latest.map((chunk) => new TextDecoder().decode(chunk)).join('')),
  };
}

/** Whether a server says why a reply ended. Some never do. */
const givesReasons = new Map<string, boolean>();

function isWhole({ content }: AssistantMessage, isDone: boolean): boolean {
  const calls = content.filter((block) => block.type === 'toolCall');
  const hasArguments = calls.every(
    (call) => !call.argumentsError && (isDone || Object.keys(call.arguments).length > 0),
  );
  return hasArguments && (calls.length > 0 || content.some((block) => block.type === 'text' && block.text.trim()));
}

/** Some models write `null` where a tool takes nothing. */
function mendCalls({ content }: AssistantMessage): void {
  for (const block of content)
    if (block.type === 'toolCall' && /\n\s*null\s*$/.test(block.argumentsError ?? '')) delete block.argumentsError;
}

/** Sends a request, and takes a reply for whole that ends without a reason, where that is the server's way. */
export async function* readReply<Options extends StreamOptions>(
  model: ChatModel,
  options: Options | undefined,
  send: (options: Options) => AsyncIterable<AssistantMessageEvent>,
): AsyncGenerator<AssistantMessageEvent> {
  const server = `${model.baseUrl} ${model.id}`;
  const stream = streamFetch(options?.fetch);

  function isOver(reply: AssistantMessage): boolean {
    if (!/ended without (?:a )?finish.reason/.test(reply.errorMessage ?? '') || givesReasons.get(server)) return false;
    const isDone = stream.isDone();
    // A connection may also break between two events. Twice in a row, that is how this server ends.
    const isUsual = isDone || givesReasons.has(server);
    givesReasons.set(server, false);
    return isUsual && isWhole(reply, isDone);
  }

  const { mendPiece, hasParted } = createPieceMender();
  function mend(reply: AssistantMessage): void {
    mendCalls(reply);
    // It names the field in which thoughts are sent back. A server that has none may refuse that.
    if (hasParted()) for (const block of reply.content) if (block.type === 'thinking') delete block.thinkingSignature;
  }
  const asked = {
    ...options,
    fetch: stream.fetch,
    onProviderStreamEvent(event: unknown, from: ChatModel) {
      mendPiece(event);
      return options?.onProviderStreamEvent?.(event, from);
    },
  };
  for await (const event of send(asked as Options)) {
    if (event.type === 'done' && event.message.rawStopReason) givesReasons.set(server, true);
    if (event.type === 'done') mend(event.message);
    if (event.type === 'error') mend(event.error);
    if (event.type !== 'error' || !isOver(event.error)) yield event;
    else {
      const reason = event.error.content.some((block) => block.type === 'toolCall') ? 'toolUse' : 'stop';
      const { errorMessage: _, ...reply } = event.error;
      yield { type: 'done', reason, message: { ...reply, stopReason: reason } };
    }
  }
}
