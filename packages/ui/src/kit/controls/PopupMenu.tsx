import { Check } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { MenuLayer } from './MenuLayer.tsx';

export interface MenuAction {
  id: string;
  label: string;
  icon?: ReactNode;
  /** Shows a check mark, or the room for one. */
  checked?: boolean;
  /** One of several, of which only one is checked. */
  radio?: boolean;
  /** The shortcut, as people read it. */
  keys?: string;
  danger?: boolean;
  disabled?: boolean;
  run: () => void;
}

/** Entries that draw themselves, such as those that are known only later. */
interface MenuPart {
  render: (close: () => void) => ReactNode;
}

export type MenuItem = MenuAction | { heading: string } | { separator: true } | MenuPart;

export interface PopupMenuProps {
  x: number;
  y: number;
  items: readonly MenuItem[];
  onClose: () => void;
  className?: string;
  label?: string;
  within?: Element | null;
  keepsFocus?: boolean;
}

/** A menu at the pointer. Choosing an item closes it and runs the item. */
export function PopupMenu({ x, y, items, onClose, className, label, within, keepsFocus }: PopupMenuProps) {
  const withMarks = items.some((item) => 'id' in item && item.checked !== undefined);
  return (
    <MenuLayer
      x={x}
      y={y}
      onClose={onClose}
      className={className}
      label={label}
      within={within}
      keepsFocus={keepsFocus}
    >
      {items.map((item, index) => {
        if ('separator' in item) return <hr key={index} className="menu-sep" />;
        if ('render' in item) return <Fragment key={index}>{item.render(onClose)}</Fragment>;
        if ('heading' in item) {
          return (
            <div key={index} className="menu-heading">
              {item.heading}
            </div>
          );
        }
        return (
          // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the role fits wherever the mark is given
          <button
            key={item.id}
            type="button"
            role={item.checked === undefined ? 'menuitem' : item.radio ? 'menuitemradio' : 'menuitemcheckbox'}
            aria-checked={item.checked}
            className={item.danger ? 'menu-item red' : 'menu-item'}
            disabled={item.disabled}
            onClick={() => {
              onClose();
              item.run();
            }}
          >
            {withMarks && <span className="menu-mark">{item.checked && <Check size={14} aria-hidden />}</span>}
            {item.icon !== undefined && <span className="menu-icon">{item.icon}</span>}
            <span className="menu-label">{item.label}</span>
            {item.keys && <kbd className="menu-keys">{item.keys}</kbd>}
          </button>
        );
      })}
    </MenuLayer>
  );
}
