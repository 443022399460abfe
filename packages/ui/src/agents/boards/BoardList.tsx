/*
 * Shows a conversation's boards, newest first, as rows that open the board's tab.
 */
import { tx } from '@lumivane/core/i18n';
import { Presentation } from 'lucide-react';
import { PaneRow, PaneSection } from '../side-pane/index.ts';
import { boardTitle } from './board-files.ts';
import { openBoard, useChatBoards } from './chat-boards.ts';

/** The conversation's boards, on the new-tab page and in the overview. */
export default function BoardList({ chatKey }: { chatKey: string }) {
  const boards = useChatBoards(chatKey);
  // Leaves out the heading as well when there is nothing to list, which is also the case while the
  // boards' files are still being read.
  if (boards.length === 0) return null;
  return (
    <PaneSection title={tx('这段对话的白板')}>
      {boards.map((arg) => (
        <PaneRow
          key={arg}
          icon={<Presentation size={15} aria-hidden />}
          label={boardTitle(arg)}
          onClick={() => openBoard(chatKey, arg)}
        />
      ))}
    </PaneSection>
  );
}
