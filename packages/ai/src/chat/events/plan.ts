/*
 * Works out what one event does to a conversation, without storing anything. The handler for the
 * event's type makes a plan; for a harness session, the result then goes through a second pass
 * that ties heads and checkpoints to messages and keeps the turn marker and `turnOpen` current.
 * That pass starts from the plan's messages, so it must run after the handler or its changes would
 * be lost.
 */
import { hasBackgroundSubs } from '../messages.ts';
import { opensTurn, withoutHeads } from '../positions.ts';
import type { ChatMessage, ChatSession, TurnNotes } from '../types.ts';
import { answerKinds } from './answer.ts';
import { delegationKinds } from './delegation.ts';
import { hubKinds } from './hub.ts';
import type { ChatEvent, EventKind, Plan } from './kinds.ts';
import { progressKinds } from './progress.ts';
export type Piece = Extract<ChatEvent, { type: 'delta' | 'thinking_delta' }>;

export const isPiece = (event: ChatEvent): event is Piece => event.type === 'delta' || event.type === 'thinking_delta';

/** What comes many times a second. */
export const isStreamed = (event: ChatEvent): boolean =>
  isPiece(event) ||
  event.type === 'widget_delta' ||
  event.type === 'tool_out' ||
  (event.type === 'sub' && event.ev.type === 'delta');

/**
 * With the same type in two tables, the later spread wins.
 */
const kinds = { ...hubKinds, ...delegationKinds, ...progressKinds, ...answerKinds };
const kindOf = ({ type }: ChatEvent) => kinds[type] as EventKind | undefined;

/**
 * An unknown kind falls back to an empty object and so belongs to no turn.
 */
export const belongsToTurn = (event: ChatEvent): boolean => 'inTurn' in (kindOf(event) ?? {});

/**
 * Binds what the hub tells of a shell's session to the messages. `marker` is the `cp` of the message whose turn runs.
 */
function hubEventOnMessages(
  messages: ChatMessage[],
  marker: string | undefined,
  event: ChatEvent,
): { messages: ChatMessage[]; marker: string | undefined } {
  const unchanged = { messages, marker };
  function bind(named: string | undefined, position: Partial<ChatMessage>) {
    const id = named ?? marker;
    // With neither a named message nor a marker, the last message that opens a turn is taken.
    const index = messages.findLastIndex((message) => (id ? message.cp === id : opensTurn(message)));
    const target = messages[index];
    if (!target) return unchanged;
    // A marker already set stays, even if the event names another message.
    return { messages: messages.with(index, { ...target, ...position }), marker: marker ?? target.cp };
  }
  switch (event.type) {
    case 'injected':
      // A steering message joins the running turn, so later positions still go to the message that
      // began it.
      return event.steer ? unchanged : { messages, marker: event.id };
    case 'done':
      return { messages, marker: undefined };
    case 'harness_session':
      return event.id ? unchanged : { messages: withoutHeads(messages), marker };
    case 'harness_head':
      if (event.compact) return { messages: withoutHeads(messages), marker };
      return event.head ? bind(event.msg, { kvrHead: event.head }) : unchanged;
    case 'checkpoint':
      return event.phase === 'pre' && event.ok ? bind(event.msg, { kvrCp: event.turn }) : unchanged;
    default:
      return unchanged;
  }
}

/** What an event means for its conversation; nothing for a kind that is not known. `turn` is needed for those that belong to one. */
export function planOf(session: ChatSession, event: ChatEvent, turn?: TurnNotes): Plan {
  // Kinds with `inTurn` need `turn` from the caller; the assertion below does not check it.
  const kind = kindOf(event);
  if (!kind) return {};
  const plan =
    'inTurn' in kind
      ? { ...(session.reconnecting && { reconnecting: undefined }), ...kind.inTurn(session, event, turn!) }
      : kind.anyTime(session, event);
  if (session.engine !== 'harness') return plan;
  const { messages, marker } = hubEventOnMessages(plan.messages ?? session.messages, session.turnMarker, event);
  // After the run, an open turn stays open while background subs go on, but they cannot open one
  // by themselves.
  const isOpen = session.running || (session.turnOpen !== undefined && hasBackgroundSubs(messages));
  // Event 17 of an open turn sets `turnOpen` to 17. Without a number, or with 0, the field is left
  // alone.
  return { ...plan, messages, turnMarker: marker, ...(event.seq && { turnOpen: isOpen ? event.seq : undefined }) };
}
