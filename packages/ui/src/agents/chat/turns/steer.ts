import { sessionOf } from '../state/index.ts';
import { answerWithText } from './cards.ts';
import { isOnPhoneHub } from './phone-hub.ts';
import { enqueue, type QueueOptions } from './queue.ts';
import { sendTurn } from './send.ts';
import { returnToComposer } from './sent.ts';
import { dropUnsent } from './unsent.ts';

/**
 * Hands a message to the running turn; `done` learns whether the engine took it. When no turn runs, the message is sent
 * as a turn of its own, unless there is a `done` to decide that.
 */
export function steerOrQueue(
  key: string,
  text: string,
  options: QueueOptions = {},
  done?: (taken: boolean) => void,
): void {
  const session = sessionOf(key);
  const { auto, images, attach = {}, display = text } = options;
  const isPlain = !auto && !images && display.trim() === text.trim() && Object.keys(attach).length === 0;
  const answering = session.running && isPlain && text.trim() && answerWithText(key, text.trim());
  if (answering)
    void answering.then((taken) => {
      if (done) done(taken);
      else if (!taken) returnToComposer(key, { text });
      if (options.id) dropUnsent(options.id);
    });
  else if (!text.trim() && !images?.length) done?.(false);
  else if (!done || isOnPhoneHub(key)) void sendTurn(key, text, options).then(() => done?.(true));
  else if (sessionOf(key).running) void enqueue(key, text, options).then(done);
  else done(false);
}
