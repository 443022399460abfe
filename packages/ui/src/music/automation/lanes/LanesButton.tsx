/*
 * Draws a toggle button that shows as pressed while the track has open lanes other than those of
 * takes. A click goes to toggleLanes, and the button keeps no state of its own: it reads the open
 * lanes from the shared store.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Spline } from 'lucide-react';
import { useAutomationLanes } from '../../state/index.ts';
import { openLanesOf, toggleLanes } from './open-lanes.ts';

/** Shows and hides a track's lanes. */
export function LanesButton({ project, track }: { project: ProjectClient; track: TrackRow }) {
  const on = useAutomationLanes(() => openLanesOf(track.id).length > 0);
  return (
    <button
      type="button"
      className={on ? 'mu-th-btn mu-au-toggle on' : 'mu-th-btn mu-au-toggle'}
      title={tx('自动化')}
      aria-label={tx('自动化')}
      aria-pressed={on}
      onClick={() => toggleLanes(project, track.id)}
    >
      <Spline size={12} aria-hidden />
    </button>
  );
}
