/*
 * Shows who is still busy with work from this chat. The links lead to the helpers' own chats,
 * while the stop names just this chat and no helper.
 */
import type { ChatRef } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { ArrowRightLeft } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { useMayDo } from '../../frame/app/index.ts';
import { openBotChat, tryBots, useBotsStore } from '../store/index.ts';

/** The bots that work on what this chat has handed over, with the way to them and one stop for all. */
export function Helpers({ chatId, helpers }: { chatId: string; helpers: readonly ChatRef[] }) {
  // `map` builds a new array at every call; `useShallow` compares the names in it, without which
  // each result would count as a change. A missing bot gives an empty name, keeping the indexes in
  // step with `helpers`.
  const names = useBotsStore(useShallow(({ bots }) => helpers.map(({ botId }) => bots[botId]?.bot.name ?? '')));
  const mayStop = useMayDo('operate');
  return (
    <div className="bot-helpers" role="status">
      <ArrowRightLeft size={14} aria-hidden />
      <span>{tx('还在处理交出去的事：')}</span>
      {helpers.map((place, at) => (
        <button
          key={place.chatId}
          type="button"
          className="chat-link"
          onClick={() => openBotChat(place.botId, place.chatId)}
        >
          {names[at]}
        </button>
      ))}
      {mayStop && (
        <button type="button" className="dial" onClick={() => void tryBots('chat.stop', { chatId })}>
          {tx('停下')}
        </button>
      )}
    </div>
  );
}
