import { tx } from '@lumivane/core/i18n';
import { deriveTitle } from '../file.ts';
import { closeAnswer, finishAnswer, hasBackgroundSubs, isEmptyAnswer, isHubChat, withAsks } from '../messages.ts';
import { failure, remark } from '../remarks.ts';
import { withoutStaleCards } from '../settle.ts';
import type { ChatMessage, ChatSession, TurnNotes } from '../types.ts';

const noReplyText = ({ vibeMode = 'full', engine }: ChatSession): string =>
  vibeMode !== 'full' && engine !== 'harness'
    ? tx(
        '这一轮没有收到模型的回复（模型什么都没返回）。可以点重试；总是这样的话，换个模型试试，或者检查 Reruvovid 的系统提示词和工具。',
      )
    : tx('这一轮没有收到模型的回复（模型什么都没返回）。可以点重试，或换个模型试试。');

/** `cut`: the model has reached its length limit, and again when it was told to go on. */
export function withFinalAnswer(session: ChatSession, stopped: boolean, cut = false): ChatMessage[] {
  const { messages } = session;
  const last = messages.at(-1);
  if (last?.role !== 'assistant' || last.transfer) return messages;
  const isEmpty = isEmptyAnswer(last);
  if (isEmpty && last.follow) return messages.slice(0, -1);
  // A shell's turn does not begin when the user cancels the card that comes before it.
  const declined = isEmpty && isHubChat(session) && last.approvals?.length;
  const answer = finishAnswer(last);
  if (stopped || declined) return messages.with(-1, { ...answer, ...remark(tx('已停止')) });
  if (isEmpty) return messages.with(-1, { ...answer, ...failure(noReplyText(session)) });
  const isCut = cut && !last.error;
  return messages.with(-1, {
    ...answer,
    ...(isCut && remark(tx('回答到了长度上限，还没有写完。说「继续」就会接着写。'))),
  });
}

/** The conversation without its last question, which never left the computer. */
export function takeBack(session: ChatSession): [question: ChatMessage | undefined, Partial<ChatSession>] {
  const index = session.messages.findLastIndex(({ role }) => role === 'user');
  if (index < 0) return [undefined, {}];
  const messages = session.messages.slice(0, index);
  const isFirst = !messages.slice(session.sideBase).some(({ role }) => role === 'user');
  const title = isFirst && session.title === deriveTitle(session) ? undefined : session.title;
  return [session.messages[index], { messages, title }];
}

/** Given the session with its final answer. What is still queued stays, until the user lets it go on. */
export function closeHubTurn(session: ChatSession): Partial<ChatSession> {
  const { messages, queued, privacy, forkBase, harness, turnOpen } = session;
  const last = messages.at(-1);
  const hasAnswered = last?.role === 'assistant' && !isEmptyAnswer(last) && !last.error && !last.note;
  return {
    messages: withAsks(messages, ({ status, async }) => status === 'wait' && !async, { status: 'cancelled' }),
    queuePaused: queued.length > 0 || undefined,
    privacy: privacy?.gate ? undefined : privacy,
    forkBase: hasAnswered && harness?.session && messages.length > (forkBase ?? 0) + 1 ? undefined : forkBase,
    turnOpen: hasBackgroundSubs(messages) ? turnOpen : undefined,
    ...{ turnMarker: undefined, sharedRoot: undefined },
  };
}

/** How the conversation stands after its turn. `withheld` is a question that never left the computer. */
export function closeTurn(
  session: ChatSession,
  stopped: boolean,
  { withheld: isWithheld, cut }: TurnNotes,
): Partial<ChatSession> & { withheld?: ChatMessage | undefined } {
  const onHub = isHubChat(session);
  const [withheld, final] = isWithheld
    ? takeBack(session)
    : [undefined, { messages: withFinalAnswer(session, stopped, cut && !onHub) }];
  return {
    ...{ running: false, reconnecting: undefined, withheld },
    ...(stopped && { stopped }),
    ...final,
    ...(onHub && closeHubTurn({ ...session, ...final })),
  };
}

/** How a shell's turn stands whose end the page has missed. */
export function endedMeanwhile(session: ChatSession, interrupted: boolean, withheld?: boolean): ChatSession {
  const saved = withoutStaleCards(session.messages, false);
  const last = saved.at(-1);
  // How long it took is not known any more.
  const messages = last?.unfinished ? saved.with(-1, { ...last, started: undefined }) : saved;
  let closed = { ...session, messages, running: false, reconnecting: undefined, bg: undefined };
  if (withheld) {
    closed = Object.assign(closed, takeBack(closed)[1]);
  } else if (last?.unfinished && !last.error && interrupted && !(isEmptyAnswer(last) && last.follow)) {
    closed = Object.assign(closed, { messages: messages.with(-1, closeAnswer(last)), interrupted: true });
  } else if (last?.unfinished) closed.messages = withFinalAnswer(closed, false);
  return { ...closed, ...closeHubTurn(closed) };
}
