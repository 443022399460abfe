import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useLayoutEffect, useRef } from 'react';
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
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** A floating menu box. A press beside it and Escape close it. */
export function MenuLayer({ x, y, onClose, children, className, label, role = 'menu', within }: MenuLayerProps) {
  const menu = useRef<HTMLDivElement>(null);
  useFocusInside(menu);
  useLayoutEffect(() => {
    installEscape();
    if (menu.current) clampMenu(menu.current);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    const step = { ArrowDown: 1, ArrowUp: -1, Home: 0, End: 0 }[event.key];
    if (step === undefined || role !== 'menu' || !menu.current) return;
    event.preventDefault();
    const items = focusable(menu.current);
    const at = items.indexOf(document.activeElement as HTMLElement);
    const next = event.key === 'Home' ? 0 : event.key === 'End' ? -1 : at < 0 ? (step > 0 ? 0 : -1) : at + step;
    items.at(next % items.length)?.focus();
  };

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the backdrop only repeats what Escape does
    <div
      className="menu-backdrop"
      onMouseDown={(event) => {
        event.stopPropagation();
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
        onMouseDown={stop}
      >
        {children}
      </div>
    </div>,
    within ?? document.body,
  );
}
