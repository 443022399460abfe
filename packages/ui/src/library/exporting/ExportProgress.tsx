/*
 * Shows one status box for each entry that runExport keeps in the store. The button aborts that
 * export's signal, which takes the entry out at once, even while its work is still winding down.
 */
import { tx } from '@lumivane/core/i18n';
import { useExports } from './job.ts';
import './exporting.css';

/** The exports that are being made. */
export function ExportProgress() {
  const running = useExports((exports) => exports.running);
  if (running.length === 0) return null;
  return (
    <div className="exports">
      {running.map(({ id, name, step, share, cancel }) => (
        <div key={id} className="export" role="status">
          <strong>{step}</strong>
          <span>{name}</span>
          <progress value={share} aria-label={name} />
          <button type="button" className="btn s" onClick={cancel}>
            {tx('取消')}
          </button>
        </div>
      ))}
    </div>
  );
}
