/*
 * Picks one waiting card out of all bots' pending cards and shows it in a dock over the page, with
 * a count of the others. Cards that are already visible elsewhere are filtered out, stopped work
 * goes before drafts, and the front card must hold its place for a moment before it appears.
 * Answering happens inside BotCard; the dock moves on when the store's pending list changes.
 */
import type { PendingCard } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { type CSSProperties, useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { Dock, useSpokenDock } from '../../agents/thread/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { BotAvatar, botColor } from '../list/index.ts';
import { connectBots, openBotChat, useBotsStore } from '../store/index.ts';
import { useScreenView } from '../watching.ts';
import { useSeenCards } from './answering.ts';
import { BotCard, titleOf } from './BotCard.tsx';

const DELAY_MS = 400;

/** Brings a bot's waiting card before the owner, wherever in the window they are. */
export function BotApprovalDock() {
  // The selector builds a new object on each call, so it needs the shallow comparison to avoid
  // rendering without a change.
  const { pending, bots, chats } = useBotsStore(useShallow(({ pending, bots, chats }) => ({ pending, bots, chats })));
  const seen = useSeenCards();
  const watched = useScreenView(({ bot }) => bot);
  const platform = useAppStore((app) => app.platform);
  const mode = useAppStore((app) => app.mode);
  const covered = useAppStore((app) => app.settingsOpen);
  const [ready, setReady] = useState('');

  // Also opens the chat that the platform asks for. What `onOpen` returns becomes the effect's
  // cleanup.
  useEffect(() => {
    void connectBots();
    return platform?.bots?.onOpen(({ botId, chatId }) => openBotChat(botId, chatId));
  }, [platform]);
  // Who works on the bot's screen finishes there.
  const isThere = ({ botId, card }: PendingCard) =>
    botId === watched && (card.kind === 'computer' || card.status === 'human');
  // The bots' list shows who waits with a draft.
  const isListed = ({ card }: PendingCard) => mode === 'bot' && !covered && card.kind === 'draft';
  // A card seen in its chat is skipped, unless the settings cover the window: then it counts as
  // unseen.
  const waiting = pending.filter((one) => !isThere(one) && !isListed(one) && (covered || !seen[one.card.id]));
  // A draft can wait longer than work that has stopped.
  const [front, ...others] = waiting.toSorted(
    (a, b) => Number(a.card.kind === 'draft') - Number(b.card.kind === 'draft'),
  );
  const id = front?.card.id ?? '';
  // A new front card restarts the wait. If one is replaced after 200 ms, the next still gets its
  // full 400 ms, and the first never shows.
  useEffect(() => {
    const timer = setTimeout(() => setReady(id), DELAY_MS);
    return () => clearTimeout(timer);
  }, [id]);

  // `front` is checked as well, because without a card `id` falls back to a string that `ready`
  // may equal.
  const isShown = !platform?.viaRemote && front !== undefined && ready === id;
  // Has to stand before the early return, as a hook; undefined tells it that nothing is shown.
  useSpokenDock(isShown ? { id, title: titleOf(front.card) } : undefined, tx('Bot 等你确认'));
  // On a phone it would lie over the list, whose rows say who waits.
  if (!isShown) return null;
  const { botId, chatId, card } = front;
  const bot = bots[botId]?.bot;
  const from = `${bot?.name ?? 'Bot'} · ${chats[chatId]?.title || tx('对话')}`;
  return (
    <Dock
      id={id}
      title={titleOf(card)}
      label={tx('Bot 等你确认')}
      from={from}
      link={
        <button
          type="button"
          className="chat-link bot-line"
          title={tx('回到这段对话')}
          onClick={() => openBotChat(botId, chatId)}
        >
          <BotAvatar avatar={bot?.avatar} size={16} />
          {from}
        </button>
      }
      others={others.length}
      className="bot-dock"
      style={{ '--tint': botColor(bot?.avatar.color ?? '') } as CSSProperties}
    >
      <BotCard key={id} botId={botId} chatId={chatId} card={card} docked />
    </Dock>
  );
}
