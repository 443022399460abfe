/*
 * Shows an alert with one row per failed feature and its reason, read from a shared store. The
 * close button replaces the store's whole state with an empty Map, so the notice disappears until
 * a failure is entered again.
 */
import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { useFailures } from './feature-failures.ts';

/** Names the features that have failed, until the user has read it. */
export function FailureNotice() {
  const failures = useFailures();
  if (failures.size === 0) return null;
  return (
    <div className="unsaved-notice" role="alert">
      <TriangleAlert size={16} aria-hidden />
      <div>
        <strong>{tx('有功能没能启动')}</strong>
        {[...failures].map(([feature, reason]) => (
          <div key={feature}>{`${feature}: ${reason}`}</div>
        ))}
        {tx('其余功能照常可用。重新启动后仍是这样的话，请重新安装 Lumivane。')}
      </div>
      <button type="button" className="btn s" onClick={() => useFailures.setState(new Map(), true)}>
        {tx('关闭')}
      </button>
    </div>
  );
}
