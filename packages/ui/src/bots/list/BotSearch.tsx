import { type BotSearchHit, GROUP_OWNER } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { timeAgo } from '../../agents/composer/index.ts';
import { askHost, botErrorText, botsState, openBotChat, useBotsStore } from '../store/index.ts';
import { BotAvatar } from './BotAvatar.tsx';
import { GroupAvatar } from './groups.tsx';
import { ListRow } from './ListRow.tsx';

const TYPING_PAUSE = 250;
const MOST = 50;

interface Found {
  query: string;
  hits: BotSearchHit[];
  error?: string;
}

/** What all computers that answer have of it, the latest first. */
async function search(q: string): Promise<Found> {
  const computers = Object.entries(botsState().hosts).filter(([, { online }]) => online);
  const answers = await Promise.allSettled(computers.map(([key]) => askHost(key, 'chats.search', { q, limit: MOST })));
  const hits = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value.hits : []));
  const failure = answers.find((answer) => answer.status === 'rejected');
  return {
    query: q,
    hits: hits.sort((a, b) => b.at - a.at).slice(0, MOST),
    ...(failure && { error: botErrorText(failure.reason) }),
  };
}

/** The places in the bots' chats that hold the words. */
export function BotSearchResults({ query, now }: { query: string; now: number }) {
  const [found, setFound] = useState<Found>();
  const bots = useBotsStore((state) => state.bots);
  const chats = useBotsStore((state) => state.chats);
  useEffect(() => {
    let wanted = true;
    const timer = setTimeout(() => void search(query).then((next) => wanted && setFound(next)), TYPING_PAUSE);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [query]);
  if (!found) return null;
  const { hits, error } = found;
  return (
    <>
      {error && (
        <p className="chat-none" role="alert">
          {error}
        </p>
      )}
      {hits.length === 0 && !error && found.query === query && <p className="chat-none">{tx('没有找到这样的对话')}</p>}
      <ul>
        {hits.map(({ botId, chatId, seq, at, title, text }) => (
          <ListRow
            key={`${chatId}:${seq}`}
            avatar={
              botId === GROUP_OWNER ? (
                <GroupAvatar members={chats[chatId]?.members} size={36} />
              ) : (
                <BotAvatar avatar={bots[botId]?.bot.avatar} size={36} />
              )
            }
            name={
              <>
                <b>{title || bots[botId]?.bot.name || tx('对话')}</b>
                <small>{timeAgo(new Date(at).toISOString(), now)}</small>
              </>
            }
            line={text}
            needs={false}
            unread={false}
            selected={false}
            onOpen={() => openBotChat(botId, chatId, seq)}
          />
        ))}
      </ul>
    </>
  );
}
