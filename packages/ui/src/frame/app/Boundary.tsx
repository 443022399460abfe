import { ErrorBoundary } from '../../kit/controls/index.ts';
import type { View } from './views.ts';

/** Shows a view; when it fails, only its own place says so. */
export function Boundary({ view }: { view: View }) {
  return (
    <ErrorBoundary key={view.id} label={view.label()}>
      <view.component />
    </ErrorBoundary>
  );
}
