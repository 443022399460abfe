/*
 * Takes a client's request to its handler and turns whatever comes of it into a response. The
 * handlers of the single areas are merged into one table, keyed by method. handleRequest first
 * looks up the client, then the method, and just then runs the handler.
 */
import type { BotMethod, BotRequests, RpcRequest, RpcResponse } from '@lumivane/core/bots';
import { recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { isDiskFull } from '../texts/index.ts';
import { activityRequests } from './activity-requests.ts';
import { chatRequests } from './chats/chat-requests.ts';
import type { HostClient } from './clients.ts';
import type { Engine } from './engine.ts';
import { fileRequests } from './file-requests.ts';
import { hostRequests } from './host-requests.ts';
import { HostError, type Params } from './params.ts';
import { botRequests } from './placement/bot-requests.ts';
import { routineRequests } from './routines/routine-requests.ts';
import { ruleRequests } from './rule-requests.ts';
import { screenRequests } from './screens/screen-requests.ts';

type Answer<Method extends BotMethod> = ReturnType<BotRequests[Method]>;

/** Gets whatever a client sent, as a record. */
export type Handlers = {
  /**
   * Optional, so a method may lack a handler. It is then answered as unknown.
   */
  [Method in BotMethod]?: (
    host: Engine,
    params: Params,
    client: HostClient,
  ) => Answer<Method> | Promise<Answer<Method>>;
};

/**
 * Method names must differ between the areas: of two equal ones the later spread would win without
 * a word.
 */
const handlers: Handlers = {
  ...hostRequests,
  ...botRequests,
  ...chatRequests,
  ...routineRequests,
  ...ruleRequests,
  ...screenRequests,
  ...fileRequests,
  ...activityRequests,
};

/** Answers a client. It never rejects. */
export async function handleRequest(host: Engine, clientId: string, request: RpcRequest): Promise<RpcResponse> {
  const client = host.clients.get(clientId);
  if (!client) return { ok: false, error: { code: 'invalid', message: 'client not attached' } };
  const { method, params } = request;
  // The name comes from the client. A plain lookup of "toString" would find the function that
  // every object inherits.
  const handler = Object.hasOwn(handlers, method) ? handlers[method as BotMethod] : undefined;
  if (!handler) return { ok: false, error: { code: 'unknown-method', message: String(method) } };
  try {
    // The await has to stand inside the try, else a rejected handler would escape the catch.
    return { ok: true, result: await handler(host, recordOf(params), client) };
  } catch (error) {
    // A refusal that was meant: the client gets its code, and nothing is logged.
    if (error instanceof HostError) return { ok: false, error: { code: error.code, message: error.message } };
    // Anything can be thrown, so what is no Error is wrapped to have a message.
    const { message, stack } = error instanceof Error ? error : new Error(String(error));
    host.ports.log('bot-rpc', method, (stack ?? message).slice(0, 500));
    if (isDiskFull(error)) return { ok: false, error: { code: 'conflict', message: tx('磁盘满了，请腾出一些空间') } };
    return { ok: false, error: { code: 'internal', message } };
  }
}
