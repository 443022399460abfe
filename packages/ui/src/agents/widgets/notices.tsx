/*
 * Fills a widget's place while it has nothing of its own to show: either a waiting box with
 * changing lines, or three dots without lines, or a failure box with a reason.
 */
import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';

const LINE_MS = 1600;

export function WidgetLoading({ lines = [], minHeight }: { lines?: string[]; minHeight?: number }) {
  // Only ever counts up, and the modulo picks the line: turn 4 of 3 lines shows index 1.
  const [turn, setTurn] = useState(0);
  const several = lines.length > 1;
  // Depends on the boolean, so a new array at each render does not restart the timer.
  useEffect(() => {
    if (!several) return;
    const timer = setInterval(() => setTurn((last) => last + 1), LINE_MS);
    return () => clearInterval(timer);
  }, [several]);
  return (
    <div className="gw-loading" style={{ minHeight }} role="status" aria-label={tx('正在生成组件')}>
      {lines.length > 0 ? (
        <span key={turn}>{lines[turn % lines.length]}</span>
      ) : (
        [0, 1, 2].map((dot) => <i key={dot} />)
      )}
    </div>
  );
}

export function WidgetFailure({
  reason,
  fallback,
  children,
}: {
  reason: string;
  fallback?: string;
  children?: ReactNode;
}) {
  return (
    <div className="gw-failure" role="status">
      <b>
        <TriangleAlert size={15} aria-hidden />
        {reason}
      </b>
      {fallback && <p>{fallback}</p>}
      {children}
    </div>
  );
}
