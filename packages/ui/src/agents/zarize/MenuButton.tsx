/*
 * Draws an icon button and, while a rectangle is stored, a popup menu whose corner sits at the
 * button's left edge, 4 below its bottom.
 */
import { type ReactNode, useState } from 'react';
import { IconButton, type MenuItem, PopupMenu } from '../../kit/controls/index.ts';

interface MenuButtonProps {
  label: string;
  marked?: boolean;
  className?: string;
  /** Asked for while the menu is open. */
  items: () => MenuItem[];
  children: ReactNode;
}

/** An icon button that opens a menu below itself. */
export function MenuButton({ label, marked, className = '', items, children }: MenuButtonProps) {
  // The button's rectangle at the time of the click doubles as the open flag; null means closed,
  // and closing takes the `on` class away unless `marked` is set.
  const [at, setAt] = useState<DOMRect | null>(null);
  return (
    <>
      <IconButton
        label={label}
        className={marked || at ? `on ${className}` : className}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        onClick={(event) => setAt(event.currentTarget.getBoundingClientRect())}
      >
        {children}
      </IconButton>
      {at && <PopupMenu x={at.left} y={at.bottom + 4} label={label} items={items()} onClose={() => setAt(null)} />}
    </>
  );
}
