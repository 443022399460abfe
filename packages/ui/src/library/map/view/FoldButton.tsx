/*
 * Shows a button that folds or unfolds the cards below one card and stores the change through
 * setFolded. The fold state comes in as a prop, so the button changes its look only when the map
 * does.
 */
import { tx } from '@lumivane/core/i18n';
import { Minus } from 'lucide-react';
import { setFolded } from '../edits.ts';

interface FoldButtonProps {
  map: string;
  id: string;
  collapsed: boolean;
  hidden: number;
}

/** Folds away what hangs under a card; when folded, it says how many cards that are. */
export function FoldButton({ map, id, collapsed, hidden }: FoldButtonProps) {
  const unfold = hidden === 1 ? tx('展开 1 张卡片') : tx('展开 {n} 张卡片', { n: hidden });
  const label = collapsed ? unfold : tx('收起');
  return (
    <button
      type="button"
      className={collapsed ? 'fold closed' : 'fold'}
      tabIndex={-1}
      title={label}
      aria-label={label}
      onClick={(event) => {
        // Keeps the press from also counting as a click on the card.
        event.stopPropagation();
        void setFolded(map, id, !collapsed);
      }}
    >
      {collapsed ? hidden : <Minus size={11} strokeWidth={2.4} aria-hidden />}
    </button>
  );
}
