/*
 * Runs the HTTP server behind the MCP endpoint and hands out access to it. `issue` starts the
 * server when needed and returns the address, token and headers that a shell connects with.
 * Requests go through `serve` to the message layer, which runs the tool calls; all of them share
 * one token store and one call log. Ending access takes two steps, here and in `stop`: the tokens
 * die, so that nothing new gets in, and the calls already running are aborted.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { LUMIVANE_MCP_SERVER } from '../mcp-name/index.ts';
import type { McpIssued } from '../turns/index.ts';
import { createCallLog } from './call-log.ts';
import { MCP_PATH, serve } from './http.ts';
import { mcpInstructions } from './instructions.ts';
import { createMessages } from './messages.ts';
import type { McpDeps } from './ports.ts';
import { createTokens, type TokenGrant } from './tokens.ts';
import { createToolCalls } from './tool-calls.ts';

/** They bound the arrival of a request, not the call that it makes. */
const TIMEOUTS = { headersTimeout: 10_000, requestTimeout: 30_000, connectionsCheckingInterval: 5000 };

export type McpServer = ReturnType<typeof createMcpServer>;

/** Listens on loopback from the first token on. */
export function createMcpServer(deps: McpDeps) {
  const { now = Date.now, version = '1', allowedOrigins = [] } = deps;
  const tokens = createTokens(now);
  const calls = createCallLog(now);
  const { answer, abortCalls } = createMessages(createToolCalls(deps, tokens, calls, now), version);
  const ports = { allowedOrigins, lookup: tokens.lookup, answer };
  let current: { server: Server; port: Promise<number>; stopped: AbortController } | undefined;

  function start(): Promise<number> {
    if (current) return current.port;
    // Node would itself answer 400 to a request without a Host header; with the check off, it
    // reaches `serve`.
    const server = createServer({ ...TIMEOUTS, requireHostHeader: false }, (...pair) => void serve(...pair, ports));
    const stopped = new AbortController();
    // A connection that can't be accepted must not end the application.
    server.on('error', ({ code }: NodeJS.ErrnoException) => deps.log?.('error', code));
    server.listen({ port: 0, host: '127.0.0.1', signal: stopped.signal });
    const listening = once(server, 'listening', { signal: stopped.signal });
    const port = listening.then(() => (server.address() as AddressInfo).port);
    // A failed start clears the slot, so the next `issue` tries again. The comparison keeps a late
    // failure from clearing a newer server that has taken its place.
    port.catch(() => {
      if (current?.server === server) current = undefined;
    });
    // Set before listening has finished, so that concurrent callers share one server and one port.
    current = { server, port, stopped };
    return port;
  }

  return {
    tokens,
    calls,
    start,
    address: () => (current?.server.address() ?? undefined) as AddressInfo | undefined,

    async issue(grant: TokenGrant): Promise<McpIssued> {
      const port = await start();
      const { token, id, revoke } = tokens.issue(grant);
      return {
        name: LUMIVANE_MCP_SERVER,
        url: `http://127.0.0.1:${port}${MCP_PATH}`,
        token,
        headers: { Authorization: `Bearer ${token}` },
        instructions: mcpInstructions(),
        revoke() {
          revoke();
          abortCalls(({ caller }) => caller.id === id);
        },
      };
    },

    revokeSid(sid: string): void {
      tokens.revokeSid(sid);
      abortCalls(({ caller }) => caller.grant.sid === sid);
    },

    stop(): void {
      tokens.revokeAll();
      abortCalls(() => true);
      // The abort closes the listener, or ends a start still under way; open connections need
      // closing separately. A later `issue` starts a new server, on whatever port is then free.
      current?.stopped.abort();
      current?.server.closeAllConnections();
      current = undefined;
    },
  };
}
