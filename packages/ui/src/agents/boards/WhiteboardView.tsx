/*
 * Shows one board as a tab of the conversation's side pane, with its title menu, the tray of
 * outputs and the dialogs for renaming and deleting. While the tab is visible its board is the
 * conversation's current one, and pictures dragged from the chat are staged for it. Drops and tray
 * presses both end in `putOnBoard`; a drop also passes the place. Menu choices set `asking`, and
 * the dialog that this opens starts the actual change.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronDown, PackagePlus } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { ConfirmDialog, IconButton, PromptDialog } from '../../kit/controls/index.ts';
import { BoardCanvas, pictureOut, stageForBoard } from '../../library/boards/index.ts';
import { attempt } from '../composer/index.ts';
import type { PaneTabProps } from '../pane-tabs/index.ts';
import { ChatPlaceContext, OUTPUT_DRAG_TYPE, openChatFile, usePlaceOf } from '../thread/index.ts';
import { BoardMenu } from './BoardMenu.tsx';
import { boardFile, boardTitle } from './board-files.ts';
import './chat-boards.css';
import { deleteBoard, renameBoard, setCurrentBoard } from './chat-boards.ts';
import { OutputTray } from './OutputTray.tsx';
import { putOnBoard, stagedOutputOf, useRevealed } from './put-on-board.ts';
import { WidgetView } from './WidgetView.tsx';

/** Makes a picture that is dragged out of the conversation an output that the board takes. */
function stageDraggedPicture({ target, dataTransfer }: DragEvent): void {
  // Other drags on the page, such as text or pictures outside the conversation, keep their data
  // untouched.
  if (!(target instanceof HTMLImageElement) || !target.closest('.chat-thread')) return;
  // `currentSrc` is the candidate the browser picked; it is empty until one is chosen, so `src`
  // stands in.
  const path = target.currentSrc || target.src;
  dataTransfer?.setData(
    OUTPUT_DRAG_TYPE,
    stageForBoard({ kind: 'image', name: target.alt, path, out: pictureOut(path) }),
  );
}

export default function WhiteboardView({ tab: { arg = '', request }, chatKey, hidden }: PaneTabProps) {
  const file = boardFile(arg);
  const title = boardTitle(arg);
  const place = usePlaceOf(chatKey);
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const [asking, ask] = useState<'rename' | 'delete' | null>(null);
  const [tray, setTray] = useState(false);
  const put = useRevealed((all) => all[arg]);
  const asked = request?.nonce;
  // Two sources can ask the canvas to show something: the tab's request and the last item put on
  // the board. The higher nonce wins: request 7 against item 5 gives `{ nonce: 7 }`, while item 9
  // is passed on whole. The memo keeps the object the same between renders, so one request does
  // not look like a new one.
  const reveal = useMemo(
    () => (asked !== undefined && asked > (put?.nonce ?? 0) ? { nonce: asked } : put),
    [asked, put],
  );

  // A hidden tab stays mounted, so it must not claim to be the current board or keep a listener on
  // the document. The cleanup also runs when the tab turns to another board.
  useEffect(() => {
    if (hidden) return;
    setCurrentBoard(chatKey, arg);
    document.addEventListener('dragstart', stageDraggedPicture);
    return () => document.removeEventListener('dragstart', stageDraggedPicture);
  }, [hidden, chatKey, arg]);

  // Has to come after the hooks, which React needs to run in the same order at each render.
  if (!file) return null;
  const heading = (
    <>
      <button
        type="button"
        className="pane-button board-title"
        aria-haspopup="menu"
        onClick={({ currentTarget }) => {
          // The menu opens 4 pixels below the button, at its left edge.
          const { left, bottom } = currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: bottom + 4 });
        }}
      >
        <span>{title}</span>
        <ChevronDown size={14} aria-hidden />
      </button>
      <IconButton label={tx('放到白板')} pressed={tray} onClick={() => setTray(!tray)}>
        <PackagePlus size={15} aria-hidden />
      </IconButton>
    </>
  );
  return (
    <ChatPlaceContext value={place}>
      <BoardCanvas
        {...file}
        {...{ title, heading, hidden, reveal }}
        Widget={WidgetView}
        dragType={OUTPUT_DRAG_TYPE}
        onDropOutput={(id, at) => void putOnBoard(chatKey, stagedOutputOf(chatKey, id), { into: arg, at })}
        onOpenFile={(path) => openChatFile(chatKey, path)}
      >
        {tray && !hidden && <OutputTray chatKey={chatKey} arg={arg} onClose={() => setTray(false)} />}
      </BoardCanvas>
      {menu && (
        <BoardMenu
          at={menu}
          arg={arg}
          chat={chatKey}
          close={() => setMenu(null)}
          onRename={() => ask('rename')}
          onDelete={() => ask('delete')}
        />
      )}
      {asking === 'rename' && (
        <PromptDialog
          title={tx('重命名')}
          initial={title}
          ok={tx('重命名')}
          onDone={(name) => {
            // The dialog closes first, whatever the answer. An empty or missing name changes
            // nothing.
            ask(null);
            if (name) void attempt(() => renameBoard(arg, name, chatKey));
          }}
        />
      )}
      {asking === 'delete' && (
        <ConfirmDialog
          title={tx('删除这块白板？')}
          message={tx('会移到书库的回收站。')}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            // Closes on either answer; the board is deleted after a yes.
            ask(null);
            if (confirmed) void attempt(() => deleteBoard(arg));
          }}
        />
      )}
    </ChatPlaceContext>
  );
}
