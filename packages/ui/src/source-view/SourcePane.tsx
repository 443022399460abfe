import { lazy } from 'react';
import { useAppStore } from '../app/index.ts';
import { useNarrow } from '../appearance/index.ts';
import { SourceView } from './SourceView.tsx';
import { useSplitStore } from './split-store.ts';

// Both lead to the list of sources, which in turn knows the panes.
const SourceChooser = lazy(() => import('./SourceChooser.tsx'));
const SplitPanes = lazy(() => import('./SplitPanes.tsx'));

/** The reading side of an open set: one source, or several in split reading. */
export function SourcePane() {
  useAppStore((app) => app.rev);
  const set = useAppStore((app) => app.vault?.sets.get(app.set ?? ''));
  const path = useAppStore((app) => app.source);
  const openSource = useAppStore((app) => app.openSource);
  const split = useSplitStore((state) => state.on && state.set === set?.id);
  const narrow = useNarrow();
  if (!set) return null;
  if (split && !narrow) return <SplitPanes set={set} />;
  const source = set.sources.find((entry) => entry.path === path);
  return source ? <SourceView set={set.id} source={source} /> : <SourceChooser set={set} onPick={openSource} />;
}
