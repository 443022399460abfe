/*
 * Keeps count of the widgets in each conversation and of the size of their arguments. usage merges
 * the calls noted by record with those found in the history, and the call id as key keeps a widget
 * present in both from counting twice.
 */
import { ChatMap } from '@lumivane/core/chat-memory';
import { blocksOf, type Message } from '../messages/index.ts';
import { isShowWidget, jsonLength } from '../widgets/index.ts';

export type History = readonly Message[] | undefined;

export interface WidgetUsage {
  count: number;
  bytes: number;
}

/**
 * Arguments without a measurable length add 0 bytes, but their call still counts.
 */
export const sizeOfArguments = (args: unknown): number => jsonLength(args) ?? 0;

/** The earlier widgets of a history, by call id, with the size of their arguments. */
function widgetCallsOf(history: History = [], currentId: string): Map<string, number> {
  const failed = new Set(
    history.flatMap((each) => (each.role === 'toolResult' && each.isError ? each.toolCallId : [])),
  );
  const calls = new Map<string, number>();
  for (const message of history) {
    if (message.role !== 'assistant') continue;
    for (const block of blocksOf(message)) {
      if (block.type !== 'toolCall' || !isShowWidget(block.name)) continue;
      // The call being checked and calls that ended in an error take up none of the allowance.
      if (block.id && block.id !== currentId && !failed.has(block.id))
        calls.set(block.id, sizeOfArguments(block.arguments));
    }
  }
  return calls;
}

/** Remembers the widgets shown, so that they still count once compaction has taken them out of the history. */
function createWidgetLedger() {
  const conversations = new ChatMap<Map<string, number>>();
  return {
    usage(sid: string, history: History, currentId: string): WidgetUsage {
      // Later entries win: a recorded as 10 and found in the history as 12, beside b as 5, gives 2
      // widgets and 17 bytes.
      const calls = new Map([...(conversations.get(sid) ?? []), ...widgetCallsOf(history, currentId)]);
      return { count: calls.size, bytes: [...calls.values()].reduce((sum, size) => sum + size, 0) };
    },
    record(sid: string, callId: string, args: unknown): void {
      conversations.set(sid, (conversations.get(sid) ?? new Map()).set(callId, sizeOfArguments(args)));
    },
  };
}

export const widgetLedger = createWidgetLedger();
