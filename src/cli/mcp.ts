/*
 * Bridges an MCP client on standard input and output to the application over one shared Link.
 * takeCalls sees the input first: it answers well-formed tool calls itself and passes other
 * messages to the SDK server through a stream. A call without `_meta` on a paired link goes
 * straight to link.start; the rest go through callTool, which gets its link from getLink and pairs
 * it. The link and the client's name are module state, so `initialize` has to arrive before the
 * first pairing for that name to be used.
 */
import { PassThrough } from 'node:stream';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import {
  type CallToolRequest,
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';
import { type CallResult, isRecord, lineReader } from '../agent-socket/index.ts';
import { absolutize } from './calls.ts';
import { readToolsCache } from './files.ts';
import { Link } from './link.ts';
import { messageOf } from './output.ts';
import { CliError, t, VERSION } from './texts.ts';

const TRIES = 3;
/** Clients give up after a minute without news, and a card may wait for three. */
const HEARTBEAT = 15_000;

/** The connection that all requests share, or the attempt to make it. */
let attempt: { link: Promise<Link>; launch: boolean } | undefined;
/**
 * The link that `attempt` gave, for code that cannot wait for a promise. It may have closed since,
 * and callTool then still reads `revoked` from it.
 */
let current: Link | undefined;
/** The name that the client gives itself, by which the application knows who calls. */
let client = 'mcp-client';

/**
 * Requests that come together wait for one attempt. When a list without `launch` and a call with
 * it share a failed attempt, the list gets the error, while the call goes round again and may
 * start the application.
 */
async function getLink(launch: boolean): Promise<Link> {
  for (let tries = 1; tries <= TRIES; tries++) {
    attempt ??= { link: Link.open(launch), launch };
    const held = attempt;
    try {
      const link = await held.link;
      if (attempt === held) current = link;
      if (!link.closed) return link;
    } catch (error) {
      // Another caller may have set a new attempt during the wait, and that one must stay.
      if (attempt === held) attempt = undefined;
      if (!launch || held.launch || tries === TRIES) throw error;
    }
    if (attempt === held) attempt = current = undefined;
  }
  throw new CliError(t('和 Lumivane 的连接断了', 'The connection to Lumivane was lost'));
}

/** A closed application is started for the list only when it has never left one. */
async function listTools(): Promise<Tool[]> {
  const cached = readToolsCache().tools;
  // The list is requested without hello, so it never makes the user allow a pairing. A failed
  // connection or request gives the cached tools instead.
  const tools = await getLink(cached.length === 0)
    .then((link) => link.tools())
    .catch(() => cached);
  return tools.map(({ name, description, inputSchema, write = false, confirm = false }) => {
    const annotations = { readOnlyHint: !write, destructiveHint: confirm, openWorldHint: false };
    return { name, description, inputSchema, annotations } as Tool;
  });
}

const failure = (text: string): CallToolResult => ({ content: [{ type: 'text', text }], isError: true });

const toResult = ({ ok, content = [], error }: CallResult): CallToolResult =>
  ok ? { content } : failure(error || 'error');

async function callTool(tool: string, args: Record<string, unknown>, signal: AbortSignal) {
  // The first call after a revocation returns the application's words and drops the link. The next
  // one connects anew and has to pair without the forgotten token.
  const revoked = current?.revoked;
  if (revoked) {
    attempt = current = undefined;
    return failure(revoked);
  }
  try {
    const link = await getLink(true);
    await link.hello(client);
    return toResult(await link.call(tool, absolutize(tool, args), signal));
  } catch (error) {
    return failure(messageOf(error));
  }
}

function shutDown(): never {
  current?.destroy();
  process.exit(0);
}

type Params = CallToolRequest['params'];
type Notify = (notification: { method: 'notifications/progress'; params: Record<string, unknown> }) => void;

async function answerCall({ name, arguments: args = {}, _meta }: Params, signal: AbortSignal, notify: Notify) {
  const progressToken = _meta?.progressToken;
  let progress = 0;
  const beat = () => notify({ method: 'notifications/progress', params: { progressToken, progress: ++progress } });
  // Without a token there is nothing to report progress on, and clearInterval accepts undefined.
  const heartbeat = progressToken === undefined ? undefined : setInterval(beat, HEARTBEAT);
  return callTool(name, args, signal).finally(() => clearInterval(heartbeat));
}

interface Call {
  id: string | number;
  params: Params;
}

/**
 * What is turned down here, such as a call without an id or with a `task`, is left to the SDK
 * server.
 */
const isCall = (message: Record<string, unknown>): message is Record<string, unknown> & Call => {
  const { id, method, params } = message;
  return (
    method === 'tools/call' &&
    (typeof id === 'string' || typeof id === 'number') &&
    isRecord(params) &&
    typeof params.name === 'string' &&
    (params.arguments === undefined || isRecord(params.arguments)) &&
    params.task === undefined
  );
};

/** Answers proper calls itself: the library reads each message several times to check it. Gives the input with all else. */
function takeCalls(): PassThrough {
  const rest = new PassThrough();
  // Calls in progress by request id, for cancelling. A call removes its entry only while it is
  // still its own, as a client could use an id again.
  const running = new Map<unknown, { abort(): void }>();
  const send = (message: object) => void process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

  /** On a connection that stands, nothing but the call itself is left to do. */
  function answerOn(link: Link, { id, params: { name, arguments: given = {} } }: Call): void {
    let args: Record<string, unknown>;
    try {
      args = absolutize(name, given);
    } catch (error) {
      send({ id, result: failure(messageOf(error)) });
      return;
    }
    let isStopped = false;
    // The callback may use `call`, declared below, because start never ends a call before it
    // returns.
    const giveUp = link.start(name, args, (result) => {
      if (running.get(id) === call) running.delete(id);
      if (!isStopped) send({ id, result: toResult(result) });
    });
    const call = {
      abort() {
        // Comes first: giveUp runs the callback above at once, and a cancelled call gets no reply.
        isStopped = true;
        giveUp();
      },
    };
    running.set(id, call);
  }

  async function answer({ id, params }: Call): Promise<void> {
    const stop = new AbortController();
    running.set(id, stop);
    const result = await answerCall(params, stop.signal, send);
    if (running.get(id) === stop) running.delete(id);
    if (!stop.signal.aborted) send({ id, result });
  }
  const read = lineReader<never>((message: Record<string, unknown>) => {
    if (isCall(message)) {
      // `_meta` may carry a progress token, and only the longer way through answerCall has a
      // heartbeat.
      if (current?.isReady && message.params._meta === undefined) return answerOn(current, message);
      return void answer(message);
    }
    const params = isRecord(message.params) ? message.params : {};
    if (message.method === 'notifications/cancelled') running.get(params.requestId)?.abort();
    if (message.method === 'initialize' && isRecord(params.clientInfo))
      client = String(params.clientInfo.name || client);
    rest.write(`${JSON.stringify(message)}\n`);
  });
  process.stdin.on('data', (chunk) => {
    try {
      read(chunk);
    } catch {
      shutDown();
    }
  });
  return rest;
}

/** Serves the application's tools on standard input and output, until the input ends. */
export async function runMcp(): Promise<void> {
  Link.mcpMode = true;
  const { instructions } = readToolsCache();
  const server = new Server({ name: 'lumivane', version: VERSION }, { capabilities: { tools: {} }, instructions });
  server.setRequestHandler(ListToolsRequestSchema, async () => ({ tools: await listTools() }));
  server.setRequestHandler(CallToolRequestSchema, ({ params }, { signal, sendNotification }) =>
    answerCall(params, signal, sendNotification as Notify),
  );
  // Nothing ends the stream from takeCalls, so the end has to be noticed on standard input itself.
  process.stdin.on('end', shutDown).on('close', shutDown);
  server.onclose = shutDown;
  await server.connect(new StdioServerTransport(takeCalls()));
}
