/*
 * Tells a conversation's next turn which background work ended with the application. Loading
 * fetches the names, sending adds them as context, and the end of a turn clears them here and in
 * the agent.
 */
import { mt } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { platform } from '../state/index.ts';
import { onChatLoaded, onTurnEnd, registerSendContext } from './hooks.ts';

/** By conversation, what ran beside it and ended with the application. Its next turn tells the model. */
export const endedWork = create<Record<string, string[] | undefined>>(() => ({}));

onChatLoaded(async (key) => {
  const names = await platform().agent.endedWork(key);
  // Zustand merges this in, so the names of other conversations stay.
  if (names.length > 0) endedWork.setState({ [key]: names });
});

registerSendContext((key) => {
  const list = endedWork.getState()[key]?.join('\n');
  return list
    ? mt(
        `Lumivane 重新启动过。这些在后台的工作那时都结束了，不会再有消息：\n${list}`,
        `Lumivane was restarted. This background work ended with it, and you will hear no more of it:\n${list}`,
      )
    : undefined;
});

onTurnEnd((key) => {
  if (!endedWork.getState()[key]) return;
  endedWork.setState({ [key]: undefined });
  return platform().agent.forgetEndedWork(key);
});
