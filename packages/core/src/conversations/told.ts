import type { Change } from './exchanges.ts';

// What pages and the main process say to each other of a conversation.

export type Fields = Record<string, unknown>;

/** What becomes different. A null takes a field away. */
export interface TalkChange<M = unknown> {
  messages?: Change<M> | undefined;
  /** What its file holds beside the messages. */
  fields?: Fields | undefined;
  /** What only windows show, such as whether a turn runs. */
  shown?: Fields | undefined;
}

/** How far a page knows a conversation. */
export interface KnownTalk {
  /** Of the last change that it has seen; 0 where it knows the file alone. */
  number: number;
  /** When that file was saved; null where there was none. */
  updated: string | null;
}

export interface SaidChange<M = unknown> extends TalkChange<M>, KnownTalk {}

export interface ToldChange<M = unknown> extends TalkChange<M> {
  number: number;
  /** The change that this one follows; below 0 where all has to be asked for. */
  before: number;
  /** Until then the conversation was what its file says, which was saved at this time. */
  updated?: string | null | undefined;
}

export interface TakenChange {
  number: number;
  /** The change before it, or 0 where the conversation was what its file says. */
  before: number;
  /** The questions that this change has taken away, and none before it. */
  gone: string[];
  /** Not all was taken as it was said: the page speaks of an older state. */
  hasMissed?: boolean;
}

/**
 * Why the main process does not take what a page says: the conversation has `changed` since the page has looked, or its
 * file is `missing`, and the page has to say all that it holds.
 */
export type Refusal = 'changed' | 'missing';

/** All that a page needs to go on with a conversation. */
export interface WholeTalk<M = unknown> {
  number: number;
  shown: Fields;
  /** Absent where the page has them already. */
  fields?: Fields;
  messages?: M[];
  /** Something else has written the file since the page has looked. */
  isFromOutside?: boolean;
  /** What the page had said since the last save may be missing, and is for the page to say again. */
  hasForgotten?: boolean;
}
