// Claude Code posts every tool call here before it runs it. The endpoint only carries the turn's decision.
import { AsyncResource } from 'node:async_hooks';
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isRecord, parseJson } from '@lumivane/core/formats';

const HOOK_PATH = '/corvash/claude/pre-tool-use';
export const HOOK_TIMEOUT_S = 3600;
const MAX_BODY = 2 * 1024 * 1024;
/** We answer before the hook times out, which the model would take for a fault of the system. */
const APPROVAL_WAIT_MS = (HOOK_TIMEOUT_S - 60) * 1000;
export const NO_RESPONSE_REASON =
  'The user did not respond to this approval request in time. This is NOT an explicit refusal: do not retry the same call automatically; tell the user it is waiting for their approval and continue with other work or end your turn.';

export type HookBody = Partial<
  Record<'session_id' | 'cwd' | 'tool_name' | 'tool_input' | 'tool_use_id' | 'agent_type', unknown>
>;

export interface HookDecision {
  allow: boolean;
  /** For the model to read. */
  reason?: string;
  updatedInput?: object;
}

/** The signal fires when the answer is no longer wanted. */
export type HookHandler = (body: HookBody, signal: AbortSignal) => Promise<HookDecision>;

interface Registration {
  token: Buffer;
  handler: HookHandler;
  revoked: AbortController;
}

export const deny = (reason: string): HookDecision => ({ allow: false, reason });

export const messageOf = (error: unknown): string => (error instanceof Error && error.message) || String(error);

const hookResponse = ({ allow, reason, updatedInput }: HookDecision) => ({
  hookSpecificOutput: {
    hookEventName: 'PreToolUse',
    ...(allow
      ? { permissionDecision: 'allow', updatedInput }
      : { permissionDecision: 'deny', permissionDecisionReason: reason || 'Denied' }),
  },
});

export async function withDeadline(
  run: (signal: AbortSignal) => Promise<HookDecision>,
  parent: AbortSignal,
  ms = APPROVAL_WAIT_MS,
): Promise<HookDecision> {
  const deadline = new AbortController();
  const late = Promise.withResolvers<HookDecision>();
  const timer = setTimeout(() => {
    late.resolve(deny(NO_RESPONSE_REASON));
    deadline.abort();
  }, ms).unref();
  try {
    return await Promise.race([late.promise, run(AbortSignal.any([parent, deadline.signal]))]);
  } finally {
    clearTimeout(timer);
  }
}

function answer(response: ServerResponse, status: number, value: object): void {
  const body = Buffer.from(JSON.stringify(value));
  response.writeHead(status, { 'content-type': 'application/json', 'content-length': body.length }).end(body);
}

/** Nothing for one that is too large. */
async function bodyOf(request: IncomingMessage): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > MAX_BODY) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString();
}

export type HookServer = ReturnType<typeof createHookServer>;

/** One for all turns, which are told apart by their tokens. It listens only once a turn needs it. */
export function createHookServer() {
  const registrations = new Set<Registration>();
  let current: { server: Server; port: Promise<number> } | undefined;

  function registrationOf(authorization = ''): Registration | undefined {
    const given = Buffer.from(/^Bearer (\S+)$/.exec(authorization)?.[1] ?? '');
    return [...registrations].find(({ token }) => token.length === given.length && timingSafeEqual(token, given));
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refuse = (status: number, error: string) => answer(response, status, { error });
    const { host, origin, authorization } = request.headers;
    if (request.method !== 'POST' || request.url !== HOOK_PATH) return refuse(404, 'not found');
    if (host !== `127.0.0.1:${request.socket.localPort}`) return refuse(403, 'bad host');
    if (origin !== undefined) return refuse(403, 'forbidden');
    const registration = registrationOf(authorization);
    if (!registration) return refuse(403, 'bad token');

    const hungUp = new AbortController();
    response.on('close', () => hungUp.abort());
    const text = await bodyOf(request);
    if (text === undefined) {
      response.on('finish', () => request.destroy());
      return refuse(413, 'too large');
    }
    const body = parseJson(text);
    if (!isRecord(body)) return refuse(400, 'bad json');
    if (!registrations.has(registration)) return refuse(403, 'bad token');
    const decision = await registration
      .handler(body, AbortSignal.any([hungUp.signal, registration.revoked.signal]))
      .catch((error) => deny(messageOf(error)));
    answer(response, 200, hookResponse(decision));
  }

  function listen() {
    const server = createServer((request, response) => serve(request, response).catch(() => response.destroy()));
    const port = new Promise<number>((resolve, reject) => {
      const fail = (error = new Error('The approval endpoint was closed')) => {
        if (current?.server === server) current = undefined;
        reject(error);
      };
      server.on('error', fail).on('close', fail).unref();
      server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port));
    });
    return { server, port };
  }

  function revoke(registration: Registration): void {
    registrations.delete(registration);
    registration.revoked.abort();
  }

  return {
    /** Gives the port. */
    start(): Promise<number> {
      current ??= listen();
      return current.port;
    },
    /** The token holds until it is revoked, which also withdraws what still waits. The handler runs as part of this turn. */
    register(handler: HookHandler) {
      const token = randomBytes(32).toString('hex');
      const registration = {
        token: Buffer.from(token),
        handler: AsyncResource.bind(handler),
        revoked: new AbortController(),
      };
      registrations.add(registration);
      return { token, revoke: () => revoke(registration) };
    },
    url: (port: number): string => `http://127.0.0.1:${port}${HOOK_PATH}`,
    stop(): void {
      registrations.forEach(revoke);
      current?.server.close().closeAllConnections();
      current = undefined;
    },
  };
}
