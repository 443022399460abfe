/*
 * Shows the open chat's title as a button, with a menu for switching between a bot's chats and for
 * changing the open one. The lists are derived from the store on each render, and the local state
 * only says which popup or dialog is open. A second menu holds the older and archived chats, and
 * renaming and deleting pass through a dialog before a request is sent.
 */
import type { BotChat, BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import {
  Archive,
  ArchiveRestore,
  ChevronDown,
  CircleAlert,
  Ellipsis,
  Layers,
  MessageCircle,
  MessageCircleMore,
  Pencil,
  SquarePen,
  Trash2,
} from 'lucide-react';
import { useState } from 'react';
import { openContextInspector } from '../agents/thread/index.ts';
import { useMayDo } from '../frame/app/index.ts';
import { ConfirmDialog, type MenuItem, PopupMenu, PromptDialog } from '../kit/controls/index.ts';
import { askBots, chatsOf, chatWaits, newBotChat, selectBot, tryBots, useBotsStore } from './store/index.ts';

/** Chats that the menu shows at first. */
const LATEST = 12;

/** The chats of a bot, and what can be done with the open one. */
export function ChatMenu({ botId, chatId }: { botId: BotId; chatId: string }) {
  // Both hold the button's rectangle while their menu is open, and null while it is closed.
  const [at, setAt] = useState<DOMRect | null>(null);
  const [all, setAll] = useState<DOMRect | null>(null);
  const [asking, setAsking] = useState<'rename' | 'remove' | null>(null);
  const chats = useBotsStore((bots) => bots.chats);
  const pending = useBotsStore((bots) => bots.pending);
  const mayChange = useMayDo('operate');
  // The chat may be missing from the store, for instance after its removal, so the title falls
  // back to an empty one.
  const { title = '', archived } = chats[chatId] ?? {};
  const own = chatsOf(chats, botId);
  const shelved = chatsOf(chats, botId, true);
  // With 15 chats the first 12 are shown, and since 12 < 15 the entry for the rest appears.
  // Archived chats bring up that entry too.
  const latest = own.slice(0, LATEST);
  // In sight, be it from long ago or a routine's run.
  const waiting = Object.values(chats).filter(
    (chat) => chat.botId === botId && chatWaits(pending, chat) && !latest.includes(chat),
  );

  // A waiting card outranks an unread message, so a chat with both shows the alert.
  function iconOf(chat: BotChat) {
    if (chatWaits(pending, chat)) return <CircleAlert size={15} className="bot-needs" aria-label={tx('等你回答')} />;
    return chat.attention === 'unread' ? (
      <MessageCircleMore size={15} aria-label={tx('有新消息')} />
    ) : (
      <MessageCircle size={15} />
    );
  }
  // Shared by both menus, so a chat looks and behaves alike in each.
  const entryOf = (chat: BotChat): MenuItem => ({
    id: chat.id,
    label: chat.title || tx('对话'),
    icon: iconOf(chat),
    checked: chat.id === chatId,
    run: () => selectBot(botId, chat.id),
  });
  const changes = (): MenuItem[] => [
    { id: 'rename', label: tx('重命名…'), icon: <Pencil size={15} />, run: () => setAsking('rename') },
    {
      id: 'archive',
      label: archived ? tx('取消归档') : tx('归档'),
      icon: archived ? <ArchiveRestore size={15} /> : <Archive size={15} />,
      // `archived` may be undefined, which the negation turns into `true`: the first press
      // archives.
      run: () => void tryBots('chats.update', { chatId, archived: !archived }),
    },
    {
      id: 'remove',
      label: tx('删除…'),
      icon: <Trash2 size={15} />,
      danger: true,
      run: () => setAsking('remove'),
    },
  ];
  // Waiting chats stand first. They were picked to exclude the latest ones, so no chat is listed
  // twice. The entry for the rest hands on `at`, which opens the second menu at the same button;
  // the closure keeps that rectangle even when closing the first menu clears the state.
  const items = (): MenuItem[] => [
    ...[...waiting, ...latest].map(entryOf),
    ...(latest.length < own.length || shelved.length > 0
      ? [{ id: 'all', label: tx('更早的和已归档的…'), icon: <Ellipsis size={15} />, run: () => setAll(at) }]
      : []),
    { separator: true },
    ...(mayChange
      ? [{ id: 'new', label: tx('新对话'), icon: <SquarePen size={15} />, run: () => void newBotChat(botId) }]
      : []),
    {
      id: 'context',
      label: tx('上下文'),
      icon: <Layers size={15} />,
      // Passes a function, so the context is asked for by the inspector and not while the menu is
      // being built.
      run: () => openContextInspector(`bot:${botId}:${chatId}`, () => askBots('chat.context', { chatId })),
    },
    ...(mayChange ? changes() : []),
  ];
  const others = (): MenuItem[] => [
    ...own.map(entryOf),
    ...(shelved.length > 0 ? [{ heading: tx('已归档') }, ...shelved.map(entryOf)] : []),
  ];
  return (
    <>
      <button
        type="button"
        className="vp-title"
        aria-haspopup="menu"
        aria-expanded={at !== null}
        onClick={({ currentTarget }) => setAt(currentTarget.getBoundingClientRect())}
      >
        <span>{title || tx('对话')}</span>
        <ChevronDown size={14} aria-hidden />
      </button>
      {at && <PopupMenu x={at.left} y={at.bottom + 4} items={items()} onClose={() => setAt(null)} />}
      {all && <PopupMenu x={all.left} y={all.bottom + 4} items={others()} onClose={() => setAll(null)} />}
      {asking === 'rename' && (
        <PromptDialog
          title={tx('重命名对话')}
          initial={title}
          ok={tx('好')}
          onDone={(text) => {
            // Closes the dialog on any outcome. A cancelled, empty or unchanged title sends no
            // request.
            setAsking(null);
            if (text && text !== title) void tryBots('chats.update', { chatId, title: text });
          }}
        />
      )}
      {asking === 'remove' && (
        <ConfirmDialog
          title={tx('删除「{name}」？', { name: title || tx('对话') })}
          message={tx('这段对话会被删除，不能恢复。')}
          ok={tx('删除')}
          danger
          cancelFirst
          onDone={(yes) => {
            // Closed before the request, so the dialog does not wait for the answer.
            setAsking(null);
            if (yes) void tryBots('chats.remove', { chatId });
          }}
        />
      )}
    </>
  );
}
