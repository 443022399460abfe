import { type ReactNode, useState } from 'react';
import { IconButton } from './IconButton.tsx';
import { type MenuItem, PopupMenu } from './PopupMenu.tsx';

interface MenuButtonProps {
  label: string;
  marked?: boolean;
  className?: string;
  /** For items that act on what has the focus. */
  keepsFocus?: boolean;
  /** Asked for while the menu is open. */
  items: () => MenuItem[];
  children: ReactNode;
}

/** An icon button that opens a menu below itself. */
export function MenuButton({ label, marked, className = '', keepsFocus = false, items, children }: MenuButtonProps) {
  const [at, setAt] = useState<{ box: DOMRect; byPointer: boolean } | null>(null);
  return (
    <>
      <IconButton
        label={label}
        className={marked || at ? `on ${className}` : className}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        onMouseDown={(event) => keepsFocus && event.preventDefault()}
        onClick={(event) => setAt({ box: event.currentTarget.getBoundingClientRect(), byPointer: event.detail > 0 })}
      >
        {children}
      </IconButton>
      {at && (
        <PopupMenu
          x={at.box.left}
          y={at.box.bottom + 4}
          label={label}
          items={items()}
          onClose={() => setAt(null)}
          keepsFocus={keepsFocus && at.byPointer}
        />
      )}
    </>
  );
}
