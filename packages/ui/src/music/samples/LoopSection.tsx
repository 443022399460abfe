/*
 * Shows the tempo settings of a single selected audio clip: a switch for following the song, the
 * source tempo, and other tempos to pick from. Nothing is kept here, as each change goes to
 * setLoopMode and returns through the mirror.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { DialogNumberField } from '../dialogs/index.ts';
import { useTable } from '../mirror/index.ts';
import { InspectorFold } from '../places/index.ts';
import { canEditProject, missingCapability } from '../session/index.ts';
import { useArrangeView, useDeliverView } from '../state/index.ts';
import { setLoopMode } from './loops.ts';

/** Whether the selected recording follows the song's tempo. */
export function LoopInspectorSection({ project }: { project: ProjectClient }) {
  const selected = useArrangeView((view) => view.selClips);
  const clip = useTable(project.mirror, 'audioClips').find(({ id }) => selected.has(id));
  const candidates = useDeliverView((view) => (clip ? view.tempoCands[clip.id] : undefined)) ?? [];
  // Comes after all hooks, because React needs the same hooks in each render. A selected clip that
  // is not audio also ends here, as clip is then undefined.
  if (selected.size !== 1 || !clip || missingCapability('loops') !== null) return null;
  const disabled = !canEditProject();
  const { loopMode } = clip;
  const follows = loopMode?.followTempo === true;
  // Picking a tempo also sends followTempo, so the two arrive in one change.
  const follow = (sourceBpm: number) => void setLoopMode(clip, { followTempo: true, sourceBpm });
  // Compares what the buttons show. With a source tempo of 119.8, a candidate of 120.3 is left
  // out, since both read 120. Without a loop mode the comparison is with 0.
  const others = candidates.filter(({ bpm }) => Math.round(bpm) !== Math.round(loopMode?.sourceBpm ?? 0));
  return (
    <InspectorFold id="loop" title={tx('循环')} className="mu-loop-sec">
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={follows}
          disabled={disabled}
          onChange={({ target }) => void setLoopMode(clip, { followTempo: target.checked })}
        />
        {tx('跟着工程的速度')}
      </label>
      {follows && (
        <DialogNumberField
          label={tx('素材原来的速度')}
          value={Math.round(loopMode.sourceBpm * 100) / 100}
          min={20}
          max={400}
          unit="BPM"
          disabled={disabled}
          onChange={(bpm) => bpm !== null && follow(bpm)}
        />
      )}
      {follows && others.length > 0 && (
        <p className="mu-sp-options">
          {others.map(({ bpm }) => (
            <button key={bpm} type="button" className="btn s sm" disabled={disabled} onClick={() => follow(bpm)}>
              {Math.round(bpm)} BPM
            </button>
          ))}
        </p>
      )}
    </InspectorFold>
  );
}
