/*
 * Draws a notice with an icon, its text, a row of action buttons and, if the caller gives a
 * handler, a close button. It keeps no state, so hiding it after a close or an action is up to the
 * caller. Actions run through attempt, whose result is not awaited here.
 */
import './pill.css';
import { tx } from '@lumivane/core/i18n';
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Icon } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { attempt } from './attempt.ts';

export interface PillAction {
  /**
   * Serves as the React key as well, so the labels within one pill must differ.
   */
  label: string;
  /** A rejection is shown to the user. */
  run: () => unknown;
  disabled?: boolean;
}

interface PillProps {
  icon: Icon;
  /**
   * Sets the role as well as the look: alert when true, else status.
   */
  warns?: boolean;
  actions?: (PillAction | false | undefined)[];
  onClose?: () => void;
  children: ReactNode;
}

/** A line above the composer, with what can be done about it. */
export function Pill({ icon: Mark, warns, actions = [], onClose, children }: PillProps) {
  return (
    <div className={warns ? 'hub-pill warns' : 'hub-pill'} role={warns ? 'alert' : 'status'}>
      <Mark size={14} aria-hidden />
      <div>
        <span>{children}</span>
        <div>
          {actions.map(
            (action) =>
              action && (
                <button
                  key={action.label}
                  type="button"
                  className="dial"
                  disabled={action.disabled}
                  onClick={() => void attempt(action.run)}
                >
                  {action.label}
                </button>
              ),
          )}
        </div>
      </div>
      {onClose && (
        <IconButton label={tx('关闭')} onClick={onClose}>
          <X size={14} aria-hidden />
        </IconButton>
      )}
    </div>
  );
}
