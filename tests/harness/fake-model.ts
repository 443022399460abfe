import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';

export interface WireMessage {
  role: string;
  content: string | { type: string; text?: string; image_url?: { url: string } }[] | null;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
  tool_call_id?: string;
}

export interface ModelRequest {
  /** As it was sent, in the chat completions format. */
  body: { model: string; messages: WireMessage[]; tools?: { function: { name: string } }[]; [field: string]: unknown };
  headers: IncomingHttpHeaders;
  /** The texts of all system messages. */
  system: string;
  /** The text of the last message, be it the user's or a tool's result. */
  last: string;
  /** The names of the declared tools. */
  tools: string[];
  /** The client hung up before the reply was complete. */
  aborted: boolean;
}

/** The parts of a reply are sent in the order of these fields. */
export interface Reply {
  /** Nothing is sent, not even the status, before this settles: see `gate`. */
  after?: PromiseLike<unknown>;
  /** An HTTP error in place of a reply. */
  error?: { status: number; message?: string; code?: string; headers?: Record<string, string> };
  /** The error of a request that exceeds the context window. */
  overflow?: boolean;
  thinking?: string | string[];
  /** A list is sent piece by piece; a promise in it holds back all that follows. */
  text?: string | (string | PromiseLike<unknown>)[];
  /** `args` given as text are sent as they are, so they may be malformed. `holds` keep back what follows a text in them. */
  tools?: { name: string; args?: object | string; id?: string; holds?: Record<string, PromiseLike<unknown>> }[];
  /** In place of a proper end: say nothing more, break the connection, or close it as if all were well. */
  end?: 'stall' | 'drop' | 'cut';
  finish?: 'stop' | 'length' | 'tool_calls' | 'content_filter';
  /** By default a token for every four characters. `input` does not include `cached`. */
  usage?: { input?: number; output?: number; cached?: number };
  /** Milliseconds between pieces. */
  pace?: number;
}

/** A text alone is a reply of that text. */
export type Scripted = string | Reply | ((request: ModelRequest) => string | Reply | Promise<string | Reply>);

/** Holds a reply back, as its `after` or as a piece of its text, until it is opened. */
export function gate(): Promise<void> & { open(): void } {
  const { promise, resolve } = Promise.withResolvers<void>();
  return Object.assign(promise, { open: () => resolve() });
}

export const textOf = ({ content }: WireMessage): string =>
  typeof content === 'string' ? content : (content ?? []).map((part) => part.text ?? '').join('');

const OVERFLOW = {
  status: 400,
  code: 'context_length_exceeded',
  message: "This model's maximum context length is 128000 tokens. However, your messages resulted in 190000 tokens.",
};

let callCount = 0;

function* deltasOf({ thinking = [], text = [], tools = [] }: Reply): Generator<object | PromiseLike<unknown>> {
  for (const piece of [thinking].flat()) yield { reasoning_content: piece };
  for (const piece of [text].flat()) yield typeof piece === 'string' ? { content: piece } : piece;
  for (const [index, { name, args = {}, id = `call_${++callCount}`, holds }] of tools.entries()) {
    const written = typeof args === 'string' ? args : JSON.stringify(args);
    const cuts = holds
      ? Object.entries(holds).map(([text, hold]) => ({ at: written.indexOf(text) + text.length, hold }))
      : [{ at: Math.ceil(written.length / 2), hold: undefined }];
    yield {
      tool_calls: [{ index, id, type: 'function', function: { name, arguments: written.slice(0, cuts[0]!.at) } }],
    };
    for (const [place, { at, hold }] of cuts.entries()) {
      if (hold) yield hold;
      yield { tool_calls: [{ index, function: { arguments: written.slice(at, cuts[place + 1]?.at) } }] };
    }
  }
}

