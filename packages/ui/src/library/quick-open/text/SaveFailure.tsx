import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';

export interface Failure {
  reason: string;
  /** The window was to be closed, and waits for the text. */
  closing: boolean;
}

/** Says over the text that it is not in its file yet. */
export function SaveFailure({ reason, closing, onRetry }: Failure & { onRetry?: () => void }) {
  return (
    <div className="qmd-failure" role="alert">
      <TriangleAlert size={16} aria-hidden />
      <p>
        <strong>{tx('没能保存：{reason}', { reason })}</strong>
        <br />
        {closing ? tx('再关一次窗口，没保存的改动就没有了。') : tx('改动都还在这里。')}
      </p>
      {onRetry && (
        <button type="button" className="btn s" onClick={onRetry}>
          {tx('重试')}
        </button>
      )}
    </div>
  );
}
