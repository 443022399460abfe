/*
 * Shows the store's `toast` and sets it back to null when its time is up or its text is clicked.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { useAppStore } from './app-store.ts';
import { undoFromToast } from './undo/run-undo.ts';

const SHORTEST = 2400;
const LONGEST = 9000;
const PER_CHARACTER = 70;
/** For what can be undone from here, so that the button can be reached. */
const WITH_UNDO = 8000;

/** The passing message at the bottom of the window; longer ones stay longer. */
export function Toast() {
  const toast = useAppStore((app) => app.toast);
  const patch = useAppStore((app) => app.patch);
  useEffect(() => {
    if (!toast) return;
    // 20 characters give 2400 + 20 × 70 = 3800 ms; from 95 characters on, `LONGEST` cuts the time
    // to 9000.
    const reading = SHORTEST + toast.text.length * PER_CHARACTER;
    const time = Math.min(LONGEST, toast.undo ? WITH_UNDO : reading);
    const timer = setTimeout(() => patch({ toast: null }), time);
    // A replaced message must take its timer with it, or the old timer would close the new message
    // early.
    return () => clearTimeout(timer);
  }, [toast, patch]);
  // The outer element stays while there is no message, so that screen readers already watch it
  // when a text arrives.
  return (
    <div className="toast-place" role="status" aria-live="polite">
      {toast && (
        <div key={toast.nonce} className="toast">
          <button type="button" onClick={() => patch({ toast: null })}>
            {toast.text}
          </button>
          {toast.undo && (
            <button type="button" className="toast-undo" onClick={() => void undoFromToast(toast.undo!)}>
              {tx('撤销')}
            </button>
          )}
          {toast.stop && (
            <button type="button" className="toast-undo" onClick={toast.stop}>
              {tx('停止')}
            </button>
          )}
        </div>
      )}
    </div>
  );
}
