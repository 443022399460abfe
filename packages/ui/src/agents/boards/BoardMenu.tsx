/*
 * The menu on a board's title: it switches between the conversation's boards, makes a new one, and
 * offers renaming, deleting and opening in the library. Renaming and deleting are handed to the
 * caller, which asks the user first.
 */
import { tx } from '@lumivane/core/i18n';
import { setAppMode, useAppStore } from '../../frame/app/index.ts';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { attempt } from '../composer/index.ts';
import { boardFile, boardTitle } from './board-files.ts';
import { openBoard, openNewBoard, useChatBoards } from './chat-boards.ts';

interface BoardMenuProps {
  at: { x: number; y: number };
  arg: string;
  chat: string;
  close: () => void;
  onRename: () => void;
  onDelete: () => void;
}

/**
 * The set is opened before the source, and the state is read again after that, so that `view` is
 * the one that holds now. A map or note view gives way to reading; other views stay.
 */
function openInLibrary({ set, path }: { set: string; path: string }): void {
  setAppMode('reading');
  useAppStore.getState().openSet(set);
  const { view, patch, openSource } = useAppStore.getState();
  if (view === 'map' || view === 'note') patch({ view: 'read' });
  openSource(path);
}

export function BoardMenu({ at, arg, chat, close, onRename, onDelete }: BoardMenuProps) {
  const boards = useChatBoards(chat);
  // A board that was not made for this conversation is missing from its list, so it is put first;
  // the checked row is then there in either case.
  const items: MenuItem[] = [
    ...(boards.includes(arg) ? boards : [arg, ...boards]).map((board) => ({
      id: board,
      label: boardTitle(board),
      radio: true,
      checked: board === arg,
      run: () => openBoard(chat, board),
    })),
    { id: 'new', label: tx('新建白板'), run: () => void attempt(() => openNewBoard(chat)) },
    { separator: true },
    { id: 'rename', label: tx('重命名'), run: onRename },
    { id: 'library', label: tx('在书库中打开'), run: () => openInLibrary(boardFile(arg)!) },
    { separator: true },
    { id: 'delete', label: tx('删除'), danger: true, run: onDelete },
  ];
  return <PopupMenu {...at} label={tx('白板')} items={items} onClose={close} />;
}
