/*
 * Places the active VIBE chat beside the browser. Its key comes from the chat store, and without
 * one only the empty outer frame renders. The pane is keyed by the chat, so that switching chats
 * mounts a fresh one and keeps no local state of the last.
 */
import './agent.css';
import { tx } from '@lumivane/core/i18n';
import { Maximize2, Sparkles, SquarePen } from 'lucide-react';
import { useEffect } from 'react';
import { restoreVibeChat, useChatStore, useSession, VIBE } from '../../agents/chat/index.ts';
import { ChatTitleMenu, startChat, VibeChatPane, watchChatNotices } from '../../agents/zarize/index.ts';
import { setAppMode, useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';

function Head({ sessionKey }: { sessionKey: string }) {
  // An empty title falls back to the new-chat label, too, because of the || operator.
  const title = useSession(sessionKey, (session) => session.title) || tx('新聊天');
  return (
    <header className="vp-head">
      <ChatTitleMenu sessionKey={sessionKey} title={title} />
      <div className="vp-buttons">
        <IconButton label={tx('新聊天')} onClick={() => startChat(null)}>
          <SquarePen size={16} aria-hidden />
        </IconButton>
        <IconButton label={tx('在 Zarize 里打开')} onClick={() => setAppMode('zarize')}>
          <Maximize2 size={15} aria-hidden />
        </IconButton>
      </div>
    </header>
  );
}

/** Zarize's open chat, beside the pages of browser mode. */
export default function BrowserChat() {
  const vault = useAppStore((app) => app.vault);
  const key = useChatStore((chats) => chats.active[VIBE]);
  // The empty dependency list starts this once per mount.
  useEffect(watchChatNotices, []);
  // Runs again when another vault is opened, and does nothing while there is none.
  useEffect(() => {
    if (vault) void restoreVibeChat();
  }, [vault]);
  const start = (
    <div className="empty side-start">
      <Sparkles size={28} strokeWidth={1.4} aria-hidden />
      <p>{tx('问问这个网页，或者让 Zarize 替你操作。它知道你开着哪些标签页、选中了什么。')}</p>
    </div>
  );
  return (
    <div className="browser-chat">
      {key && <VibeChatPane key={key} sessionKey={key} header={<Head sessionKey={key} />} start={start} />}
    </div>
  );
}
