/*
 * Describes to the pane each kind of tab that this folder provides: how it is labelled, what
 * renders it, how many stay mounted and how the page for a new tab starts one. Labels are
 * functions, so they are worked out when asked for, and kinds whose label depends on a store also
 * pass a `subscribe` made by `following`. The map and note views are loaded on first use, with
 * PaneWaiting in their place until then.
 */
import { tx } from '@lumivane/core/i18n';
import { FileDiff, FolderOpen, ListChecks, MessageSquareText, Network, NotebookPen, Plus } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { sessionOf, useChatStore } from '../chat/index.ts';
import { openPaneTab, registerPaneTabKind } from '../pane-tabs/index.ts';
import { mediaKindOf, shortPath } from '../thread/index.ts';
import { canHaveSideChats, closeSideChat, openSideChat, useSideChatList } from '../zarize/index.ts';
import { FileIcon } from './files/FileIcon.tsx';
import { FileTab } from './files/FileTab.tsx';
import { TurnTab } from './files/TurnTab.tsx';
import { mapName } from './maps/open-map.ts';
import { NewTabPage } from './NewTabPage.tsx';
import { createQuickNote, movedNote, noteExists, noteTitle, useNoteRecords } from './notes/notes.ts';
import { RecentNotes } from './notes/RecentNotes.tsx';
import { isSideChat, RecentSideChats, SideChatTab, sideChatTitle } from './side-chats.tsx';
import { TaskList } from './tasks/TaskList.tsx';

interface Store {
  subscribe(changed: () => void): () => void;
}

/**
 * Makes one subscription out of several stores. The function it returns has to end them all, or a
 * label would go on listening to a store after its tab is gone.
 */
const following =
  (...stores: Store[]) =>
  (changed: () => void) => {
    const stops = stores.map((store) => store.subscribe(changed));
    return () => {
      for (const stop of stops) stop();
    };
  };

/**
 * Opens a tab without an `arg`; for files and maps the view then has nothing chosen yet.
 */
const opening = (kind: string) => (chatKey: string) => openPaneTab({ kind, chatKey });

export function registerOwnKinds(): void {
  registerPaneTabKind({ kind: 'new', icon: Plus, label: () => tx('新标签页'), view: NewTabPage });
  registerPaneTabKind({
    kind: 'file',
    icon: FolderOpen,
    iconOf: ({ arg }) => arg && <FileIcon path={arg} />,
    label: ({ arg }) => (arg ? shortPath(arg) : tx('文件')),
    view: FileTab,
    keep: 3,
    // Of the files, only those that mediaKindOf calls html stay mounted, at most three of them.
    // Together with `onlyInCurrentChat` this makes nextKept drop them as soon as another
    // conversation is current.
    keeps: ({ arg = '' }) => mediaKindOf(arg) === 'html',
    onlyInCurrentChat: true,
    start: { label: () => tx('文件'), note: () => tx('浏览和预览项目'), order: 0, run: opening('file') },
  });
  registerPaneTabKind({ kind: 'turn', icon: FileDiff, label: () => tx('这一轮的改动'), view: TurnTab });
  registerPaneTabKind({
    kind: 'tasks',
    icon: ListChecks,
    label: () => tx('任务'),
    view: TaskList,
    start: { label: () => tx('任务'), note: () => tx('待办和后台的工作'), order: 30, run: opening('tasks') },
  });
  registerPaneTabKind({
    kind: 'nodes',
    icon: Network,
    // mapName finds nothing while the library is not open or the map is unknown, and the general
    // name stands in.
    label: ({ arg }) => mapName(arg) || tx('节点'),
    subscribe: following(useAppStore),
    view: lazy(() => import('./maps/MapTab.tsx'), PaneWaiting),
    start: { label: () => tx('脑图'), note: () => tx('边聊边整理卡片'), order: 40, run: opening('nodes') },
  });
  registerPaneTabKind({
    kind: 'note',
    icon: NotebookPen,
    // The title known now comes first, then the one stored on the tab, which still names the note
    // when noteTitle has none, and last the general name.
    label: ({ arg = '', title }) => noteTitle(arg) || title || tx('小笔记'),
    subscribe: following(useAppStore, useNoteRecords),
    exists: ({ arg = '' }) => noteExists(arg),
    movedTo: ({ arg = '' }) => movedNote(arg),
    view: lazy(() => import('./notes/NoteTab.tsx'), PaneWaiting),
    writes: 'note',
    keep: 6,
    recent: RecentNotes,
    start: {
      label: () => tx('小笔记'),
      note: () => tx('记下来，随消息发给 AI'),
      order: 50,
      // The note has to exist before the tab, because its reference becomes the tab's `arg`. If
      // creating it fails, no tab is opened.
      run: async (chatKey) => openPaneTab({ kind: 'note', arg: await createQuickNote(chatKey), chatKey }),
    },
  });
  registerPaneTabKind({
    kind: 'sideChat',
    icon: MessageSquareText,
    // As with notes, the title stored on the tab bridges the time in which the live one is not
    // known.
    label: ({ arg = '', title }) => sideChatTitle(arg) || title || tx('侧边聊天'),
    subscribe: following(useChatStore, useSideChatList),
    exists: ({ arg = '' }) => isSideChat(arg),
    onClose: ({ arg = '' }, chatKey) => closeSideChat(chatKey, arg),
    view: SideChatTab,
    writes: 'message',
    keep: 4,
    recent: RecentSideChats,
    start: {
      label: () => tx('侧边聊天'),
      note: () => tx('顺便问，不打扰主对话'),
      order: 60,
      // The session is looked up at each call, so the answer follows the conversation's present
      // state.
      when: (chatKey) => canHaveSideChats(sessionOf(chatKey)),
      run: (chatKey) => openSideChat(chatKey),
    },
  });
}
