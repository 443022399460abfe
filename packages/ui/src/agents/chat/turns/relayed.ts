import { planOf } from '@lumivane/ai/chat';
import type { SteerMode } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { patchSession, sessionOf } from '../state/index.ts';
import { answerQuestion } from './cards.ts';
import { saveChat } from './save.ts';
import { sendTurn } from './send.ts';

const notStored = () => new Error(tx('电脑没能保存这条消息，请再试一次'));

/**
 * Takes a message that a phone has sent under `id`. It stands in the chat's file when this resolves, and before the shell
 * gets it, so that it is known when it comes again. Its turn goes on.
 */
export async function takeRelayed(key: string, text: string, id: string, mode: SteerMode = 'followUp'): Promise<void> {
  const { messages, queued } = sessionOf(key);
  if (messages.some(({ cp }) => cp === id) || queued.some((item) => item.id === id)) {
    if (await saveChat(key)) return;
    throw notStored();
  }
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  async function stored(): Promise<boolean> {
    resolve();
    // The words may be what the shell waits for.
    const isAnswer = (await answerQuestion(key, text.trim())) === true;
    if (isAnswer) {
      const { messages, queued } = planOf(sessionOf(key), { type: 'injected', id, steer: true });
      patchSession(key, { ...(messages && { messages }), ...(queued && { queued }) });
    }
    return isAnswer;
  }
  sendTurn(key, text, { mode, relayed: { id, stored } }).then(() => reject(notStored()), reject);
  return promise;
}
