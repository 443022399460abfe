import type { AgentEvent } from '@earendil-works/pi-agent-core';
import type { NetPath } from '@lumivane/core/channels';
import type { Message, PhoneTiming, RequestStamp } from '../messages/index.ts';
import { prefixDelta, type RequestPart, requestParts } from './request-parts.ts';

/** Times a conversation's requests and notes where each departs from the one before. It stamps messages in place. */
export function createRequestProbe({ net }: { net: NetPath }) {
  const toolNames = new Map<string, string>();
  const timings = new Map<string, PhoneTiming>();
  let previous: RequestPart[] | undefined;
  let request: { at: number; body: unknown; firstTokenAt?: number } | undefined;

  function stampOf(reply: Message): RequestStamp | undefined {
    if (!request) return undefined;
    const { at, body, firstTokenAt } = request;
    request = undefined;
    const now = Date.now();
    // Only now, so that a long history does not hold up the request.
    const parts = requestParts(body, toolNames);
    const pre = prefixDelta(previous, parts);
    previous = parts;
    const retries = reply.lumivane?.retry?.n;
    return { at, ms: now - at, ttft: (firstTokenAt ?? now) - at, pre, net, ...(retries && { retries }) };
  }

  return {
    /** Shows it the body that goes out. A request that is sent again keeps its first starting time. */
    onPayload(body: unknown): void {
      request = { ...request, at: request?.at ?? Date.now(), body };
    },

    /** Attaches a phone tool's timing to its result, when that comes. */
    toolTiming: (callId: string, timing: PhoneTiming): void => void timings.set(callId, timing),

    /** Shows it an event of the loop; gives the stamp when a message is complete. */
    event(event: AgentEvent): RequestStamp | undefined {
      if (event.type === 'message_update' && request) request.firstTokenAt ??= Date.now();
      if (event.type !== 'message_end') return undefined;
      const message: Message = event.message;
      let stamp = message.role === 'assistant' ? stampOf(message) : undefined;
      if (message.role === 'toolResult' && timings.has(message.toolCallId)) {
        stamp = { ph: timings.get(message.toolCallId) };
        timings.delete(message.toolCallId);
      }
      if (stamp) message.lumivane = { ...message.lumivane, t: stamp };
      return stamp;
    },
  };
}
