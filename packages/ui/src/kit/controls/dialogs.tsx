import { tx } from '@lumivane/core/i18n';
import { type FormEvent, type ReactNode, useId } from 'react';
import { FormActions } from './FormActions.tsx';
import { isComposing } from './layers.ts';
import { Modal } from './Modal.tsx';

export interface PromptDialogProps {
  title: string;
  label?: string;
  initial: string;
  placeholder?: string;
  /** The text of the confirming button. */
  ok: string;
  /** Another way to go on, offered apart from the answer. */
  aside?: { label: string; run: () => void };
  /** Called with the trimmed text, or null when it is empty or the dialog was cancelled. */
  onDone: (text: string | null) => void;
}

/** Asks for one line of text. */
export function PromptDialog({ title, label, initial, placeholder, ok, aside, onDone }: PromptDialogProps) {
  const field = useId();
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const text = String(new FormData(event.currentTarget).get('v') ?? '').trim();
    onDone(text === '' ? null : text);
  };
  return (
    <Modal title={title} onClose={() => onDone(null)}>
      <form onSubmit={submit}>
        {label !== undefined && (
          <label className="field-label" htmlFor={field}>
            {label}
          </label>
        )}
        <input
          id={field}
          className="text-input"
          name="v"
          // biome-ignore lint/a11y/noAutofocus: the dialog consists of this field
          autoFocus
          autoComplete="off"
          aria-label={label === undefined ? title : undefined}
          defaultValue={initial}
          placeholder={placeholder}
          onFocus={(event) => event.currentTarget.select()}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && isComposing(event)) event.preventDefault();
          }}
        />
        <FormActions ok={ok} onCancel={() => onDone(null)}>
          {aside && (
            <button type="button" className="btn s aside" onClick={aside.run}>
              {aside.label}
            </button>
          )}
        </FormActions>
      </form>
    </Modal>
  );
}

export interface ConfirmDialogProps {
  title: string;
  message: ReactNode;
  ok: string;
  /** Marks an action that destroys something. */
  danger?: boolean;
  /** Enter cancels: for a loss that can't be undone. */
  cancelFirst?: boolean;
  onDone: (confirmed: boolean) => void;
}

/** Asks a question with one way forward and "取消". */
export function ConfirmDialog({ title, message, ok, danger = false, cancelFirst = false, onDone }: ConfirmDialogProps) {
  return (
    <Modal title={title} onClose={() => onDone(false)}>
      <div className="modal-msg">{message}</div>
      <div className="modal-actions">
        {/* biome-ignore lint/a11y/noAutofocus: Enter answers the question */}
        <button type="button" className="btn s" autoFocus={cancelFirst} onClick={() => onDone(false)}>
          {tx('取消')}
        </button>
        <button
          type="button"
          className={danger ? 'btn p red' : 'btn p'}
          // biome-ignore lint/a11y/noAutofocus: Enter answers the question
          autoFocus={!cancelFirst}
          onClick={() => onDone(true)}
        >
          {ok}
        </button>
      </div>
    </Modal>
  );
}
