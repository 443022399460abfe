import type { StreamFn } from '@earendil-works/pi-agent-core';
import { type AssistantMessageEvent, createAssistantMessageEventStream } from '@earendil-works/pi-ai';
import { type AssistantMessage, toolCallsOf } from '../messages/index.ts';

/**
 * Gives every tool call an id of its own. Some model servers number the calls of each reply anew, or send no id at all;
 * what is recorded of one call would then be taken for another's, and another provider would refuse the conversation.
 */
export function withUniqueCallIds(stream: StreamFn, taken: Set<string>, newId: () => string): StreamFn {
  return async (...request) => {
    for (const { id } of request[1].messages.flatMap(toolCallsOf)) taken.add(id);
    const events = await stream(...request);
    const out = createAssistantMessageEventStream();
    /** By position in this reply. */
    const ids = new Map<number, string>();

    function idAt(index: number, given: string): string {
      const id = ids.get(index) ?? (given && !taken.has(given) ? given : `call_${newId()}`);
      ids.set(index, id);
      taken.add(id);
      return id;
    }
    function renamed(message: AssistantMessage, isWhole: boolean): AssistantMessage {
      const content = message.content.map((block, index) => {
        // The id may come later than the call's first piece.
        const known = block.type === 'toolCall' && (isWhole || block.id || ids.has(index));
        return known ? { ...block, id: idAt(index, block.id) } : block;
      });
      return { ...message, content };
    }
    function withIds(event: AssistantMessageEvent): AssistantMessageEvent {
      if (event.type === 'done') return { ...event, message: renamed(event.message, true) };
      if (event.type === 'error') return { ...event, error: renamed(event.error, true) };
      const partial = renamed(event.partial, false);
      if (event.type !== 'toolcall_end') return { ...event, partial };
      const { toolCall, contentIndex } = event;
      return { ...event, partial, toolCall: { ...toolCall, id: idAt(contentIndex, toolCall.id) } };
    }

    void (async () => {
      try {
        for await (const event of events) out.push(withIds(event));
      } finally {
        out.end();
      }
    })();
    return out;
  };
}
