import { useEffect } from 'react';
import { useAppStore } from './app-store.ts';

const SHORTEST = 2400;
const LONGEST = 9000;
const PER_CHARACTER = 70;

/** The passing message at the bottom of the window; longer ones stay longer. */
export function Toast() {
  const toast = useAppStore((app) => app.toast);
  const patch = useAppStore((app) => app.patch);
  useEffect(() => {
    if (!toast) return;
    const time = Math.min(LONGEST, SHORTEST + toast.text.length * PER_CHARACTER);
    const timer = setTimeout(() => patch({ toast: null }), time);
    return () => clearTimeout(timer);
  }, [toast, patch]);
  return (
    <div className="toast-place" role="status" aria-live="polite">
      {toast && (
        <button key={toast.nonce} type="button" className="toast" onClick={() => patch({ toast: null })}>
          {toast.text}
        </button>
      )}
    </div>
  );
}
