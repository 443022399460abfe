import { Check, ChevronDown } from 'lucide-react';
import { type MouseEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import type { Icon } from '../../frame/app/index.ts';
import { MenuLayer } from '../../kit/controls/index.ts';

interface DialProps {
  /** What is chosen here. */
  name: string;
  /** The present choice. */
  value: string;
  /** Says more of the choice than `value` has room for. */
  detail?: string;
  icon?: Icon;
  className?: string;
  onOpen?: () => void;
  children: (close: () => void) => ReactNode;
}

/** With less room below it than this, a menu opens upwards. */
const MENU_ROOM = 260;

/** A small control of the composer that shows a choice and opens its menu. */
export function Dial({ name, value, detail, icon: DialIcon, className = '', onOpen, children }: DialProps) {
  const [at, setAt] = useState<{ x: number; y: number; up: boolean } | null>(null);
  const close = () => setAt(null);
  const open = ({ currentTarget }: MouseEvent) => {
    const { left, top, bottom } = currentTarget.getBoundingClientRect();
    const below = window.innerHeight - bottom;
    const up = below < MENU_ROOM && top > below;
    setAt({ x: left, y: up ? top - 6 : bottom + 6, up });
    onOpen?.();
  };
  return (
    <>
      <button
        type="button"
        className={`dial ${className}`}
        title={detail ?? name}
        aria-label={`${name}: ${value}`}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        onMouseDown={(event) => event.preventDefault()}
        onClick={open}
      >
        {DialIcon && <DialIcon size={14} aria-hidden />}
        <span>{value}</span>
        <ChevronDown size={12} className="dial-chevron" aria-hidden />
      </button>
      {at && (
        <MenuLayer x={at.x} y={at.y} onClose={close} className={at.up ? 'dial-menu up' : 'dial-menu'} label={name}>
          {children(close)}
        </MenuLayer>
      )}
    </>
  );
}

interface DialItemProps {
  label: string;
  note?: string;
  /** Small text at the end of the line. */
  aside?: string;
  icon?: Icon;
  /** Given for one choice among several. */
  checked?: boolean;
  onPick: () => void;
}

export function DialItem({ label, note, aside, icon: ItemIcon, checked, onPick }: DialItemProps) {
  const item = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const menu = item.current?.closest('.menu');
    if (!checked || !menu) return;
    // The arrow keys start from the present choice, unless the menu has a field to type into.
    if (menu.querySelector('input')) item.current?.scrollIntoView({ block: 'nearest' });
    else item.current?.focus();
  }, [checked]);
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the role fits wherever the mark is given
    <button
      ref={item}
      type="button"
      role={checked === undefined ? 'menuitem' : 'menuitemradio'}
      aria-checked={checked}
      className="menu-item dial-item"
      onClick={onPick}
    >
      {ItemIcon && <ItemIcon size={16} aria-hidden />}
      <span className="menu-label">
        <span>{label}</span>
        {note && <small>{note}</small>}
      </span>
      {aside && <small>{aside}</small>}
      {checked !== undefined && <span className="menu-mark">{checked && <Check size={14} aria-hidden />}</span>}
    </button>
  );
}
