import { LOCAL_PROVIDER } from '@lumivane/ai/local-host';
import type { ModelRef } from '@lumivane/core/channels';
import { useEffect } from 'react';
import { sessionOf, stopTurn } from '../chat/index.ts';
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

/** Has a local model loaded when it is picked, keeps it while the chat is in view, and shows its loading. */
export default function ChatLocalModel({ sessionKey }: ChatViewProps) {
  const model = useChatModel(sessionKey);
  const modelKey = model?.provider === LOCAL_PROVIDER ? model.id : undefined;
  useEffect(() => useModels.subscribe((state, before) => warmPicked(state, before)), []);
  useEffect(() => {
    if (!modelKey) return;
    const select = (key: string | null) =>
      void localService()
        ?.use(sessionKey, key)
        .catch(() => {});
    select(modelKey);
    return () => select(null);
  }, [sessionKey, modelKey]);
  // A turn that waits for the model would only load it again.
  const stopWaitingTurn = () => sessionOf(sessionKey)?.running && void stopTurn(sessionKey);
  return modelKey ? <LocalModelLoading modelKey={modelKey} onCancel={stopWaitingTurn} /> : null;
}
