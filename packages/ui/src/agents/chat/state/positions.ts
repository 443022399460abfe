// A hub conversation exists twice: here, and as the shell's own session. Each user message notes where its turn lies there.
import type { ChatEvent } from '../events/kinds.ts';
import type { ChatMessage } from './types.ts';

const opensTurn = ({ role, steered }: ChatMessage) => role === 'user' && !steered;

/** Index of the user message that opened the turn in which the message at `index` stands; -1 for none. */
export function turnStart(messages: readonly ChatMessage[], index: number): number {
  let at = index;
  while (at >= 0 && !opensTurn(messages[at]!)) at--;
  return at;
}

export const withoutHeads = (messages: ChatMessage[]): ChatMessage[] =>
  messages.some(({ kvrHead }) => kvrHead) ? messages.map(({ kvrHead: _, ...message }) => message) : messages;

/** `marker` is the `cp` of the message whose turn runs. */
export function hubEventOnMessages(
  messages: ChatMessage[],
  marker: string | undefined,
  event: ChatEvent,
): { messages: ChatMessage[]; marker: string | undefined } {
  const unchanged = { messages, marker };
  function bind(named: string | undefined, position: Partial<ChatMessage>) {
    const id = named ?? marker;
    const index = messages.findLastIndex((message) => (id ? message.cp === id : opensTurn(message)));
    const target = messages[index];
    if (!target) return unchanged;
    return { messages: messages.with(index, { ...target, ...position }), marker: marker ?? target.cp };
  }
  switch (event.type) {
    case 'injected':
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

export interface RewindTarget {
  /** The checkpoint to which the files return. */
  cp?: string;
  /** The shell's positions of the first turn to drop and of the last to keep. Either is enough. */
  drop?: string;
  keep?: string;
  /** The conversation can go back only as far as its last transfer. */
  toTransfer?: true;
}

export const lastTransfer = (messages: readonly ChatMessage[]): number =>
  messages.findLastIndex(({ transfer }) => transfer);

/** What going back to before the message at `index` must do; null where it can't be done. */
export function rewindTarget(messages: readonly ChatMessage[], index: number): RewindTarget | null {
  const isTyped = (message?: ChatMessage) => message?.role === 'user' && !message.auto;
  if (!isTyped(messages[index])) return null;
  const { kvrCp: cp, kvrHead } = messages[index]!;
  const transfer = lastTransfer(messages);
  if (index <= transfer) {
    const drop = messages.slice(transfer + 1).find(isTyped)?.kvrHead;
    return cp ? { cp, toTransfer: true, ...(drop && { drop }) } : null;
  }
  if (!cp && !kvrHead) return null;
  const before = turnStart(messages, index - 1);
  const keep = before > transfer ? messages[before]!.kvrHead : undefined;
  return { ...(cp && { cp }), ...(kvrHead && { drop: kvrHead }), ...(keep && { keep }) };
}
