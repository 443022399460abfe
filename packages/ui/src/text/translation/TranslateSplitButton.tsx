/*
 * Pairs a button that toggles translation with a narrow one that opens its options. The place of
 * the menu doubles as its open state: a click on the arrow measures that button and stores a
 * place, and closing sets it back to undefined.
 */
import { tx } from '@lumivane/core/i18n';
import { ChevronDown, Languages } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import { MENU_WIDTH, type MenuPlace, TranslateMenu } from './TranslateMenu.tsx';

interface TranslateSplitButtonProps {
  on: boolean;
  onToggle: () => void;
  label?: string;
  disabled?: boolean;
  className?: string;
  iconSize?: number;
  /** Further rows of the menu. */
  children?: ReactNode;
}

/**
 * Lines up the menu's right edge with the button's, but at least 8 pixels inside the window. In a
 * window of 1000 by 800, a button with right 996 and top 700 gives x 692 and, opening upward, y
 * 694.
 */
function placeBeside({ right, top, bottom }: DOMRect): MenuPlace {
  const upward = top > innerHeight / 2;
  return { x: Math.min(right, innerWidth - 8) - MENU_WIDTH, y: upward ? top - 6 : bottom + 4, upward };
}

/** Switches translation on and off, and opens its options. */
export function TranslateSplitButton(props: TranslateSplitButtonProps) {
  const { on, onToggle, label = tx('翻译'), disabled, className = '', iconSize = 16, children } = props;
  const [menu, setMenu] = useState<MenuPlace>();
  return (
    <span className={`translate-buttons ${className}`}>
      <IconButton label={label} pressed={on} disabled={disabled} onClick={onToggle}>
        <Languages size={iconSize} aria-hidden />
      </IconButton>
      <IconButton
        label={tx('翻译选项')}
        pressed={menu !== undefined}
        disabled={disabled}
        onClick={({ currentTarget }) => setMenu(placeBeside(currentTarget.getBoundingClientRect()))}
      >
        <ChevronDown size={11} aria-hidden />
      </IconButton>
      {menu && (
        <TranslateMenu {...menu} on={on} onToggle={onToggle} onClose={() => setMenu(undefined)}>
          {children}
        </TranslateMenu>
      )}
    </span>
  );
}
