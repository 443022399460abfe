import { tx } from '@lumivane/core/i18n';
import type { ReactNode } from 'react';

interface FormActionsProps {
  /** The text of the button that sends the form. */
  ok: string;
  disabled?: boolean;
  onCancel: () => void;
  /** Other ways to go on, before these two. */
  children?: ReactNode;
}

/** The foot of a dialog's form. */
export function FormActions({ ok, disabled, onCancel, children }: FormActionsProps) {
  return (
    <div className="modal-actions">
      {children}
      <button type="button" className="btn s" onClick={onCancel}>
        {tx('取消')}
      </button>
      <button type="submit" className="btn p" disabled={disabled}>
        {ok}
      </button>
    </div>
  );
}
