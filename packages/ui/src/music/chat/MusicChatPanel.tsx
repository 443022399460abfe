/*
 * Shows one song's conversation under a head from which others can be opened or a new one begun.
 * Whatever picks a conversation ends in `show`, which remembers it for the song and puts its key
 * into the state. Opening takes time, so a counter numbers the requests, and an answer counts only
 * if nothing newer has happened since.
 */
import './chat.css';
import { tx } from '@lumivane/core/i18n';
import { Check, ChevronDown, Ellipsis, MessageCircle, Sparkles, SquarePen } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { onChatDeleted, sessionOf, useSession } from '../../agents/chat/index.ts';
import {
  ChatDialogs,
  chatMenuItems,
  keyOf,
  reloadChatList,
  useVibeStore,
  VibeChatPane,
  watchChatNotices,
} from '../../agents/zarize/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton, MenuButton, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { reportMusicError } from '../session/index.ts';
import { firstMusicChat, newMusicChat, openMusicChat, rememberChat } from './chats.ts';
import { nameMusicTools } from './tool-names.ts';

/**
 * `onSelect` takes a chat's id, not a session key; the panel gets the key by opening the chat.
 */
interface HeadProps {
  path: string;
  sessionKey: string;
  onSelect: (chatId: string) => void;
  onNew: () => void;
}

/** The conversation's title, which opens the list of the song's others. */
function Head({ path, sessionKey, onSelect, onNew }: HeadProps) {
  const title = useSession(sessionKey, (session) => session.title) || tx('新聊天');
  const begun = useSession(sessionKey, (session) => session.messages.length > 0);
  const chats = useVibeStore((vibe) => vibe.chats).filter(({ music }) => music === path);
  const [at, setAt] = useState<{ x: number; y: number } | null>(null);
  const items: MenuItem[] = chats.map((chat) => ({
    id: chat.id,
    label: chat.title || tx('新聊天'),
    icon: keyOf(chat) === sessionKey ? <Check size={15} aria-hidden /> : <MessageCircle size={15} aria-hidden />,
    run: () => onSelect(chat.id),
  }));
  // Keeps the menu from opening empty.
  if (items.length === 0) items.push({ heading: tx('这首歌还没有别的对话') });
  return (
    <header className="vp-head">
      <button
        type="button"
        className="vp-title"
        title={title}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        onClick={(event) => {
          const { left, bottom } = event.currentTarget.getBoundingClientRect();
          setAt({ x: left, y: bottom + 4 });
          // The menu opens at once with the chats already known; the reloading runs beside it.
          void reloadChatList();
        }}
      >
        <span>{title}</span>
        <ChevronDown size={14} aria-hidden />
      </button>
      <div className="vp-buttons">
        <IconButton label={tx('新聊天')} onClick={onNew}>
          <SquarePen size={16} aria-hidden />
        </IconButton>
        {begun && (
          <MenuButton label={tx('对话菜单')} items={() => chatMenuItems(sessionKey, sessionOf(sessionKey))}>
            <Ellipsis size={16} aria-hidden />
          </MenuButton>
        )}
      </div>
      {at && (
        <PopupMenu
          {...at}
          className="chat-title-menu"
          label={tx('这首歌的对话')}
          items={items}
          onClose={() => setAt(null)}
        />
      )}
    </header>
  );
}

/** The conversations about one song, each of them a chat of Zarize. */
export function MusicChatPanel({ path }: { path: string }) {
  const ready = useAppStore((app) => app.vault !== null);
  // The key is kept with its path, so that it can be told whether it belongs to the song now
  // given.
  const [shown, setShown] = useState<{ path: string; key: string } | null>(null);
  /** Makes late answers void. */
  const request = useRef(0);
  const show = useCallback(
    (key: string) => {
      // Makes answers under way void. If a chat is being opened as request 4 and a new one is
      // begun, the counter goes to 5 and the late answer is dropped.
      request.current++;
      rememberChat(path, key);
      setShown({ path, key });
    },
    [path],
  );
  useEffect(watchChatNotices, []);
  useEffect(nameMusicTools, []);
  useEffect(() => {
    if (!ready) return undefined;
    const own = ++request.current;
    const isLatest = () => own === request.current;
    firstMusicChat(path).then((key) => isLatest() && show(key), reportMusicError);
    void reloadChatList();
    // After a change of song or an unmounting, the counter no longer matches, so the former song's
    // answer cannot be shown or remembered.
    return () => {
      request.current++;
    };
  }, [path, ready, show]);
  // Null until the new song's conversation is known, so that the old song's is not shown under the
  // new path.
  const key = shown?.path === path ? shown.key : null;
  // If the conversation shown is deleted, a new one takes its place; other deletions change
  // nothing here.
  useEffect(() => onChatDeleted((gone) => gone === key && show(newMusicChat(path))), [key, path, show]);

  const select = async (chatId: string) => {
    const own = ++request.current;
    const opened = await openMusicChat(path, chatId).catch(reportMusicError);
    // After a failure or a newer choice the present conversation stays.
    if (opened && own === request.current) show(opened);
  };
  if (!key) return null;
  const start = (
    <div className="empty side-start">
      <Sparkles size={28} strokeWidth={1.4} aria-hidden />
      <p>{tx('说说这首歌要什么。AI 看得到工程现在的样子：轨道、速度、段落，还有你选中了什么。')}</p>
    </div>
  );
  // The key makes a fresh pane for each conversation, so nothing held in one passes to the next.
  return (
    <div className="mu-chat">
      <VibeChatPane
        key={key}
        sessionKey={key}
        start={start}
        header={
          <Head
            path={path}
            sessionKey={key}
            onSelect={(id) => void select(id)}
            onNew={() => show(newMusicChat(path))}
          />
        }
      />
      <ChatDialogs />
    </div>
  );
}
