/*
 * Builds the menu entries for a chat and draws the rename and delete dialogs they lead to. The
 * entries don't open a dialog themselves: they write a question into a small store, and
 * ChatDialogs, which has to be mounted for it, draws the matching dialog. An answer clears the
 * question first and then runs the change. Entries made by menuAction and confirmed answers run
 * through `attempt`.
 */
import { tx } from '@lumivane/core/i18n';
import { Archive, ArchiveRestore, Download, FolderOpen, Pencil, Pin, PinOff, Trash2 } from 'lucide-react';
import { create } from 'zustand';
import { type Icon, useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, type MenuAction, type MenuItem, PromptDialog } from '../../kit/controls/index.ts';
import { setChatOptions } from '../chat/index.ts';
import { chatPlaces, offeredFor } from '../chat-places/index.ts';
import { attempt } from '../composer/index.ts';
import { isPhonePage, TurnPicker } from '../thread/index.ts';
import { exportChat, openFolder, ownFolderOf, removeChat } from './actions.ts';
import type { ChatEntry } from './list/reader.ts';

/**
 * Holds one question at a time: asking another replaces it, and null means that no dialog shows.
 */
const useQuestion = create<{ asked: { kind: 'rename' | 'delete'; key: string; title: string } | null }>(() => ({
  asked: null,
}));

export const askToRename = (key: string, title: string): void =>
  useQuestion.setState({ asked: { kind: 'rename', key, title } });

/** A menu item whose failure is shown. */
export const menuAction = (label: string, ItemIcon: Icon, run: () => unknown): MenuAction => ({
  id: label,
  label,
  icon: <ItemIcon size={15} aria-hidden />,
  run: () => void attempt(run),
});

/**
 * Only asks. The chat is removed once ChatDialogs gets a confirmation.
 */
export const deleteItem = (key: string, title: string): MenuAction => ({
  ...menuAction(tx('删除'), Trash2, () => useQuestion.setState({ asked: { kind: 'delete', key, title } })),
  danger: true,
});

/** Nothing on a phone, where it would open on the computer. */
export const openFolderItems = (path: string | undefined): MenuAction[] =>
  path && !useAppStore.getState().platform?.viaRemote
    ? [menuAction(tx('打开文件夹'), FolderOpen, () => openFolder(path))]
    : [];

/** What can be done with a chat, from its row and from its header. */
export function chatMenuItems(key: string, chat: Partial<ChatEntry>): MenuItem[] {
  const { pinned, archived, project, damaged } = chat;
  const title = chat.title || tx('新聊天');
  if (damaged) return [deleteItem(key, title)];
  // Undefined when no transfers are registered; the last entry of the list then renders nothing.
  const Transfers = chatPlaces.transfers?.menu;
  // Pinning also sends `archived` as undefined, and archiving does the same with `pinned`, so that
  // a chat doesn't carry both marks.
  return [
    menuAction(tx('重命名'), Pencil, () => askToRename(key, title)),
    pinned
      ? menuAction(tx('取消置顶'), PinOff, () => setChatOptions(key, { pinned: undefined }))
      : menuAction(tx('置顶'), Pin, () => setChatOptions(key, { pinned: true, archived: undefined })),
    archived
      ? menuAction(tx('取消归档'), ArchiveRestore, () => setChatOptions(key, { archived: undefined }))
      : menuAction(tx('归档'), Archive, () => setChatOptions(key, { archived: true, pinned: undefined })),
    { separator: true },
    ...openFolderItems(project),
    menuAction(tx('导出为 Markdown'), Download, () => exportChat(key)),
    // A computer's scroll bar and search lead there sooner.
    ...(isPhonePage() ? [{ render: (close: () => void) => <TurnPicker sessionKey={key} close={close} /> }] : []),
    ...offeredFor(key, chatPlaces.chatMenu).map(({ label, icon, run }) => menuAction(label(), icon, () => run(key))),
    { separator: true },
    deleteItem(key, title),
    { render: (close) => Transfers && <Transfers sessionKey={key} onClose={close} /> },
  ];
}

/** The questions that the menus ask. */
export function ChatDialogs() {
  const asked = useQuestion((state) => state.asked);
  if (!asked) return null;
  const { kind, key, title } = asked;
  const close = () => useQuestion.setState({ asked: null });
  if (kind === 'rename') {
    // A null or empty name only closes the dialog and leaves the title as it is.
    const rename = (name: string | null) => {
      close();
      if (name) void attempt(() => setChatOptions(key, { title: name }));
    };
    return <PromptDialog title={tx('重命名')} initial={title} ok={tx('保存')} onDone={rename} />;
  }
  // The message follows the chat list as it stands now: a folder made for this chat alone goes to
  // the trash with it. removeChat reloads the list and looks again before it acts.
  return (
    <ConfirmDialog
      title={tx('删除「{title}」？', { title })}
      message={
        ownFolderOf(key)
          ? tx('这段对话的记录会被删除，不能恢复。它生成的文件会移到系统的废纸篓。')
          : tx('这段对话的记录会被删除，不能恢复。项目文件夹里的文件不受影响。')
      }
      ok={tx('删除')}
      danger
      onDone={(confirmed) => {
        // Closes on either answer. `key` was taken out of the question during the render, so
        // removeChat still has it.
        close();
        if (confirmed) void attempt(() => removeChat(key));
      }}
    />
  );
}
