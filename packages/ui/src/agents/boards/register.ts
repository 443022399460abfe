/*
 * Hooks the boards into the app as a kind of pane tab, a section of the overview and an answer to
 * page requests. The views and the code that opens or fills a board are imported on demand.
 */
import { tx } from '@lumivane/core/i18n';
import { Presentation } from 'lucide-react';
import { cleanErrorText, handlePageRequests, useAppStore } from '../../frame/app/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { paneOwner, registerOverviewSection, registerPaneTabKind } from '../pane-tabs/index.ts';
import { boardExists, boardTitle, movedBoard } from './board-files.ts';

const BoardList = lazy(() => import('./BoardList.tsx'));

registerPaneTabKind({
  kind: 'whiteboard',
  icon: Presentation,
  label: ({ arg = '', title }) => boardTitle(arg) || title || tx('白板'),
  subscribe: (changed) => useAppStore.subscribe(changed),
  exists: ({ arg }) => boardExists(arg),
  movedTo: ({ arg }) => movedBoard(arg),
  view: lazy(() => import('./WhiteboardView.tsx'), PaneWaiting),
  keep: 3,
  recent: BoardList,
  start: {
    label: () => tx('白板'),
    note: () => tx('把产出摆开，写写画画'),
    order: 55,
    run: async (chatKey) => (await import('./chat-boards.ts')).openNewBoard(chatKey),
  },
});
registerOverviewSection({ id: 'boards', order: 45, component: BoardList });

// The target is the id of an output of the conversation, or of something staged.
handlePageRequests(({ kind, target, conversation = paneOwner() }) => {
  if (kind !== 'whiteboard' || typeof target !== 'string' || !conversation) return false;
  // The request is accepted before the import and the placing are done, so their failures can't
  // change the answer. A failed import is shown here; `putOnBoard` shows its own errors.
  import('./put-on-board.ts').then(
    ({ putOnBoard, stagedOutputOf }) => putOnBoard(conversation, stagedOutputOf(conversation, target)),
    (error) => useAppStore.getState().showToast(cleanErrorText(error)),
  );
  return true;
});
