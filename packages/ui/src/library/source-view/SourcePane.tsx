import { useAppStore } from '../../frame/app/index.ts';
import { useNarrow } from '../../kit/appearance/index.ts';
import { lazy, PaneWaiting } from '../../kit/controls/index.ts';
import { useSplitStore } from '../reading/index.ts';
import { SourceView } from './SourceView.tsx';
import { useShownSource } from './shown-source.ts';

// Both lead to the list of sources, which in turn knows the panes.
const SourceChooser = lazy(() => import('./SourceChooser.tsx'), PaneWaiting);
const SplitPanes = lazy(() => import('./SplitPanes.tsx'), PaneWaiting);

/** The reading side of an open set: one source, or several in split reading. */
export function SourcePane() {
  useAppStore((app) => app.rev);
  const set = useAppStore((app) => app.vault?.sets.get(app.set ?? ''));
  const opened = useAppStore((app) => app.source);
  const source = useShownSource(set, opened);
  const openSource = useAppStore((app) => app.openSource);
  const split = useSplitStore((state) => state.on && state.set === set?.id);
  const narrow = useNarrow();
  if (!set) return null;
  if (split && !narrow) return <SplitPanes set={set} />;
  return source ? (
    <SourceView set={set.id} source={source} />
  ) : (
    <SourceChooser set={set} lost={opened} onPick={openSource} />
  );
}
