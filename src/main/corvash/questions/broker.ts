import { randomBytes } from 'node:crypto';
import type { AskAnswers, AskCard, AskOutcome, AskQ, AskReq } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import type { Send } from '../adapter/index.ts';

const MAX_TEXT = 8000;
const MAX_PICKS = 50;

const isText = (value: unknown) => typeof value === 'string' && value.length <= MAX_TEXT;
const isPicks = (value: unknown) =>
  Array.isArray(value) && value.length > 0 && value.length <= MAX_PICKS && value.every(isText);

/** Null unless every question has an answer of its shape, or may go without. An answer need not be one of the options. */
export function cleanAnswers(questions: AskQ[], raw: unknown): AskAnswers | null {
  if (!isRecord(raw)) return null;
  const answered = questions.filter(({ key, optional }) => !optional || raw[key] !== undefined);
  if (!answered.every(({ key, multi }) => (multi ? isPicks : isText)(raw[key]))) return null;
  return Object.fromEntries(answered.map(({ key }) => [key, raw[key]])) as AskAnswers;
}

export type Asks = ReturnType<typeof createAsks>;

/** Shows a card to all who follow a chat. The first valid answer wins. */
export function createAsks(newId = () => randomBytes(6).toString('hex')) {
  const waiting = new Map<string, { card: AskCard; settle(answers: AskAnswers | null): void }>();
  const waitingIn = (sid: string) => [...waiting.values()].filter(({ card }) => card.sid === sid);

  return {
    /** Null when the card was cancelled or the turn stopped. */
    ask: (sid: string, { questions, title, detail, kind }: AskReq, send: Send, signal?: AbortSignal) =>
      new Promise<AskAnswers | null>((resolve) => {
        if (signal?.aborted || questions.length === 0) return resolve(null);
        const id = newId();
        const shown = { id, questions, ...(title && { title }), ...(detail && { detail }), ...(kind && { kind }) };
        const withdraw = () => settle(null);
        function settle(answers: AskAnswers | null): void {
          if (!waiting.delete(id)) return;
          signal?.removeEventListener('abort', withdraw);
          resolve(answers);
          send({ type: 'ask_done', id, state: answers ? 'answered' : 'cancelled' });
        }
        waiting.set(id, { card: { ...shown, sid }, settle });
        signal?.addEventListener('abort', withdraw);
        send({ type: 'ask_user', ...shown });
      }),

    /** Null cancels. */
    answer(sid: string, id: string, raw: unknown): AskOutcome {
      const entry = waiting.get(id);
      if (entry?.card.sid !== sid) return 'gone';
      const answers = cleanAnswers(entry.card.questions, raw);
      if (!answers && raw !== null) return 'bad';
      entry.settle(answers);
      return 'ok';
    },

    /** Oldest first; without a chat, those of all chats. */
    pending: (sid?: string): AskCard[] => (sid ? waitingIn(sid) : [...waiting.values()]).map(({ card }) => card),

    cancel(sid: string): void {
      for (const { settle } of waitingIn(sid)) settle(null);
    },

    count: (sid: string): number => waitingIn(sid).length,
  };
}
