import type { AgentEvent, KvBody } from '@lumivane/core/channels';
import type { Turn } from '../state/turns.ts';
import type { ChatSession } from '../state/types.ts';

/** The hub adds kinds of its own, a few fields to the common ones, and a number to each. */
export type ChatEvent = (AgentEvent | Exclude<KvBody, { type: AgentEvent['type'] }>) & {
  seq?: number;
  itemId?: string;
  steer?: true;
};

/** The fields that an event changes, and what is to be done once they are stored. */
export type Outcome = Partial<ChatSession> & { effect?: (key: string) => unknown };

/** How the page takes one kind of event. */
export type EventKind<E extends ChatEvent = ChatEvent> =
  /** It comes only within a turn, so it also tells a reloaded page that one runs. */
  | { inTurn(session: ChatSession, event: E, turn: Turn): Outcome }
  | { anyTime(session: ChatSession, event: E): Outcome };

export type EventKinds = { [E in ChatEvent as E['type']]?: EventKind<E> };