async function send(reply: Reply, { body }: ModelRequest, response: ServerResponse): Promise<void> {
  await reply.after;
  const error: Reply['error'] = reply.overflow ? OVERFLOW : reply.error;
  if (error) {
    response.writeHead(error.status, { 'content-type': 'application/json', ...error.headers });
    response.end(JSON.stringify({ error: { message: error.message ?? response.statusMessage, code: error.code } }));
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const write = (chunk: object) =>
    new Promise((written) =>
      response.write(`data: ${JSON.stringify({ id: 'reply', model: body.model, ...chunk })}\n\n`, written),
    );
  await write({ choices: [{ index: 0, delta: { role: 'assistant' } }] });
  for (const delta of deltasOf(reply)) {
    if (response.destroyed) return;
    await ('then' in delta ? delta : write({ choices: [{ index: 0, delta }] }));
    if (reply.pace) await sleep(reply.pace);
  }
  if (reply.end === 'stall') return;
  if (reply.end === 'cut') return void response.end();
  if (reply.end === 'drop') {
    // A client discards what it has not read when the connection breaks.
    await sleep(30);
    return void response.destroy();
  }
  const tokens = (sent: unknown) => Math.ceil(JSON.stringify(sent).length / 4);
  const { input = tokens(body.messages), output = tokens([reply.text, reply.tools]), cached = 0 } = reply.usage ?? {};
  const finish = reply.finish ?? (reply.tools?.length ? 'tool_calls' : 'stop');
  await write({ choices: [{ index: 0, delta: {}, finish_reason: finish }] });
  await write({
    choices: [],
    usage: {
      prompt_tokens: input + cached,
      completion_tokens: output,
      prompt_tokens_details: { cached_tokens: cached },
    },
  });
  response.end('data: [DONE]\n\n');
}

export type FakeModel = Awaited<ReturnType<typeof startFakeModel>>;

/**
 * A model on loopback that says what the test tells it to: first what was queued with `reply`, then `standing`.
 * A request for which nothing is scripted is refused with status 400.
 */
export async function startFakeModel(standing?: Scripted) {
  const queue: Scripted[] = [];
  const requests: ModelRequest[] = [];
  let title = '';

  const server = createServer(async (incoming, response) => {
    if (incoming.method !== 'POST') return void response.writeHead(404).end();
    try {
      const body = (await json(incoming)) as ModelRequest['body'];
      const request: ModelRequest = {
        body,
        headers: incoming.headers,
        system: body.messages
          .filter(({ role }) => role === 'system' || role === 'developer')
          .map(textOf)
          .join('\n'),
        last: body.messages.slice(-1).map(textOf).join(''),
        tools: body.tools?.map((tool) => tool.function.name) ?? [],
        aborted: false,
      };
      // A conversation asks for its title at a moment that no test foresees.
      if (request.last.startsWith('<user>\n')) return await send({ text: title }, request, response);
      const script = queue.shift() ?? standing ?? { error: { status: 400, message: 'No reply is scripted' } };
      let dropped = false;
      response.on('close', () => {
        request.aborted = !response.writableEnded && !dropped;
      });
      requests.push(request);
      server.emit('recorded');
      const scripted = typeof script === 'function' ? await script(request) : script;
      const reply = typeof scripted === 'string' ? { text: scripted } : scripted;
      dropped = reply.end === 'drop';
      await send(reply, request, response);
    } catch (error) {
      if (response.headersSent) response.destroy();
      else response.writeHead(400).end(JSON.stringify({ error: { message: `The script failed: ${error}` } }));
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;

  async function close(): Promise<void> {
    server.closeAllConnections();
    await new Promise((closed) => server.close(closed));
  }

  return {
    url,
    /** With these variables the application takes this model for every role. `KQ_MOCK_REASONING` lets it reason. */
    env: { KQ_MOCK_AI_URL: url, KQ_MOCK_AI_KEY: 'made-up-key' },
    requests,
    /** Queues one reply for each of the next requests. */
    reply: (...replies: Scripted[]): void => void queue.push(...replies),
    /** Sets what is answered whenever the queue is empty. */
    always(script: Scripted): void {
      standing = script;
    },
    /** Sets the title that conversations get. Requests for one are not recorded; without it they keep their first words. */
    titles(text: string): void {
      title = text;
    },
    /** Waits for the request with this index, counted from 0. */
    async request(index: number): Promise<ModelRequest> {
      while (requests.length <= index) await once(server, 'recorded');
      return requests[index] as ModelRequest;
    },
    close,
    [Symbol.asyncDispose]: close,
  };
}
