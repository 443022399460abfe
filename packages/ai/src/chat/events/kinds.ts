import type { AgentEvent, KvBody, Report, WorkflowStatus } from '@lumivane/core/channels';
import type { ChatSession, TurnNotes } from '../types.ts';

/** The hub adds kinds of its own, a few fields to the common ones, and a number to each. */
export type ChatEvent = (AgentEvent | Exclude<KvBody, { type: AgentEvent['type'] }>) & {
  seq?: number;
  itemId?: string;
  steer?: true;
};

/** What is to be done once an event's changes are stored. */
export type Step =
  | { do: 'notify'; text: string }
  | { do: 'deliver'; report: Report }
  /** Its other cards and what it asked are settled. */
  | { do: 'endRun'; run: string; summary: WorkflowStatus };

/** What an event means for its conversation: the fields that change, those of the running turn, and the next step. */
export type Plan = Partial<ChatSession> & { turn?: Partial<TurnNotes>; next?: Step };

/** How the page takes one kind of event. */
export type EventKind<E extends ChatEvent = ChatEvent> =
  /** It comes only within a turn, so it also tells a reloaded page that one runs. */
  { inTurn(session: ChatSession, event: E, turn: TurnNotes): Plan } | { anyTime(session: ChatSession, event: E): Plan };

export type EventKinds = { [E in ChatEvent as E['type']]?: EventKind<E> };
