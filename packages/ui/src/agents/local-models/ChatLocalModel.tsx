import { LOCAL_PROVIDER } from '@lumivane/ai/local-host';
import type { ModelRef } from '@lumivane/core/channels';
import { useEffect } from 'react';
import { onChatDeleted, sessionOf, stopTurn } from '../chat/index.ts';
import type { ChatViewProps } from '../chat-places/index.ts';
import { attempt, useChatModel } from '../composer/index.ts';
import { useModels } from '../models/index.ts';
import { LocalModelLoading } from './LocalModelLoading.tsx';
import { localService } from './service.ts';

/** Several chats side by side hear of the same pick. */
let warmedPick: ModelRef | undefined;

function warmPicked({ lastPicked }: { lastPicked?: ModelRef }, before: { lastPicked?: ModelRef }): void {
  if (lastPicked === before.lastPicked || lastPicked === warmedPick) return;
  warmedPick = lastPicked;
  void attempt(() => localService()?.warm(lastPicked?.provider === LOCAL_PROVIDER ? lastPicked.model : null));
}

/** In view or not: who only looks something up elsewhere must not wait for the model again. */
const chatsWithModel = new Set<string>();

function selectLocal(chat: string, key?: string): void {
  if (key) chatsWithModel.add(chat);
  else if (!chatsWithModel.delete(chat)) return;
  localService()
    ?.use(chat, key ?? null)
    .catch(() => {});
}

/** Has a local model loaded when it is picked, keeps it while a chat has it selected, and shows its loading. */
export default function ChatLocalModel({ sessionKey }: ChatViewProps) {
  const model = useChatModel(sessionKey);
  const modelKey = model?.provider === LOCAL_PROVIDER ? model.id : undefined;
  useEffect(() => useModels.subscribe((state, before) => warmPicked(state, before)), []);
  useEffect(() => selectLocal(sessionKey, modelKey), [sessionKey, modelKey]);
  useEffect(() => onChatDeleted((key) => selectLocal(key)), []);
  // A turn that waits for the model would only load it again.
  const stopWaitingTurn = () => sessionOf(sessionKey)?.running && void stopTurn(sessionKey);
  return modelKey ? <LocalModelLoading modelKey={modelKey} onCancel={stopWaitingTurn} /> : null;
}
