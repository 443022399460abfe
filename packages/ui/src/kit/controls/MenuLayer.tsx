import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { focusable, useFocusInside } from './focus.ts';
import { installEscape } from './layers.ts';
import { swallowNextClick } from './outside-click.ts';
import { clampMenu } from './popover-place.ts';

export interface MenuLayerProps {
  /** Where the menu opens, in pixels of the window. */
  x: number;
  y: number;
  onClose: () => void;
  children: ReactNode;
  className?: string;
  /** Its name for assistive technology. */
  label?: string;
  role?: 'menu' | 'dialog';
  /** What it opens in, when that fills the screen and would cover it. */
  within?: Element | null;
  /** Leaves the focus where it is, for items that act on it, until a key leads into the menu. */
  keepsFocus?: boolean;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** Leads to another item; false for a key that doesn't. */
function focusNext(menu: HTMLElement, key: string): boolean {
  const step = { ArrowDown: 1, ArrowUp: -1, Home: 0, End: 0 }[key];
  if (step === undefined) return false;
  const items = focusable(menu);
  const at = items.indexOf(document.activeElement as HTMLElement);
  const next = key === 'Home' ? 0 : key === 'End' ? -1 : at < 0 ? (step > 0 ? 0 : -1) : at + step;
  items.at(next % items.length)?.focus();
  return true;
}

/** A floating menu box. A press beside it, Escape and Tab close it. */
export function MenuLayer({
  x,
  y,
  onClose,
  children,
  className,
  label,
  role = 'menu',
  within,
  keepsFocus = false,
}: MenuLayerProps) {
  const menu = useRef<HTMLDivElement>(null);
  useFocusInside(menu, keepsFocus);
  useLayoutEffect(() => {
    installEscape();
    if (menu.current) clampMenu(menu.current);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (role !== 'menu' || !menu.current) return;
    // Where there is something to fill in, Tab leads from one field to the next.
    const leaves = event.key === 'Tab' && !menu.current.querySelector('input, select, textarea');
    if (leaves) onClose();
    if (leaves || focusNext(menu.current, event.key)) event.preventDefault();
  };
  useEffect(() => {
    if (!keepsFocus) return;
    // What has the focus must not hear keys that are meant for the menu.
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (!menu.current || menu.current.contains(document.activeElement)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      focusNext(menu.current, event.key === 'Tab' ? 'ArrowDown' : event.key);
    };
    window.addEventListener('keydown', onKey, true);
    return () => window.removeEventListener('keydown', onKey, true);
  }, [keepsFocus]);
  const onMouseDownInside = (event: SyntheticEvent) => {
    event.stopPropagation();
    if (keepsFocus) event.preventDefault();
  };

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div
      className="menu-backdrop"
      onMouseDown={(event) => {
        onMouseDownInside(event);
        if (event.nativeEvent.isTrusted) swallowNextClick();
        onClose();
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
      }}
      onClick={stop}
      onDoubleClick={stop}
      onPointerDown={stop}
      onKeyDown={onKeyDown}
    >
      {/* biome-ignore lint/a11y: it has one of the two roles that fit */}
      <div
        ref={menu}
        className={className ? `menu ${className}` : 'menu'}
        role={role}
        aria-label={label}
        tabIndex={-1}
        style={{ left: x, top: y }}
        onMouseDown={onMouseDownInside}
      >
        {children}
      </div>
    </div>,
    within ?? document.body,
  );
}
