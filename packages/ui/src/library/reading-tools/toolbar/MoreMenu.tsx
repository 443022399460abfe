/*
 * Renders a menu button and, while it is open, a list with one button for each tool it is given.
 * The open state lives here, while the tools and their handlers come from the caller, whose `on`
 * values also light the menu button, so that an active tool still shows when the menu is shut.
 */
import { tx } from '@lumivane/core/i18n';
import { Check, Ellipsis } from 'lucide-react';
import { useRef, useState } from 'react';
import { IconButton, useOutsideClick } from '../../../kit/controls/index.ts';
import type { ToolbarTool } from './tool-overflow.ts';

/** The tools that have no room in a bar. */
export function MoreMenu({ tools }: { tools: readonly ToolbarTool[] }) {
  const [open, setOpen] = useState(false);
  const menu = useRef<HTMLDivElement>(null);
  const close = () => setOpen(false);
  useOutsideClick(menu, open, close);
  // Stands below the hooks, since React needs them to run in the same order on every render, with
  // tools or without.
  if (tools.length === 0) return null;
  return (
    <div ref={menu} className="more-tools">
      <IconButton
        label={tx('更多')}
        className={open || tools.some(({ on }) => on) ? 'on' : undefined}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Ellipsis size={17} aria-hidden />
      </IconButton>
      {open && (
        <div className="menu" role="menu">
          {tools.map(({ id, icon, label, on, disabled, onClick }) => (
            // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the role fits wherever the mark is given
            <button
              key={id}
              type="button"
              role={on === undefined ? 'menuitem' : 'menuitemcheckbox'}
              aria-checked={on}
              className="menu-item"
              disabled={disabled}
              onClick={() => {
                // Comes first, so that the menu shuts even when the tool's own handler throws.
                close();
                onClick();
              }}
            >
              <span className="menu-icon">{icon}</span>
              <span className="menu-label">{label}</span>
              {on && <Check size={14} aria-hidden />}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
