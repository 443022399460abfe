import { tx } from '@lumivane/core/i18n';
import { Ellipsis } from 'lucide-react';
import { IconButton, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';

interface RowMenuProps {
  /** Null while it is closed. */
  at: { x: number; y: number } | null;
  items: () => MenuItem[];
  onMove: (at: { x: number; y: number } | null) => void;
}

/** What a row of the sidebar offers, and the button that opens it. */
export function RowMenu({ at, items, onMove }: RowMenuProps) {
  return (
    <>
      <IconButton
        className="source-more"
        label={tx('更多操作')}
        tabIndex={-1}
        aria-haspopup="menu"
        onClick={(event) => {
          const { right, bottom } = event.currentTarget.getBoundingClientRect();
          onMove({ x: right - 200, y: bottom + 4 });
        }}
      >
        <Ellipsis size={15} aria-hidden />
      </IconButton>
      {at && <PopupMenu {...at} items={items()} onClose={() => onMove(null)} />}
    </>
  );
}
