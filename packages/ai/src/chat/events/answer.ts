/*
 * Turns the events of a model's answer into plans: partial changes to the session, plus notes for
 * the turn under `turn`. Most handlers go through `answer`, which updates the assistant message
 * and leaves the session itself untouched. The notes carry what a later event needs, such as when
 * thinking was last timed.
 */
import { addUsage } from '../../metrics/index.ts';
import { withAssistantMessage } from '../messages.ts';
import { withoutPartialWidgets } from '../tool-calls.ts';
import type { ChatMessage, ChatSession } from '../types.ts';
import type { EventKinds, Plan } from './kinds.ts';

const answer = ({ messages }: ChatSession, update: (message: ChatMessage) => Partial<ChatMessage>): Plan => ({
  messages: withAssistantMessage(messages, update),
});

/**
 * Without the lower bound of 0, a length beyond the text would count from the end: dropping 5 from
 * "abc" would keep "a" instead of nothing.
 */
const dropEnd = (text: string, length: number): string => text.slice(0, Math.max(0, text.length - length));

/** The text of an answer, its thinking, its cost and its failure. */
export const answerKinds: EventKinds = {
  delta: {
    inTurn(session, { text: piece, itemId }) {
      if (!itemId) return answer(session, ({ text }) => ({ text: text + piece }));
      const { messages } = session;
      // Another shell may number its items like the one before the transfer.
      const index = messages.findLastIndex(({ textItems, transfer }) => transfer || textItems?.includes(itemId));
      const begun = messages[index];
      if (begun && !begun.transfer) return { messages: messages.with(index, { ...begun, text: begun.text + piece }) };
      // A new item gets a blank line before it unless whitespace is there already: "One" and "Two"
      // are parted, while "One " and "Two" are simply joined.
      return answer(session, ({ text, textItems = [] }) => ({
        text: text + (/\S$/.test(text.slice(-1)) && !piece.startsWith('\n') ? '\n\n' : '') + piece,
        textItems: [...textItems, itemId],
      }));
    },
  },
  thinking: {
    inTurn: (session) => ({ ...answer(session, () => ({ think: true })), turn: { thinkingSince: Date.now() } }),
  },
  thinking_delta: {
    inTurn(session, event, turn) {
      const now = Date.now();
      // Counts the time since the last note, or 0 if there is none. Thinking noted at 1000 with
      // pieces at 1400 and 1900 gives 400 + 500 = 900 ms.
      const passed = now - (turn.thinkingSince ?? now);
      const added = answer(session, ({ thinkText = '', thinkMs = 0 }) => ({
        think: true,
        thinkText: thinkText + event.text,
        thinkMs: thinkMs + passed,
      }));
      return { ...added, turn: { thinkingSince: now } };
    },
  },
  retract: {
    inTurn: (session, event) =>
      answer(session, (message) => {
        // Partial widgets go first, because the lengths to drop are counted from the end of the
        // text that remains.
        const { text, tools } = withoutPartialWidgets(message);
        const { thinkText } = message;
        return { text: dropEnd(text, event.text), tools, thinkText: thinkText && dropEnd(thinkText, event.thinking) };
      }),
  },
  reconnecting: { inTurn: (_, { attempt, max }) => ({ reconnecting: { attempt, max } }) },
  connecting: {
    inTurn(_, { servers, phone }) {
      if (phone) return { reconnecting: { phone } };
      return servers.length > 0 ? { reconnecting: { servers } } : {};
    },
  },
  assistant_end: {
    inTurn(session, { usage, t, stopReason }) {
      // Clearing `thinkingSince` keeps the wait before the next request out of the thinking time.
      const turn = { request: t, thinkingSince: undefined, cut: stopReason === 'length' };
      if (!usage) return { turn };
      // Usage adds up over the requests, but `ctx` is that of the latest alone. A sum of 0 keeps
      // the earlier value.
      const ctx = usage.input + usage.cacheRead + usage.cacheWrite + usage.output;
      const counted = answer(session, (message) => ({
        usage: message.usage ? addUsage(message.usage, usage) : usage,
        ctx: ctx || message.ctx,
      }));
      return { ...counted, turn };
    },
  },
  usage: {
    inTurn: (session, { usage }) =>
      answer(session, (message) => ({ usage: message.usage ? addUsage(message.usage, usage) : usage })),
  },
  run_metrics: { inTurn: (session, { m }) => answer(session, () => ({ metrics: m })) },
  error: {
    // The time is added only for an error with a `seq`, which itself is not kept in `errInfo`.
    inTurn: (session, { type: _, seq, message, raw, ...errInfo }) =>
      answer(session, () => ({
        error: message,
        errInfo: seq ? { ...errInfo, at: Date.now() } : errInfo,
        errorRaw: raw,
      })),
  },
};
