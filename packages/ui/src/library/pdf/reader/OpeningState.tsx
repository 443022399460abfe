/*
 * Shows one of three things by the state of the opening: a password form, a failure with its
 * message and a retry button, or a waiting line for whatever else. The form hands the password to
 * the opening's own `answer`, and the retry goes back to the parent.
 */
import { tx } from '@lumivane/core/i18n';
import { FileLock2, FileWarning } from 'lucide-react';
import { type FormEvent, useRef } from 'react';
import type { Opening } from './use-document.ts';

/** What stands in place of the pages while there are none. */
export function OpeningState({ opening, onRetry }: { opening: Opening; onRetry: () => void }) {
  if (opening.state === 'locked') return <Locked {...opening} />;
  if (opening.state === 'failed')
    return (
      <div className="empty pdf-opening" role="alert">
        <FileWarning size={36} strokeWidth={1.4} aria-hidden />
        <strong>{tx('这份 PDF 打不开')}</strong>
        <p>{opening.message}</p>
        <button type="button" className="btn s" onClick={onRetry}>
          {tx('再试一次')}
        </button>
      </div>
    );
  // Reached by every state that isn't handled above, so a new state shows as waiting until it gets
  // its own branch.
  return (
    <div className="pdf-opening pdf-waiting" role="status">
      {tx('正在打开 PDF…')}
    </div>
  );
}

function Locked({ wrong, answer }: Extract<Opening, { state: 'locked' }>) {
  // The password is read from the field on submitting and never held in React state. The field's
  // key changes with `wrong`, so the first refusal mounts an empty one that takes the focus again.
  const field = useRef<HTMLInputElement>(null);
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // An empty field is not sent as an answer.
    if (field.current?.value) answer(field.current.value);
  };
  return (
    <form className="empty pdf-opening" onSubmit={submit}>
      <FileLock2 size={36} strokeWidth={1.4} aria-hidden />
      <strong>{tx('这份 PDF 有密码')}</strong>
      <input
        key={String(wrong)}
        ref={field}
        type="password"
        className="text-input"
        aria-label={tx('密码')}
        // biome-ignore lint/a11y/noAutofocus: nothing else can be done here
        autoFocus
      />
      {wrong && <p role="alert">{tx('密码不对，再试一次')}</p>}
      <button type="submit" className="btn p">
        {tx('打开')}
      </button>
    </form>
  );
}
