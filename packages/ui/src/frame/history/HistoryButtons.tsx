/*
 * Draws the back and forward buttons for the current mode's history. `canGo` decides whether each
 * is enabled and a click calls `goHistory`, while the store reads without a result are there only
 * to render again.
 */
import { tx } from '@lumivane/core/i18n';
import { ArrowLeft, ArrowRight } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { IconButton } from '../../kit/controls/index.ts';
import { ownBindings, withKeys } from '../../kit/shortcuts/index.ts';
import { useAppStore } from '../app/index.ts';
import { canGo, goHistory, onHistoryChange } from './sources.ts';

export function HistoryButtons() {
  // What can be reached also changes with the mode, and with what exists in the library.
  useAppStore((app) => app.mode);
  // Without this, a deleted set could leave a button enabled, as `onHistoryChange` reports only
  // changes in the history.
  useAppStore((app) => app.rev);
  ownBindings.use();
  // The snapshot is a boolean, so a notification that leaves the answer the same causes no new
  // render.
  const back = useSyncExternalStore(onHistoryChange, () => canGo(-1));
  const forward = useSyncExternalStore(onHistoryChange, () => canGo(1));
  return (
    <div className="tb-history">
      <IconButton label={withKeys(tx('后退（⌘[）'), 'nav.back')} disabled={!back} onClick={() => goHistory(-1)}>
        <ArrowLeft size={16} aria-hidden />
      </IconButton>
      <IconButton label={withKeys(tx('前进（⌘]）'), 'nav.forward')} disabled={!forward} onClick={() => goHistory(1)}>
        <ArrowRight size={16} aria-hidden />
      </IconButton>
    </div>
  );
}
