/*
 * Draws the side chat beside its main chat in a panel of adjustable width. The open side chat's
 * key is looked up by the main chat's key, and its session must name that main chat as parent
 * before anything shows.
 */
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import { IconButton, panelWidth, ResizableEdge } from '../../../kit/controls/index.ts';
import { useSession } from '../../chat/index.ts';
import { attempt } from '../../composer/index.ts';
import { SideChatView } from './SideChatView.tsx';
import { closeSideChat, useOpenSideChats } from './side-chats.ts';

const WIDTH = 420;

/** The side chat that is open beside a main chat. */
export function SideChatPanel({ sessionKey: parent }: { sessionKey: string }) {
  const side = useOpenSideChats((open) => open[parent]) ?? '';
  // Fails once a side chat is promoted, since `promoteSideChat` clears its `parent`; the panel
  // then renders nothing.
  const belongs = useSession(side, (session) => session.parent === parent);
  const width = panelWidth('side-chat', WIDTH).use();
  if (!belongs) return null;
  const close = (
    <IconButton label={tx('关闭')} onClick={() => void attempt(() => closeSideChat(parent))}>
      <X size={16} aria-hidden />
    </IconButton>
  );
  // The `key` remounts the view for another side chat, so no component state carries over between
  // them.
  return (
    <aside className="vibe-side" aria-label={tx('侧边聊天')} style={{ width }}>
      <ResizableEdge name="side-chat" side="left" initial={WIDTH} min={320} max={760} />
      <SideChatView key={side} sessionKey={side} buttons={close} />
    </aside>
  );
}
