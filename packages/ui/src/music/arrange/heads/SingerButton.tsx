/*
 * Shows the button for choosing a singer where singing is available, or else a plain text whose
 * tooltip gives the reason.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { missingCapability } from '../../session/index.ts';
import { VoicebankButton } from '../../singers/index.ts';

interface SingerButtonProps {
  project: ProjectClient;
  track: TrackRow;
  disabled: boolean;
}

/** Who sings a track, or why nobody does. */
export function SingerButton({ project, track, disabled }: SingerButtonProps) {
  const missing = missingCapability('singing');
  // Null means that nothing is missing; anything else is the text that explains the lack.
  if (missing === null) return <VoicebankButton project={project} track={track} compact disabled={disabled} />;
  return (
    <span className="mu-th-sound" title={missing}>
      {tx('人声 · 没有声音')}
    </span>
  );
}
