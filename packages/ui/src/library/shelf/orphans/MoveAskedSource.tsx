import { askAboutSource, useSourceDialog } from '../../sources/index.ts';
import { MoveSourceToSetDialog } from './MoveSourceToSetDialog.tsx';

/** Asks where a source of an open set should move to, when its menu wants that. */
export function MoveAskedSource() {
  const dialog = useSourceDialog((state) => state.dialog);
  if (dialog?.kind !== 'move-to-set') return null;
  return <MoveSourceToSetDialog source={dialog.source} onClose={() => askAboutSource(null)} />;
}
