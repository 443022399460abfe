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

export interface SaidChange<M = unknown> extends TalkChange<M> {
  /** Of the last change that the page knows; 0 where the conversation began there. */
  number: number;
}

export interface ToldChange<M = unknown> extends TalkChange<M> {
  number: number;
  /** The change that this one follows; below 0 where all has to be asked for. */
  before: number;
}

export interface TakenChange {
  number: number;
  /** The change before it. */
  before: number;
  /** The conversation is not as the page has said it. */
  isOther: boolean;
}

/**
 * Why the main process does not take what a page says: the page knows the conversation as it was before something else
 * `changed` it, or all that is left of it is what the page holds, and the page has to say that.
 */
export type Refusal = 'changed' | 'missing';

/** All that a page needs to go on with a conversation. */
export interface WholeTalk<M = unknown> {
  number: number;
  shown: Fields;
  fields: Fields;
  messages: M[];
}
