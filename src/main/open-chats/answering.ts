import { type ChatEvent, type ChatMessage, createAnswers } from '@lumivane/ai/chat';
import type { TalkState } from '@lumivane/core/conversations';
import { type StoredMessage, stored } from './files.ts';

/** What comes within such a time makes one change. */
const BATCH_TIME = 30;
/** Its file may be changing just now. */
const RETRY_PAUSE = 1000;

type Change = (talk: TalkState<StoredMessage>) => Partial<TalkState<StoredMessage>>;

export interface AnsweringPorts {
  edit(change: Change): Promise<void>;
  /** Has a page do what only a page can. */
  leave(event: ChatEvent): void;
  /** The turn is over in the conversation. */
  ended(): void;
}

export type Answering = ReturnType<typeof createAnswering>;

/** Puts what an agent does into its conversation: the first word at once, and what streams after it in batches. */
export function createAnswering({ edit, leave, ended }: AnsweringPorts, question?: ChatMessage) {
  const answers = createAnswers({ ...stored, leave }, question);
  let isWorking = false;
  let isOver = false;

  /** Whoever looks until then finds the turn at work. */
  function close(change: Change): Promise<void> {
    isOver = true;
    return edit((talk) => {
      ended();
      return change(talk);
    }).finally(ended);
  }

  async function work(): Promise<void> {
    if (isWorking) return;
    isWorking = true;
    while (answers.hasHeard() && !isOver) {
      const pause = await edit(answers.take).then(
        () => BATCH_TIME,
        () => RETRY_PAUSE,
      );
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
    isWorking = false;
  }

  return {
    begin: (): Promise<void> => edit(answers.begin),
    hear(event: ChatEvent): void {
      answers.hear(event);
      void work();
    },
    /** Resolves when the conversation has all that was heard. */
    end: (stopped: boolean): Promise<void> => close((talk) => answers.end(talk, stopped)),
    /** For a turn that could not start: its page shows why. */
    withdraw: (): Promise<void> => close(() => ({ shown: { running: null } })),
  };
}
