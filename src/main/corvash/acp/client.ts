// What the hub says in version 1 of the protocol. It declares no capabilities: the agent acts itself, and asks first.
import type { JsonRecord } from '@lumivane/core/formats';
import { cleanOutput } from '../output/index.ts';
import { clientInfo } from '../queries/index.ts';
import { refuseRequest } from '../resident/index.ts';
import { type Notification, type Rpc, recordOf, textOf } from '../streams/index.ts';

export const ACP_INIT_MS = 30_000;
export const ACP_SESSION_MS = 60_000;
const AUTH_MS = 60_000;
const SETTING_MS = 15_000;

export const PERMISSION_METHOD = 'session/request_permission';
export const ELICITATION_METHODS = ['session/elicitation', 'elicitation/create'];
export const CANCELLED = { outcome: { outcome: 'cancelled' } };

export type AcpBlock = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };

export type AcpClient = ReturnType<typeof createAcpClient>;

/** An answer that is no object counts as an empty one. */
export function createAcpClient(rpc: Rpc, timeouts = { initMs: ACP_INIT_MS, sessMs: ACP_SESSION_MS }) {
  const { initMs, sessMs } = timeouts;
  const ask = (method: string, params: object, timeout?: number) =>
    rpc.request(method, params, { timeout }).then(recordOf);
  const reopen = (method: string) => (sessionId: string, cwd: string, mcpServers: object[]) =>
    ask(method, { sessionId, cwd, mcpServers }, sessMs);

  return {
    timeouts,
    initialize: (version: string) =>
      ask('initialize', { protocolVersion: 1, clientCapabilities: {}, clientInfo: clientInfo(version) }, initMs),
    authenticate: (methodId: string) => ask('authenticate', { methodId }, AUTH_MS),
    newSession: (cwd: string, mcpServers: object[] = []) => ask('session/new', { cwd, mcpServers }, sessMs),
    loadSession: reopen('session/load'),
    resumeSession: reopen('session/resume'),
    setConfigOption: (sessionId: string, configId: string, value: string) =>
      ask('session/set_config_option', { sessionId, configId, value }, SETTING_MS),
    setMode: (sessionId: string, modeId: string) => ask('session/set_mode', { sessionId, modeId }, SETTING_MS),
    setModel: (sessionId: string, modelId: string) => ask('session/set_model', { sessionId, modelId }, SETTING_MS),
    /** It may take hours. Its answer comes as it is. */
    prompt: (sessionId: string, prompt: AcpBlock[]) => rpc.request('session/prompt', { sessionId, prompt }),
    cancel: (sessionId: string) => rpc.notify('session/cancel', { sessionId }),
  };
}

/** Agents spell them in camel case, in snake case, or both ways. An empty object means yes. */
export function acpCaps(init?: JsonRecord) {
  const declared = recordOf(init?.agentCapabilities);
  const of = (topic: string) => ({
    ...recordOf(declared[`${topic}_capabilities`]),
    ...recordOf(declared[`${topic}Capabilities`]),
  });
  return {
    load: Boolean(declared.loadSession || declared.load_session || of('session').load),
    resume: Boolean(of('session').resume),
    image: Boolean(of('prompt').image),
    mcpHttp: Boolean(of('mcp').http),
  };
}

/** Its kind is in `sessionUpdate`. No member can be relied on to have its type. */
export type AcpUpdate = JsonRecord;

export const updateOf = ({ method, params }: Notification): AcpUpdate | undefined =>
  method === 'session/update' ? recordOf(params.update) : undefined;

/** The answer to a request that nobody here can decide. */
export function replyIdle(method: string): object {
  if (method === PERMISSION_METHOD) return CANCELLED;
  return ELICITATION_METHODS.includes(method) ? { action: 'decline' } : refuseRequest(method);
}

export const codeOf = (error: unknown): unknown => Object(error).code;
const messageOf = (error: unknown) => textOf(Object(error).message);

/** Many agents say just "Internal error", and give the reason as details. Either may quote their key. */
export function redactedMessage(error: unknown, length = 2000): string {
  const details = textOf(recordOf(Object(error).data).details);
  return cleanOutput(`${messageOf(error) || String(error)}\n${details}`.trim()).slice(0, length);
}

export const notFound = (error: unknown): boolean =>
  codeOf(error) === -32602 ||
  codeOf(error) === -32002 ||
  /not found|no such session|unknown session|does not exist/i.test(messageOf(error));

export const isAuthErr = (error: unknown): boolean =>
  codeOf(error) === -32000 ||
  /authenticat|not logged|no API key for provider route|unauthori[sz]ed|login required/i.test(messageOf(error));
