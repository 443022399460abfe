// All that needs the client library, which is loaded with the first connection.

import { setTimeout as sleep } from 'node:timers/promises';
import type { McpResult, McpTool } from '@lumivane/ai/mcp-tools';
import { mt, tx } from '@lumivane/core/i18n';
import { auth as authorize, UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ErrorCode, McpError, type RequestId, ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { version } from '../release/index.ts';
import type { ServerDef } from './definitions.ts';
import { withBearer } from './entries.ts';
import { type Challenge, serverFetch } from './http.ts';
import type { Logins } from './logins.ts';
import { McpAuth, takesLogin, takesToken } from './oauth.ts';
import { ProcessTransport } from './process-transport.ts';
import { CallFailure, type Elicitation, type ElicitResult, elicitationOf, resultOf, toolsOf } from './results.ts';

const CONNECT_MS = 120_000;
const SIGN_IN_MS = 60_000;
const CALL_MS = 600_000;
const PING_MS = 10_000;
const MAX_TOOL_PAGES = 100;
/** Between two lists of tools. */
const LONGEST_PAUSE = 3_600_000;
/** For the end of a stream to be read, once it has arrived. */
const READ_MS = 1000;
/** No connection was made. */
const UNREACHED = 'ECONNREFUSED ENOTFOUND EAI_AGAIN EHOSTUNREACH ENETUNREACH UND_ERR_CONNECT_TIMEOUT'.split(' ');

const IDENTITY = { name: 'lumivane', version };

export interface Failure {
  error: string;
  /** A sign-in or a token would cure it. */
  needsAuth: boolean;
}

export interface Connection {
  tools: McpTool[];
  call(tool: string, args: object, signal?: AbortSignal): Promise<McpResult>;
  close(): Promise<void>;
}

export interface ConnectSetup {
  key: string;
  def: ServerDef;
  logins: Logins;
  port: number;
  /** Gives the attempt up. */
  signal: AbortSignal;
  elicit(request: Elicitation, signal: AbortSignal): Promise<ElicitResult>;
  onClose(): void;
  /** It wants a sign-in that it does not ask for on connecting: for one tool, or with more scopes. */
  onChallenge(challenge: Challenge, tool?: string): void;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
/** The server has turned the request down, or never got it. */
function isUntouched(error: unknown): boolean {
  if (error instanceof UnauthorizedError) return true;
  if (error instanceof StreamableHTTPError) {
    const { code = 0, message } = error;
    // Some tell so of a failure in the middle.
    if (code === 400) return /session|initiali[sz]ed/i.test(message);
    return code > 400 && code < 500 && code !== 408;
  }
  const { code } = Object(Object(error).cause);
  return UNREACHED.includes(code);
}
const isUnreachable = (error: unknown) => /fetch failed|ECONNREFUSED/i.test(messageOf(error));

function netTransport({ url = '', type, headers }: ServerDef, auth: McpAuth | string, fetch = serverFetch()) {
  const address = URL.parse(url);
  if (!address || !/^https?:$/.test(address.protocol)) throw new Error(tx('不是有效的网址：{url}', { url }));
  const options =
    typeof auth === 'string'
      ? { requestInit: { headers: withBearer(headers, auth) } }
      : { requestInit: { headers }, authProvider: auth };
  return new (type === 'sse' ? SSEClientTransport : StreamableHTTPClientTransport)(address, { ...options, fetch });
}

async function listTools(client: Client, { key, def, signal }: ConnectSetup): Promise<McpTool[]> {
  if (!client.getServerCapabilities()?.tools) return [];
  const tools = new Map<string, McpTool>();
  const cursors = new Set<string>();
  for (let params = {}; cursors.size < MAX_TOOL_PAGES; ) {
    const page = await client.request({ method: 'tools/list', params }, ResultSchema, { timeout: CONNECT_MS, signal });
    for (const tool of toolsOf(page.tools, def.label ?? key, key)) tools.set(tool.name, tool);
    const cursor = page.nextCursor;
    if (!cursor || typeof cursor !== 'string' || cursors.has(cursor)) break;
    cursors.add(cursor);
    params = { cursor };
  }
  return [...tools.values()];
}

/** Never rejects: a server that can't be had gives a failure, in words for the user. */
export async function connect(setup: ConnectSetup): Promise<Connection | Failure> {
  const { key, def, logins, signal } = setup;
  const client = new Client(IDENTITY, { capabilities: { elicitation: { form: {} } } });
  const child = def.url ? undefined : new ProcessTransport(def);
  let auth: McpAuth | string | undefined;
  let closed = false;
  let flooded = false;
  let challenge: Challenge | undefined;
  let tools: McpTool[] = [];
  let isListing = false;
  let isStale = false;
  /** Requests whose answers are arriving. */
  const owed = new Set<unknown>();
  /** Marks the answer that we give in place of a server whose own was cut off. */
  const cutOff = {};

  const lacksScope = (error: unknown) =>
    challenge?.error === 'insufficient_scope' &&
    (error instanceof UnauthorizedError || /\b403\b/.test(messageOf(error)));

  function verdict(error: unknown): Failure {
    const message = messageOf(error);
    const refused = (error as { code?: unknown }).code === 401;
    if (typeof auth === 'string' && (!auth || refused || /\b401\b|unauthorized/i.test(message))) {
      return { error: tx('需要重新填写访问令牌：到 设置 → 工作区与工具 → 连接器'), needsAuth: true };
    }
    if (
      typeof auth === 'object' &&
      (error instanceof UnauthorizedError || refused || auth.pending || lacksScope(error))
    ) {
      return { error: tx('需要登录：到 设置 → 工作区与工具 里点「登录」'), needsAuth: true };
    }
    if (def.url && !flooded && !signal.aborted && (closed || isUnreachable(error))) {
      // Its query may hold a key.
      const url = def.url.replace(/[?#].*$/s, '');
      return { error: tx('{url} 没有响应（对方的服务没在运行？）', { url }), needsAuth: false };
    }
    const tail = child?.stderrTail.trim().split(/\r?\n/).slice(-3).join(' / ');
    const cause = flooded || child?.flooded ? tx('服务器的输出太多，已把它停掉') : message.slice(0, 1000);
    return { error: tail ? cause + tx('（{text}）', { text: tail }) : cause, needsAuth: false };
  }

  const close = () => client.close().catch(() => {});

  /** The library waits on for an answer whose stream has ended without it. */
  function onStream(id: unknown): () => void {
    owed.add(id);
    const give = () => {
      const error = { code: ErrorCode.ConnectionClosed, message: 'Connection closed', data: cutOff };
      if (owed.delete(id)) client.transport?.onmessage?.({ jsonrpc: '2.0', id: id as RequestId, error });
    };
    return () => void setTimeout(give, READ_MS).unref();
  }

  const fetch = serverFetch(
    {
      onFlood() {
        flooded = true;
        void close();
      },
      onStream,
    },
    (latest) => (challenge = latest),
  );

  /** A restarted server refuses the old session, some with 400 in place of 404; the transport stays open all the same. */
  const isGone = (error: unknown) =>
    !(error instanceof McpError) &&
    (isUnreachable(error) ||
      error instanceof SseError ||
      (error instanceof StreamableHTTPError && !!client.transport?.sessionId && [400, 404].includes(error.code ?? 0)));

  /** Nor does the transport close when a stream breaks, and the call on it would wait out its time. */
  async function checkAlive(error: Error): Promise<void> {
    client.onerror = undefined;
    if (error instanceof SseError || (await client.ping({ timeout: PING_MS }).then(() => false, isGone))) await close();
    else client.onerror = checkAlive;
  }

  async function call(name: string, args: object, stop?: AbortSignal): Promise<McpResult> {
    stop?.throwIfAborted();
    // The library never takes its listener off a signal, and would cancel calls that are long over.
    const own = new AbortController();
    const abort = () => own.abort(stop?.reason);
    stop?.addEventListener('abort', abort);
    // Without a handler the library asks for no progress.
    const options = { signal: own.signal, timeout: CALL_MS, resetTimeoutOnProgress: true, onprogress() {} };
    try {
      const params = { name, arguments: args as Record<string, unknown> };
      return resultOf(await client.request({ method: 'tools/call', params }, ResultSchema, options));
    } catch (error) {
      const isAnswer =
        error instanceof McpError && !closed && error.data !== cutOff && error.code !== ErrorCode.RequestTimeout;
      if (stop?.aborted || isAnswer) throw error;
      const failure = verdict(error);
      if (failure.needsAuth && challenge) setup.onChallenge(challenge, name);
      // One tool that wants more rights must not end the others' calls.
      const isOnlyScope = lacksScope(error);
      if (isOnlyScope && typeof auth === 'object') auth.pending = undefined;
      if ((failure.needsAuth && !isOnlyScope) || isGone(error)) await close();
      const tool = tools.find((one) => one.name === name);
      const isHarmless = isUntouched(error) || tool?.readOnly === true;
      const unknown = mt(
        '（不知道这次调用有没有生效：先查清楚，再决定要不要重做）',
        ' (Nobody knows whether this call took effect: find out before you make it again)',
      );
      const mayRepeat = closed && !signal.aborted && isHarmless;
      const text = isHarmless ? failure.error : failure.error + unknown;
      throw new CallFailure(text, { mayRepeat, unsure: !isHarmless }, error);
    } finally {
      stop?.removeEventListener('abort', abort);
    }
  }

  // A handler set for the method would be given only requests that fit the schema to the letter.
  client.fallbackRequestHandler = async ({ method, params = {} }, extra) => {
    if (method !== 'elicitation/create') throw new McpError(ErrorCode.MethodNotFound, 'Method not found');
    return setup.elicit(elicitationOf(def.label ?? key, params), extra.signal);
  };
  /** Its tools may change with a sign-in, or with what was opened there. */
  async function listAgain(): Promise<void> {
    isStale = true;
    if (isListing) return;
    isListing = true;
    // Some servers announce new tools with every list.
    for (let pause = 500; isStale && !closed; pause = Math.min(pause * 2, LONGEST_PAUSE)) {
      isStale = false;
      tools = await listTools(client, setup).catch(() => tools);
      await sleep(pause, undefined, { ref: false });
    }
    isListing = false;
  }
  client.fallbackNotificationHandler = async ({ method }) => {
    if (method === 'notifications/tools/list_changed') void listAgain();
  };
  client.onclose = () => {
    closed = true;
    setup.onClose();
  };

  try {
    if (def.url) {
      const bearer = takesToken(def) && (await logins.get(key, def.url)).bearer;
      auth = bearer || (takesLogin(def) ? new McpAuth({ ...setup, url: def.url, connector: def.connector }) : '');
      if (!auth) return verdict(new Error('no token'));
    }
    signal.throwIfAborted();
    const transport: Transport = child ?? netTransport(def, auth ?? '', fetch);
    transport.onmessage = (message) => {
      if (!('method' in message)) owed.delete(message.id);
    };
    await within(CONNECT_MS, signal, (limit) => client.connect(transport, { timeout: CONNECT_MS, signal: limit }));
    tools = await within(CONNECT_MS, signal, (limit) => listTools(client, { ...setup, signal: limit }));
    if (def.url) client.onerror = checkAlive;
    return {
      get tools() {
        return tools;
      },
      call,
      close,
    };
  } catch (error) {
    const failure = verdict(error);
    if (failure.needsAuth && challenge && lacksScope(error)) setup.onChallenge(challenge);
    await close();
    return failure;
  }
}

/** The library limits requests only: not the opening of an event stream, nor a notification. */
async function within<T>(ms: number, signal: AbortSignal, run: (signal: AbortSignal) => Promise<T>): Promise<T> {
  signal.throwIfAborted();
  const own = new AbortController();
  const { promise: ended, reject } = Promise.withResolvers<never>();
  function end(reason: unknown): void {
    reject(reason);
    own.abort(reason);
  }
  const abort = () => end(signal.reason);
  const timer = setTimeout(() => end(new Error(tx('服务器没有按时回答'))), ms);
  signal.addEventListener('abort', abort);
  try {
    return await Promise.race([ended, run(own.signal)]);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', abort);
  }
}

/** Signs in anew as the server has asked, with the scopes that were granted before as well. */
export async function answerChallenge(url: string, auth: McpAuth, code: Promise<string>, challenge: Challenge) {
  const scopes = challenge.scope && `${(await auth.tokens())?.scope ?? ''} ${challenge.scope}`.trim().split(/\s+/);
  const scope = scopes ? [...new Set(scopes)].join(' ') : undefined;
  const flow = { serverUrl: url, resourceMetadataUrl: challenge.resourceMetadataUrl, scope, fetchFn: serverFetch() };
  const failed = new AbortController();
  code.catch((error) => failed.abort(error));
  auth.withoutTokens = true;
  await within(SIGN_IN_MS, failed.signal, () => authorize(auth, flow));
  await authorize(auth, { ...flow, authorizationCode: await code });
}

/** Lets the server ask for a sign-in, and trades the code for tokens. Does nothing if the server asks for none. */
export async function signIn(def: ServerDef, auth: McpAuth, code: Promise<string>): Promise<void> {
  const transport = netTransport(def, auth);
  const client = new Client(IDENTITY);
  const failed = new AbortController();
  code.catch((error) => failed.abort(error));
  try {
    await within(SIGN_IN_MS, failed.signal, async () => {
      await client.connect(transport);
      // Some greet everybody and ask only now.
      if (client.getServerCapabilities()?.tools) await client.request({ method: 'tools/list' }, ResultSchema);
    });
  } catch (error) {
    if (auth.pending) await transport.finishAuth(await code);
    else if (isUnreachable(error))
      throw new Error(tx('{url} 没有响应（对方的服务没在运行？）', { url: def.url ?? '' }));
    else throw error;
  } finally {
    await client.close().catch(() => {});
  }
}
