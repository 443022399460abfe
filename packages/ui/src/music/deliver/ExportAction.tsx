import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';

interface ExportActionProps {
  label: string;
  /** Names the button for style sheets and tests. */
  act: string;
  busy: boolean;
  /** From 0 to 1 while it runs. */
  progress: number;
  disabled?: boolean;
  why?: string | null;
  onRun: () => void;
  onCancel: () => void;
}

/** The foot of an export: how far it is, and the buttons that start and end it. */
export function ExportAction({ label, act, busy, progress, disabled, why, onRun, onCancel }: ExportActionProps) {
  return (
    <>
      {busy && (
        <>
          <progress className="mu-dl-progress" value={progress} max={1} aria-label={tx('进度')} />
          <button type="button" className="btn s" onClick={onCancel}>
            {tx('取消')}
          </button>
        </>
      )}
      <button
        type="button"
        className="btn p"
        data-act={act}
        disabled={busy || disabled}
        title={why ?? undefined}
        onClick={onRun}
      >
        {busy && <LoaderCircle size={14} className="spin" aria-hidden />}
        {label}
      </button>
    </>
  );
}
