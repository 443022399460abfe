import { type ReactNode, useState } from 'react';
import { type MenuItem, PopupMenu } from '../../kit/controls/index.ts';

interface BarMenuProps {
  title: string;
  active?: boolean;
  items: MenuItem[];
  /** Runs in place of opening the menu. */
  instead?: () => void;
  children: ReactNode;
}

/** A button of the player's bar with a menu, which also shows while the player fills the screen. */
export function BarMenu({ title, active, items, instead, children }: BarMenuProps) {
  const [button, setButton] = useState<HTMLElement | null>(null);
  const box = button?.getBoundingClientRect();
  return (
    <>
      <button
        type="button"
        className={active ? 'media-button on' : 'media-button'}
        title={title}
        aria-label={title}
        aria-haspopup={instead ? undefined : 'menu'}
        onClick={instead ?? (({ currentTarget }) => setButton(currentTarget))}
      >
        {children}
      </button>
      {button && box && (
        <PopupMenu
          x={box.left}
          y={box.top - 4}
          label={title}
          items={items}
          within={button.closest('.media-player.full')}
          onClose={() => setButton(null)}
        />
      )}
    </>
  );
}
