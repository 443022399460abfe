/*
 * Draws one chat of the sidebar: a button that shows it, marks for a damaged file and a loop, and
 * its status, unsent draft or age. The same menu items open from the button at the end of the row
 * and from a right click. The key from keyOf ties the row to its draft, its loop and those items.
 */
import { tx } from '@lumivane/core/i18n';
import { Ellipsis, Repeat, TriangleAlert } from 'lucide-react';
import { memo, useState } from 'react';
import { MenuButton, PopupMenu } from '../../../kit/controls/index.ts';
import { useLoops } from '../../chat/index.ts';
import { isBlank, timeAgo, useDraft } from '../../composer/index.ts';
import { showChat } from '../actions.ts';
import { askToRename, chatMenuItems } from '../chat-menu.tsx';
import { ChatStatusChip } from './ChatStatusChip.tsx';
import { keyOf } from './chat-list.ts';
import type { ChatEntry } from './reader.ts';
import type { RowState } from './statuses.ts';

interface ChatRowProps {
  chat: ChatEntry;
  open: boolean;
  state?: RowState;
  /** Where the words of a search were found in it. */
  said?: string;
  /**
   * Handed in by the parent, so the ages move on when it passes a new time.
   */
  now: number;
}

/**
 * memo skips the row while its props are unchanged, which helps only if the parent keeps passing
 * the same `chat` and `state` objects.
 */
export const ChatRow = memo(function ChatRow({ chat, open, state, said, now }: ChatRowProps) {
  const key = keyOf(chat);
  const [menuAt, setMenuAt] = useState<{ x: number; y: number } | null>(null);
  // False for the open chat whatever its draft holds. Elsewhere a draft that isn't blank replaces
  // the age, unless a state takes that place.
  const unsent = useDraft(key, (draft) => !open && !isBlank(draft));
  const loop = useLoops((loops) => loops[key]);
  const title = chat.title || tx('新聊天');
  const ago = timeAgo(chat.updated, now);
  // A function, so the items are built only while a menu is open and not for every row of the
  // list.
  const items = () => chatMenuItems(key, chat);
  return (
    <li className={open ? 'vibe-row on' : 'vibe-row'} data-key={key}>
      <button
        type="button"
        className="vibe-row-open"
        aria-current={open || undefined}
        title={chat.damaged ? tx('这个对话文件读不出来') : title}
        onClick={() => void showChat(chat.id)}
        onKeyDown={({ key: pressed }) => pressed === 'F2' && !chat.damaged && askToRename(key, title)}
        onContextMenu={(event) => {
          // Keeps the browser's own menu away; this one opens at the pointer.
          event.preventDefault();
          setMenuAt({ x: event.clientX, y: event.clientY });
        }}
      >
        {chat.damaged && <TriangleAlert size={13} aria-hidden />}
        {loop !== undefined && <Repeat size={13} role="img" aria-label={tx('循环任务')} />}
        <span className="vibe-row-title">
          {title}
          {said && <small>{said}</small>}
        </span>
        {state ? (
          <ChatStatusChip state={state} ago={ago} now={now} />
        ) : (
          <span className="chat-status">{unsent ? tx('有草稿') : ago}</span>
        )}
      </button>
      <MenuButton label={tx('更多')} className="vibe-row-more" items={items}>
        <Ellipsis size={15} aria-hidden />
      </MenuButton>
      {menuAt && <PopupMenu {...menuAt} items={items()} onClose={() => setMenuAt(null)} />}
    </li>
  );
});
