/*
 * Shows one side chat in a chat pane, with a head only when the chat isn't empty and a start panel
 * handed to the pane. The head can turn the chat into a main one or delete it; the start panel
 * switches whether it knows the main conversation. Both read the session by the same key.
 */
import { tx } from '@lumivane/core/i18n';
import { ArrowUpRight, Ellipsis, MessageSquareText } from 'lucide-react';
import { useState } from 'react';
import { MenuButton, Segments } from '../../kit/controls/index.ts';
import { splitKey, useSession } from '../chat/index.ts';
import { attempt } from '../composer/index.ts';
import { showChat } from './actions.ts';
import { deleteItem, menuAction } from './chat-menu.tsx';
import { BotHandBackButton } from './pane/BotHandBackButton.tsx';
import { VibeChatPane } from './pane/VibeChatPane.tsx';
import { isEmptyChat, promoteSideChat, switchSideChatKind } from './side-chats/side-chats.ts';

function SideChatHead({ sessionKey }: { sessionKey: string }) {
  const title = useSession(sessionKey, (session) => session.title) || tx('侧边聊天');
  const running = useSession(sessionKey, (session) => session.running);
  // The promotion is awaited first, so the chat is asked for only after it went through. If it
  // throws, showChat isn't reached.
  const promote = async () => {
    await promoteSideChat(sessionKey);
    await showChat(splitKey(sessionKey).chatId);
  };
  const items = () => [
    { ...menuAction(tx('转成正式对话'), ArrowUpRight, promote), disabled: running },
    deleteItem(sessionKey, title),
  ];
  return (
    <>
      <h2 title={title}>{title}</h2>
      <BotHandBackButton sessionKey={sessionKey} />
      <MenuButton label={tx('更多')} items={items}>
        <Ellipsis size={16} aria-hidden />
      </MenuButton>
    </>
  );
}

function SideChatStart({ sessionKey }: { sessionKey: string }) {
  // The kind is read from `sideBase`: any truthy value means the chat carries the main
  // conversation.
  const withContext = useSession(sessionKey, (session) => Boolean(session.sideBase));
  const [switching, setSwitching] = useState(false);
  const change = async (kind: string) => {
    // Picking the kind that is already set ends here, before anything is locked: with withContext
    // true, 'context' compares true with true.
    if ((kind === 'context') === withContext) return;
    // Both options are disabled until the switch comes back, so a second one can't be picked on
    // top of it.
    setSwitching(true);
    await attempt(() => switchSideChatKind(sessionKey, kind === 'context'));
    setSwitching(false);
  };
  return (
    <div className="empty side-start">
      <MessageSquareText size={28} strokeWidth={1.4} aria-hidden />
      <strong>{tx('侧边聊天')}</strong>
      <p>{tx('顺便问点什么，主对话看不到这里的内容。')}</p>
      <Segments
        label={tx('它知道多少')}
        value={withContext ? 'context' : 'blank'}
        options={[
          { value: 'blank', label: tx('从头开始'), disabled: switching },
          { value: 'context', label: tx('带上主对话'), disabled: switching },
        ]}
        onChange={change}
      />
      <p className="hint">
        {withContext ? tx('它知道主对话到现在为止的全部内容') : tx('它只知道项目和你最近几轮说的话')}
      </p>
    </div>
  );
}

/** A side chat with its head. */
export function SideChatView({ sessionKey }: { sessionKey: string }) {
  const empty = useSession(sessionKey, isEmptyChat);
  const header = !empty && (
    <header className="vp-head vibe-side-head">
      <SideChatHead sessionKey={sessionKey} />
    </header>
  );
  return <VibeChatPane sessionKey={sessionKey} header={header} start={<SideChatStart sessionKey={sessionKey} />} />;
}
