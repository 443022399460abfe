import type { ChatEvent } from './events/kinds.ts';
import { isPiece, planOf } from './events/plan.ts';
import { withFinalAnswer } from './events/turn-end.ts';
import { openAnswer } from './messages.ts';
import type { ChatMessage, ChatSession, TurnNotes } from './types.ts';

/** What a turn has made of a conversation, from its question on. It needs no page that shows it. */
export function createAnswers(question: Partial<ChatMessage> & { text: string }) {
  const notes: TurnNotes = { userMs: 0 };
  const session: ChatSession = {
    ...{ chatId: '', queued: [], loaded: true, running: true },
    messages: [{ ...question, role: 'user', tools: [] }, openAnswer()],
  };
  /** What comes often waits until something else comes, or somebody looks. */
  let latest: ChatEvent | undefined;

  function take(event: ChatEvent): boolean {
    const { turn, next, messages, queued, reconnecting, ...others } = planOf(session, event, notes);
    Object.assign(notes, turn);
    if (messages) session.messages = messages;
    return messages !== undefined && Object.keys(others).length === 0;
  }

  function takeLatest(): void {
    const event = latest;
    latest = undefined;
    if (event) take(event);
  }

  return {
    /** Tells whether all that the event says stands in the messages now. */
    hear(event: ChatEvent): boolean {
      if (isPiece(event) && latest && isPiece(latest) && latest.type === event.type) {
        latest = { ...latest, text: latest.text + event.text };
        return true;
      }
      const isNext = latest?.type === 'widget_delta' && event.type === 'widget_delta' && latest.id === event.id;
      if (!isNext) takeLatest();
      if (!isPiece(event) && event.type !== 'widget_delta') return take(event);
      latest = event;
      return true;
    },
    end(stopped: boolean): void {
      takeLatest();
      session.messages = withFinalAnswer(session, stopped, notes.cut);
    },
    messages(): ChatMessage[] {
      takeLatest();
      return session.messages;
    },
  };
}

export type Answers = ReturnType<typeof createAnswers>;
