import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { messagesWire } from './fake-messages.ts';
import { responsesWire } from './fake-responses.ts';
import { refusalOf } from './vendor-rules.ts';

export interface WireMessage {
  role: string;
  content: string | { type: string; text?: string; image_url?: { url: string } }[] | null;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
  tool_call_id?: string;
}

export interface ModelRequest {
  /** In the chat completions format, into which a request in any other is translated. */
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
  /** In place of a proper end: say nothing more, break the connection, close it as if all were well, or give no reason. */
  end?: 'stall' | 'drop' | 'cut' | 'unexplained';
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

/** A stretch of a reply. Of a call it is a stretch of its arguments. */
export type Piece =
  | { type: 'text'; text: string }
  | { type: 'thinking'; text: string }
  | { type: 'call'; text: string; index: number; id: string; name: string; isFirst: boolean };

/** One format in which a model is asked and answers. */
export interface Wire {
  read(sent: Record<string, unknown>): ModelRequest['body'];
  overflow: NonNullable<Reply['error']>;
  error(error: NonNullable<Reply['error']>): object;
  /** The event of an error that this format tells inside a stream. */
  refusal?(error: NonNullable<Reply['error']>): string | undefined;
  /** The texts of one reply's event stream. */
  stream(
    model: string,
    usage: Required<NonNullable<Reply['usage']>>,
  ): { start: string; piece(piece: Piece): string; end(finish: NonNullable<Reply['finish']>): string };
}

const chatWire: Wire = {
  read: (sent) => sent as ModelRequest['body'],
  overflow: {
    status: 400,
    code: 'context_length_exceeded',
    message: "This model's maximum context length is 128000 tokens. However, your messages resulted in 190000 tokens.",
  },
  error: ({ message, code }) => ({ error: { message, code } }),
  stream(model, { input, output, cached }) {
    const chunk = (fields: object) => `data: ${JSON.stringify({ id: 'reply', model, ...fields })}\n\n`;
    const choice = (delta: object, finish_reason?: string) => chunk({ choices: [{ index: 0, delta, finish_reason }] });
    const usage = {
      prompt_tokens: input + cached,
      completion_tokens: output,
      prompt_tokens_details: { cached_tokens: cached },
    };
    return {
      start: choice({ role: 'assistant' }),
      piece(piece) {
        if (piece.type !== 'call')
          return choice({ [piece.type === 'text' ? 'content' : 'reasoning_content']: piece.text });
        const { index, id, name, text, isFirst } = piece;
        const call = isFirst
          ? { index, id, type: 'function', function: { name, arguments: text } }
          : { index, function: { arguments: text } };
        return choice({ tool_calls: [call] });
      },
      end: (finish) => `${choice({}, finish)}${chunk({ choices: [], usage })}data: [DONE]\n\n`,
    };
  },
};

const wireOf = (path = ''): Wire =>
  path.startsWith('/v1/messages') ? messagesWire : path.startsWith('/v1/responses') ? responsesWire : chatWire;

let callCount = 0;

function* piecesOf({ thinking = [], text = [], tools = [] }: Reply): Generator<Piece | PromiseLike<unknown>> {
  for (const piece of [thinking].flat()) yield { type: 'thinking', text: piece };
  for (const piece of [text].flat()) yield typeof piece === 'string' ? { type: 'text', text: piece } : piece;
  for (const [index, { name, args = {}, id = `call_${++callCount}`, holds }] of tools.entries()) {
    const written = typeof args === 'string' ? args : JSON.stringify(args);
    const cuts = holds
      ? Object.entries(holds).map(([text, hold]) => ({ at: written.indexOf(text) + text.length, hold }))
      : [{ at: Math.ceil(written.length / 2), hold: undefined }];
    const call = { type: 'call', index, id, name } as const;
    yield { ...call, isFirst: true, text: written.slice(0, cuts[0]!.at) };
    for (const [place, { at, hold }] of cuts.entries()) {
      if (hold) yield hold;
      yield { ...call, isFirst: false, text: written.slice(at, cuts[place + 1]?.at) };
    }
  }
}

async function send(wire: Wire, reply: Reply, { body }: ModelRequest, response: ServerResponse): Promise<void> {
  await reply.after;
  const error = reply.overflow ? wire.overflow : reply.error;
  const refusal = error && wire.refusal?.(error);
  if (refusal) return void response.writeHead(200, { 'content-type': 'text/event-stream' }).end(refusal);
  if (error) {
    response.writeHead(error.status, { 'content-type': 'application/json', ...error.headers });
    response.end(JSON.stringify(wire.error({ ...error, message: error.message ?? response.statusMessage })));
    return;
  }
  const tokens = (sent: unknown) => Math.ceil(JSON.stringify(sent).length / 4);
  const { input = tokens(body.messages), output = tokens([reply.text, reply.tools]), cached = 0 } = reply.usage ?? {};
  const stream = wire.stream(body.model, { input, output, cached });
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const write = (text: string) => new Promise((written) => response.write(text, written));
  await write(stream.start);
  for (const piece of piecesOf(reply)) {
    if (response.destroyed) return;
    await ('then' in piece ? piece : write(stream.piece(piece)));
    if (reply.pace) await sleep(reply.pace);
  }
  if (reply.end === 'stall') return;
  if (reply.end === 'cut') return void response.end();
  if (reply.end === 'drop') {
    // A client discards what it has not read when the connection breaks.
    await sleep(30);
    return void response.destroy();
  }
  const end = stream.end(reply.finish ?? (reply.tools?.length ? 'tool_calls' : 'stop'));
  response.end(reply.end === 'unexplained' ? end.replace(/"finish_reason":"\w+"/, '"finish_reason":null') : end);
}

export type FakeModel = Awaited<ReturnType<typeof startFakeModel>>;

/**
 * A model on loopback that says what the test tells it to: first what was queued with `reply`, then `standing`.
 * A request for which nothing is scripted is refused with status 400, as is one that some vendor would not take.
 */
export async function startFakeModel(standing?: Scripted) {
  const queue: Scripted[] = [];
  const requests: ModelRequest[] = [];
  let title = '';

  const server = createServer(async (incoming, response) => {
    if (incoming.method !== 'POST') return void response.writeHead(404).end();
    try {
      const wire = wireOf(incoming.url);
      const body = wire.read((await json(incoming)) as Record<string, unknown>);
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
      const refusal = wire === chatWire && refusalOf(body);
      if (refusal) return await send(wire, { error: { status: 400, message: refusal } }, request, response);
      // A conversation asks for its title at a moment that no test foresees.
      if (request.last.startsWith('<user>\n')) return await send(wire, { text: title }, request, response);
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
      await send(wire, reply, request, response);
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
    /** With these Claude Code takes it. Its tools are `Bash` {command}, `Write` {file_path, content} and so on. */
    claudeEnv: {
      ANTHROPIC_BASE_URL: new URL(url).origin,
      ANTHROPIC_API_KEY: 'made-up-key',
      CLAUDE_CODE_MAX_RETRIES: '1',
    },
    requests,
    /** Queues one reply for each of the next requests. */
    reply: (...replies: Scripted[]): void => void queue.push(...replies),
    /** Sets what is answered whenever the queue is empty; without a script, nothing is. */
    always(script: Scripted | undefined): void {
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
