import { tx } from '@lumivane/core/i18n';
import { closeAnswer, withAsks } from './messages.ts';
import { failure } from './remarks.ts';
import type { ApprovalCard, AskEntry, ChatMessage } from './types.ts';

/**
 * A saved card that waits says nothing of now. Within a running turn it goes, since the main process sends those again
 * that still wait, unless it is known to be `waiting`; otherwise it ended with its turn.
 */
export function withoutStaleCards(
  messages: ChatMessage[],
  running: boolean,
  waiting: readonly number[] = [],
): ChatMessage[] {
  const settle = (card: ApprovalCard): ApprovalCard[] => {
    if (card.status !== 'wait' || waiting.includes(card.id)) return [card];
    return running ? [] : [{ ...card, status: 'deny', stopped: true }];
  };
  // An asynchronous question outlives its turn: the answer is the next message.
  const isOver = ({ status, async }: AskEntry) => status === 'wait' && !async;
  return (running ? messages : withAsks(messages, isOver, { status: 'cancelled' })).map((message) =>
    message.approvals?.some(({ status }) => status === 'wait')
      ? { ...message, approvals: message.approvals.flatMap(settle) }
      : message,
  );
}

/** Saved messages as they stand when no turn runs. */
export function settleMessages(saved: ChatMessage[]): ChatMessage[] {
  const messages = withoutStaleCards(saved, false);
  const answer = messages.at(-1);
  if (!answer?.unfinished) return messages;
  return messages.with(-1, { ...failure(tx('这一轮被中断了，没有做完。')), ...closeAnswer(answer) });
}
