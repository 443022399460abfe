import { type AnswerPorts, type ChatEvent, type ChatMessage, createAnswers, isStreamed } from '@lumivane/ai/chat';
import type { TalkState } from '@lumivane/core/conversations';
import { type StoredMessage, stored } from './files.ts';

/** What comes within such a time makes one change. */
const BATCH_TIME = 30;
/** The conversation's file may be changing just now, or be damaged. */
const RETRY_PAUSE = 1000;
const TRIES = 10;

type Change = (talk: TalkState<StoredMessage>) => Partial<TalkState<StoredMessage>> | null;

export interface AnsweringPorts extends Pick<AnswerPorts<StoredMessage>, 'queued' | 'leave'> {
  /** False where the conversation was deleted. */
  edit(change: Change): Promise<boolean>;
}

export type Answering = ReturnType<typeof createAnswering>;

/** Puts what agents do into a conversation: the first word at once, and what streams after it in batches. */
export function createAnswering({ edit, ...ports }: AnsweringPorts, question?: ChatMessage) {
  const answers = createAnswers({ ...stored, ...ports });
  let begun: Promise<boolean> | undefined;
  let isWorking = false;
  let latest: Promise<void> = Promise.resolve();

  /** Puts the turn's question into the conversation. False where that was deleted. */
  function begin(): Promise<boolean> {
    begun ??= question ? edit((talk) => answers.begin(talk, question)) : Promise.resolve(true);
    return begun.catch((error) => {
      begun = undefined;
      throw error;
    });
  }

  async function put(): Promise<void> {
    if (!(await begin()) || !(await edit(answers.take))) answers.forget();
  }

  /** Resolves when the conversation has all that was heard until now. */
  function settle(): Promise<void> {
    if (answers.hasHeard()) latest = put();
    return latest;
  }

  async function work(): Promise<void> {
    if (isWorking) return;
    isWorking = true;
    for (let failures = 0; answers.hasHeard() && failures < TRIES; ) {
      const isDone = await settle().then(
        () => true,
        () => false,
      );
      failures = isDone ? 0 : failures + 1;
      await new Promise((resolve) => setTimeout(resolve, isDone ? BATCH_TIME : RETRY_PAUSE));
    }
    isWorking = false;
  }

  return {
    settle,
    begin,
    hear(event: ChatEvent): void {
      answers.hear(event);
      // What follows it, such as a card, may belong to it.
      if (!isStreamed(event)) settle().catch(() => {});
      void work();
    },
    stop: answers.stop,
    /** For a turn that could not start, and perhaps `why`. */
    withdraw: (why?: Partial<ChatMessage>): Promise<boolean> =>
      edit((talk) => (why ? answers.refuse(talk, why) : { shown: { running: null } })),
  };
}
