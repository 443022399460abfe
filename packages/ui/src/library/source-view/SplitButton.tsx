/*
 * Puts a button in the bar that shows the current split layout as its icon and opens a menu to
 * change it. The choice goes straight to the split store, and the button draws itself from what
 * the store then holds; only the menu's position is kept here.
 */
import { tx } from '@lumivane/core/i18n';
import { Grid2x2, Grid2x2Plus, type LucideIcon, SquareSplitHorizontal, SquareSplitVertical } from 'lucide-react';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { useNarrow } from '../../kit/appearance/index.ts';
import { IconButton, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';
import { leaveSplit, type SplitLayout, setSplitLayout, useSplitStore } from '../reading/index.ts';

const layouts: { id: SplitLayout; label: () => string; icon: LucideIcon }[] = [
  { id: 'cols', label: () => tx('左右两格'), icon: SquareSplitHorizontal },
  { id: 'rows', label: () => tx('上下两格'), icon: SquareSplitVertical },
  { id: 'grid', label: () => tx('四格'), icon: Grid2x2 },
];

/**
 * In pixels; the menu is placed as if it were this wide.
 */
const MENU_WIDTH = 180;

/** Opens the menu of split reading's layouts. */
export function SplitButton() {
  const set = useAppStore((app) => app.set);
  // An arrangement that belongs to another set counts as no split here.
  const active = useSplitStore((split) => (split.on && split.set === set ? split.layout : null));
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // This stays below the other hooks, since React needs the same hooks in the same order on each
  // draw.
  if (useNarrow()) return null;
  const Icon = layouts.find(({ id }) => id === active)?.icon ?? Grid2x2Plus;
  const items: MenuItem[] = layouts.map(({ id, label, icon: LayoutIcon }) => ({
    id,
    label: label(),
    icon: <LayoutIcon size={15} aria-hidden />,
    checked: id === active,
    run: () => setSplitLayout(id),
  }));
  if (active) items.push({ separator: true }, { id: 'off', label: tx('关闭分屏'), run: leaveSplit });
  return (
    <>
      <IconButton
        label={tx('分屏')}
        pressed={active !== null}
        aria-haspopup="menu"
        onClick={(event) => {
          const { left, width, bottom } = event.currentTarget.getBoundingClientRect();
          // Centres the menu under the button: with left 500 and width 30, x is 500 + 15 - 90 =
          // 425.
          setMenu({ x: left + width / 2 - MENU_WIDTH / 2, y: bottom + 4 });
        }}
      >
        <Icon size={16} aria-hidden />
      </IconButton>
      {menu && <PopupMenu {...menu} className="split-menu" items={items} onClose={() => setMenu(null)} />}
    </>
  );
}
