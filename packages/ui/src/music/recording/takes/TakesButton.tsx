/*
 * Draws a pressed-or-not button that opens and closes the take lanes of an audio track, and
 * nothing where no clip has more than one take. The open state lives in the automation lanes
 * store, reached through open-takes.ts.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Layers } from 'lucide-react';
import { useTable } from '../../mirror/index.ts';
import { useAutomationLanes } from '../../state/index.ts';
import { clipsWithTakes, takesShown, toggleTakes } from './open-takes.ts';

/** Shows a track's takes, where it has more than one. */
export function TakesButton({ project, track }: { project: ProjectClient; track: TrackRow }) {
  // The results go unused: clipsWithTakes and takesShown read their data directly, so these two
  // hooks tie the button to changes.
  useTable(project.mirror, 'audioClips');
  useAutomationLanes((lanes) => lanes.ver);
  if (track.kind !== 'audio' || clipsWithTakes(project, track.id).length === 0) return null;
  const on = takesShown(track.id);
  return (
    <button
      type="button"
      className={on ? 'mu-th-btn mu-takes on' : 'mu-th-btn mu-takes'}
      title={tx('各遍录音')}
      aria-label={tx('各遍录音')}
      aria-pressed={on}
      onClick={() => toggleTakes(project, track.id)}
    >
      <Layers size={12} aria-hidden />
    </button>
  );
}
