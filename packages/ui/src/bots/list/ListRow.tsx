/*
 * Draws one line of the list, shared by bots, groups and search results, and keeps the place where
 * its menu is open. The caller supplies the content and the actions; a right click or the button
 * at the end opens the menu when there are items.
 */
import { tx } from '@lumivane/core/i18n';
import { Ellipsis } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';

interface ListRowProps {
  /** What names it wherever it stands. */
  id?: string;
  avatar: ReactNode;
  /** The name with all that stands beside it. */
  name: ReactNode;
  line?: ReactNode;
  needs: boolean;
  unread: boolean;
  selected: boolean;
  onOpen: () => void;
  /** None for whoever may change nothing here. */
  items?: () => MenuItem[];
}

/** A bot or a group in the list, with its menu. */
export function ListRow({ id, avatar, name, line, needs, unread, selected, onOpen, items }: ListRowProps) {
  // Doubles as the open mark: null means closed, a point means open there, in viewport
  // coordinates.
  const [menuAt, setMenuAt] = useState<{ x: number; y: number } | null>(null);
  return (
    <li className={selected ? 'vibe-row bot-row on' : 'vibe-row bot-row'} data-key={id}>
      <button
        type="button"
        className="vibe-row-open"
        aria-current={selected || undefined}
        onClick={onOpen}
        onContextMenu={(event) => {
          // Comes before the check for items, so the browser's own menu stays away even on rows
          // without a menu.
          event.preventDefault();
          if (items) setMenuAt({ x: event.clientX, y: event.clientY });
        }}
      >
        {avatar}
        <span className="bot-row-text">
          <span className="bot-row-name">{name}</span>
          <span className={needs ? 'bot-row-line needs' : 'bot-row-line'}>{line}</span>
        </span>
        {(needs || unread) && <i className={needs ? 'bot-dot needs' : 'bot-dot'} aria-hidden />}
      </button>
      {items && (
        <button
          type="button"
          className="icon-btn vibe-row-more"
          title={tx('更多')}
          aria-label={tx('更多')}
          onClick={({ currentTarget }) => {
            // Hangs the menu from the button's lower left corner with a gap of 4: a button ending
            // at 120 puts it at 124.
            const { left, bottom } = currentTarget.getBoundingClientRect();
            setMenuAt({ x: left, y: bottom + 4 });
          }}
        >
          <Ellipsis size={15} aria-hidden />
        </button>
      )}
      {items && menuAt && <PopupMenu {...menuAt} items={items()} onClose={() => setMenuAt(null)} />}
    </li>
  );
}
