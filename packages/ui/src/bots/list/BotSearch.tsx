/*
 * Shows what a query finds in the chats: first those from the store whose titles match, then the
 * hits that the online computers send back. Hosts are asked after a pause in typing, and their
 * answers are kept in state with the query they belong to, while titles are matched anew on each
 * render. A chat with hits is dropped from the title matches, so it does not stand there twice.
 * The query is expected trimmed and not empty, as the sidebar passes it.
 */
import { type BotChat, type BotSearchHit, GROUP_OWNER } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { timeAgo } from '../../agents/composer/index.ts';
import { askHost, botErrorText, botsState, openBotChat, useBotsStore } from '../store/index.ts';
import { BotAvatar } from './BotAvatar.tsx';
import { GroupAvatar } from './groups.tsx';
import { ListRow } from './ListRow.tsx';

/**
 * In milliseconds. Each change of the query starts the wait again, so typing two letters 100 ms
 * apart asks the hosts once.
 */
const TYPING_PAUSE = 250;
/**
 * Caps the answer of one host, the merged hits and the title matches, each for itself: three hosts
 * may send 150 hits, of which the latest 50 stay.
 */
const MOST = 50;

interface Found {
  query: string;
  hits: BotSearchHit[];
  error?: string;
}

/** What all computers that answer have of it, the latest first. */
async function search(q: string): Promise<Found> {
  const computers = Object.entries(botsState().hosts).filter(([, { online }]) => online);
  // Settled rather than plain all, so one host that fails does not lose the hits of the others.
  // The first failure is still shown beside them.
  const answers = await Promise.allSettled(computers.map(([key]) => askHost(key, 'chats.search', { q, limit: MOST })));
  const hits = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value.hits : []));
  const failure = answers.find((answer) => answer.status === 'rejected');
  return {
    query: q,
    hits: hits.sort((a, b) => b.at - a.at).slice(0, MOST),
    ...(failure && { error: botErrorText(failure.reason) }),
  };
}

/**
 * NFKC folds full-width and other compatibility forms, so a title with "ＡＢＣ" is found by "abc".
 */
const normalize = (text: string) => text.normalize('NFKC').toLowerCase();

/** The chats whose titles hold every word. A routine names its runs alike: those stand with it. */
function titled(chats: Record<string, BotChat>, query: string): BotChat[] {
  const words = normalize(query).split(/\s+/);
  return Object.values(chats)
    .filter(({ kind, title }) => kind !== 'routine-run' && words.every((word) => normalize(title).includes(word)))
    .sort((a, b) => (a.updated < b.updated ? 1 : -1))
    .slice(0, MOST);
}

/** The chats that are called so, and the places in them that hold the words. */
export function BotSearchResults({ query, now }: { query: string; now: number }) {
  // Keeps the former answer while the next one is on its way, so the list does not blink empty.
  // Until the first answer nothing is drawn, not even title matches.
  const [found, setFound] = useState<Found>();
  const bots = useBotsStore((state) => state.bots);
  const chats = useBotsStore((state) => state.chats);
  useEffect(() => {
    // Clearing the timer stops a search that has not begun; this flag drops the answer of one
    // already sent, which could otherwise overwrite a newer one.
    let wanted = true;
    const timer = setTimeout(() => void search(query).then((next) => wanted && setFound(next)), TYPING_PAUSE);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [query]);
  if (!found) return null;
  const { hits, error } = found;
  const named = titled(chats, query).filter(({ id }) => !hits.some(({ chatId }) => chatId === id));
  // Both kinds get one shape, with the time as an ISO string. Without a seq the chat opens as
  // such, with one at the place of the hit; seq also keeps the keys of several hits in one chat
  // apart.
  const rows = [
    ...named.map(({ id, botId, title, preview, updated }) => ({
      chatId: id,
      botId,
      title,
      text: preview,
      at: updated,
      seq: undefined,
    })),
    ...hits.map((hit) => ({ ...hit, at: new Date(hit.at).toISOString() })),
  ];
  return (
    <>
      {error && (
        <p className="chat-none" role="alert">
          {error}
        </p>
      )}
      {rows.length === 0 && !error && found.query === query && <p className="chat-none">{tx('没有找到这样的对话')}</p>}
      <ul>
        {rows.map(({ botId, chatId, seq, at, title, text }) => (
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
                {chats[chatId]?.archived && <small className="chat-tag">{tx('已归档')}</small>}
                <small>{timeAgo(at, now)}</small>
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
