// The JSON-RPC side of the endpoint. Nothing is remembered of a client but the calls that it has under way.
import { declaredSchema } from '@lumivane/ai/tool-schema';
import { isRecord } from '@lumivane/core/formats';
import { LUMIVANE_MCP_SERVER } from '../mcp-name/index.ts';
import { toolAnnotations } from './classes.ts';
import { mcpInstructions } from './instructions.ts';
import type { Args, McpToolDef } from './ports.ts';
import type { Caller } from './tokens.ts';
import type { ToolCalls } from './tool-calls.ts';

const PROTOCOLS = ['2025-11-25', '2025-06-18', '2025-03-26', '2024-11-05'];
const DEFAULT_PROTOCOL = '2025-06-18';

/**
 * Clients number their requests themselves, so two of them may both have a request 1. Only caller
 * and request id together single out a call.
 */
interface RunningCall {
  caller: Caller;
  requestId: unknown;
  stop: AbortController;
}

export const rpcError = (id: unknown, code: number, message: string) => ({
  jsonrpc: '2.0',
  id,
  error: { code, message },
});

const listed = ({ name, label, description, inputSchema }: McpToolDef) => ({
  name,
  ...(label && { title: label }),
  description,
  inputSchema: declaredSchema(inputSchema),
  annotations: toolAnnotations(name),
});

export function createMessages(tools: ToolCalls, version: string) {
  // Shared by all requests, because a cancellation arrives in a different POST from the call that
  // it ends.
  const running = new Set<RunningCall>();

  /** Withdraws their cards, so that a late "allow" starts nothing. */
  function abortCalls(matches: (call: RunningCall) => boolean): void {
    for (const call of running) if (matches(call)) call.stop.abort();
  }

  async function call(caller: Caller, requestId: unknown, params: Args, closed: AbortSignal) {
    // Each call gets its own controller: a cancellation stops one call, while `closed` stops every
    // call of the batch.
    const entry = { caller, requestId, stop: new AbortController() };
    running.add(entry);
    closed.addEventListener('abort', () => entry.stop.abort());
    // Removed on success and failure alike, or the set would grow and a reused request id could
    // match a finished call.
    return tools.call(caller, params, entry.stop).finally(() => running.delete(entry));
  }

  const initialize = ({ protocolVersion }: Args) => ({
    protocolVersion: PROTOCOLS.find((known) => known === protocolVersion) ?? DEFAULT_PROTOCOL,
    capabilities: { tools: { listChanged: false } },
    serverInfo: { name: LUMIVANE_MCP_SERVER, version },
    instructions: mcpInstructions(),
  });

  /** Nothing for a notification. `closed` fires when the client has gone. */
  async function answer(message: unknown, caller: Caller, closed: AbortSignal): Promise<object | undefined> {
    // Anything but an object is read as an empty message, which has no method and so gets an error
    // with a null id.
    const { id = null, method, params: given } = isRecord(message) ? message : ({} as Args);
    if (typeof method !== 'string') return rpcError(id, -32600, 'Invalid Request');
    const params = isRecord(given) ? given : {};
    // A missing id and a null one both make a notification, so even a `ping` without an id gets no
    // answer.
    if (id === null) {
      // A client that gives up on a call says so this way, and keeps its connection.
      if (method === 'notifications/cancelled')
        abortCalls((each) => each.caller.id === caller.id && each.requestId === params.requestId);
      return undefined;
    }
    const reply = (result: object) => ({ jsonrpc: '2.0', id, result });
    switch (method) {
      case 'initialize':
        return reply(initialize(params));
      case 'ping':
        return reply({});
      case 'tools/list':
        // The list depends on the caller's grant, so two tokens may see different tools.
        return reply({ tools: tools.visible(caller.grant).map(listed) });
      case 'tools/call':
        // A rejection is not caught here; it reaches `serve`, which answers 500.
        return reply(await call(caller, id, params, closed));
      default:
        return rpcError(id, -32601, 'Method not found');
    }
  }

  return { answer, abortCalls };
}
