// A message that must not reach a shell's provider goes on with a model on this computer, in a new conversation.
import { LOCAL_PROVIDER } from '@lumivane/ai/local-host';
import type { ModelRef } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  type ChatMessage,
  createTransferChat,
  type ImageData,
  lastTransfer,
  newChatId,
  returnToComposer,
  sendTurn,
  sessionKey,
  sessionOf,
  VIBE,
} from '../../chat/index.ts';
import { attempt } from '../../composer/index.ts';
import { corvash } from '../../hub/index.ts';
import { findModel, loadModels, notePickedModel } from '../../models/index.ts';
import { showChat } from '../../zarize/index.ts';
import { REVAZEZ, transferChat } from './transfer.ts';

/** The model of the privacy settings. Rejects with the reason when it can't answer. */
export async function localModelCheck(): Promise<ModelRef> {
  const { local: key } = await corvash().privacyGet();
  if (!key) throw new Error(tx('还没有选本机模型'));
  const status = await useAppStore.getState().platform?.local?.status();
  const installed = status?.models.find((model) => model.key === key);
  if (!installed) throw new Error(tx('本机模型不见了：{key}', { key }));
  const model = { provider: LOCAL_PROVIDER, model: key };
  if (installed.error || !installed.backend || !findModel(await loadModels(), model))
    throw new Error(installed.error || tx('这个本机模型现在不能用'));
  return model;
}

/** The new conversation has its model from the start, so that nothing in it can go to another. */
async function localChatFor(key: string): Promise<string> {
  const model = await localModelCheck();
  const { harness, forkBase, messages, project } = sessionOf(key);
  notePickedModel(model);
  if (harness?.session || forkBase || lastTransfer(messages) >= 0) return transferChat(key, REVAZEZ, { model });
  if (!project) throw new Error(tx('先选一个项目文件夹'));
  const chatId = newChatId();
  await createTransferChat(key, sessionKey(VIBE, chatId), { engine: 'flash', model });
  await showChat(chatId);
  return sessionKey(VIBE, chatId);
}

/** After a failure, which is shown, the message is back in the composer. */
export async function routeTurnToLocalModel(key: string, held: ChatMessage, images?: ImageData[]): Promise<void> {
  const { text, sent = text, auto, skill, images: paths, files, card, notes, chips } = held;
  const attach = { images: paths, files, card, notes, chips };
  const routed = await attempt(
    async () => void sendTurn(await localChatFor(key), sent, { display: text, images, attach, auto, skill }),
  );
  if (!routed && !auto) returnToComposer(key, held, images);
}
