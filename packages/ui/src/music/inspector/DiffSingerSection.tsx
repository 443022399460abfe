/*
 * Offers the pitch settings of a vocal track that sings with DiffSinger and has a voicebank; other
 * tracks show nothing. A change mounts the same voicebank again with the new field instead of
 * editing the track row.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import { canRunMusicTools, runProjectTool } from '../session/index.ts';
import { NumberRow } from './NumberRow.tsx';

/**
 * Serves both as the fallback and as the cap on the general steps when no predictor steps are
 * stored: 50 shows as 20, 10 stays 10.
 */
const STEPS = 20;
const EXPRESSION = 1;

const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise);

/** How a DiffSinger voice finds its pitch. */
export function DiffSingerSection({ track }: { track: TrackRow }) {
  const { voicebank, diffsinger = {} } = track.vocal ?? {};
  if (track.kind !== 'vocal' || track.vocalBackend !== 'diffsinger' || !voicebank) return null;
  // Without a path the voicebank is addressed by its pack id followed by a colon.
  const path = voicebank.path || `${voicebank.packId}:`;
  const mount = (fields: Record<string, number>) =>
    runProjectTool('tessik_mount_asset', { trackId: track.id, type: 'diffsinger', path, ...fields });
  const disabled = !canRunMusicTools();
  return (
    <section className="mu-insp-sec" data-sec="diffsinger">
      <h4>DiffSinger</h4>
      <NumberRow
        label={tx('音高步数')}
        value={numberOr(diffsinger.predictorSteps, Math.min(numberOr(diffsinger.steps, STEPS), STEPS))}
        min={1}
        max={100}
        step={1}
        disabled={disabled}
        commit={(value) => mount({ predictorSteps: Math.round(value) })}
      />
      <NumberRow
        label={tx('表现力')}
        value={numberOr(diffsinger.pitchExpr, EXPRESSION)}
        min={0}
        max={2}
        step={0.1}
        disabled={disabled}
        commit={(value) => mount({ pitchExpr: Math.round(value * 100) / 100 })}
      />
    </section>
  );
}
