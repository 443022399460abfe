/*
 * Shows the singer of a vocal track in the inspector, with a choice of speaker when the matched
 * voicebank has more than one. The singer is changed by the button, the speaker by an
 * `updateTrack` edit made here.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { commitEdit } from '../edits/index.ts';
import { canEditProject, useMissingCapability } from '../session/index.ts';
import { VoicebankButton } from './VoicebankButton.tsx';
import { matchVoicebank, useVoicebankList } from './voicebanks.ts';

/** Who sings a vocal track. */
export function VoicebankSection({ project, track }: { project: ProjectClient; track: TrackRow }) {
  // Only reads the shared list; the button below is what loads it. Until then nothing matches and
  // the choice of speaker stays hidden.
  const { list } = useVoicebankList();
  const missing = useMissingCapability('singing');
  if (track.kind !== 'vocal' || missing !== null) return null;
  const { speakers = [] } = matchVoicebank(track, list) ?? {};
  const disabled = !canEditProject();
  const setSpeaker = (speaker: string) => {
    // The old speaker is taken out first, because the default is told by having no `speaker`:
    // choosing '' turns { voicebank, speaker: 'a' } into { voicebank }.
    const { speaker: _, ...vocal } = track.vocal ?? {};
    const command = {
      cmd: 'updateTrack' as const,
      trackId: track.id,
      vocal: { ...vocal, ...(speaker && { speaker }) },
    };
    void commitEdit([command], tx('换音源'));
  };
  return (
    <section className="mu-insp-sec" data-sec="voicebank">
      <h4>{tx('声库')}</h4>
      <div className="mu-insp-row">
        <span>{tx('声库')}</span>
        <VoicebankButton project={project} track={track} disabled={disabled} />
      </div>
      {speakers.length > 1 && (
        <label className="mu-insp-row">
          <span>{tx('说话人')}</span>
          <select
            value={track.vocal?.speaker ?? ''}
            disabled={disabled}
            onChange={(event) => setSpeaker(event.target.value)}
          >
            <option value="">{tx('默认')}</option>
            {speakers
              .filter(({ isDefault }) => !isDefault)
              .map(({ name, label }) => (
                <option key={name} value={name}>
                  {label}
                </option>
              ))}
          </select>
        </label>
      )}
    </section>
  );
}
