// A shell's questions. Unlike approvals they come as events, and may be several on one card.
import type { AskAnswers } from '@lumivane/core/channels';
import { withAssistantMessage } from '../state/messages.ts';
import { platform, toastError } from '../state/platform.ts';
import { patchSession, sessionOf } from '../state/store.ts';
import { turns } from '../state/turns.ts';
import type { AskEntry, ChatMessage } from '../state/types.ts';
import { answerApproval } from './approvals.ts';
import { withoutPublishing } from './mirror.ts';
import { saveChatSoon } from './save.ts';
import { sendTurn } from './send.ts';

/** Changes every question that fits. Messages without one stay the same objects. */
export const withAsks = (messages: ChatMessage[], fits: (ask: AskEntry) => boolean, change: Partial<AskEntry>) =>
  messages.map((message) =>
    message.asks?.some(fits)
      ? { ...message, asks: message.asks.map((ask) => (fits(ask) ? { ...ask, ...change } : ask)) }
      : message,
  );

const findAsk = (messages: ChatMessage[], id: string) =>
  messages.flatMap(({ asks = [] }) => asks).find((ask) => ask.id === id);

/** `refresh` marks a question that has waited through a reload. */
export function addAsk(messages: ChatMessage[], card: Omit<AskEntry, 'status'>, refresh = false): ChatMessage[] {
  if (!findAsk(messages, card.id))
    return withAssistantMessage(messages, ({ asks = [] }) => ({ asks: [...asks, { ...card, status: 'wait' }] }));
  return refresh ? withAsks(messages, ({ id }) => id === card.id, { status: 'wait' }) : messages;
}

const answerText = ({ questions }: AskEntry, answers: AskAnswers): string =>
  questions.map(({ key, question }) => `${question}\n→ ${[answers[key] ?? []].flat().join(', ')}`).join('\n\n');

/** Null cancels the question. Tells whether the answer was taken. */
export async function answerAsk(key: string, id: string, answers: AskAnswers | null): Promise<boolean> {
  const ask = findAsk(sessionOf(key).messages, id);
  if (ask?.status !== 'wait') return false;
  if (!ask.async) {
    const asked = platform().agent.corvash.askAnswer(key, id, answers) as Promise<{ ok: boolean }>;
    if (!(await asked.catch(toastError))?.ok) return false;
  }
  const settle = () => {
    const change: Partial<AskEntry> = answers ? { status: 'answered', answers } : { status: 'cancelled' };
    patchSession(key, { messages: withAsks(sessionOf(key).messages, (each) => each.id === id, change) });
  };
  if (sessionOf(key).running && !turns.has(key)) withoutPublishing(settle);
  else settle();
  saveChatSoon(key);
  if (ask.async && answers) void sendTurn(key, answerText(ask, answers));
  return true;
}

/** Gives typed text to a waiting card that takes text: a single open question, or a plan. Undefined when there is none. */
export function answerWithText(key: string, text: string): Promise<boolean> | undefined {
  const { asks, approvals } = sessionOf(key).messages.at(-1) ?? {};
  const ask = asks?.find(({ status, questions, async }) => status === 'wait' && !async && questions.length === 1);
  const question = ask?.questions[0];
  if (question?.other) return answerAsk(key, ask!.id, { [question.key]: question.multi ? [text] : text });
  const card = approvals?.find(({ status, plan }) => status === 'wait' && plan);
  return card && answerApproval(key, card.id, 'allow', text).then(() => true);
}
