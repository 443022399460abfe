/*
 * Shows a dialog in which the user picks an earlier stage and may add a reason, then passes both
 * to the project's `takeOver`. The current stage comes from the shared produce panel and decides
 * which stages are offered; without any, a note replaces the fields and the button is disabled.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { DialogSelectField, MusicDialog } from '../dialogs/index.ts';
import { canRunMusicTools, reportMusicError } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';
import { earlierStages, refreshStage } from './stages.ts';

/** Hands the song back to an earlier stage of the agents' work. */
export function BacktrackDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const current = useProducePanel((panel) => panel.orch?.stage);
  const [stage, setStage] = useState<string>('blueprint');
  const [reason, setReason] = useState('');
  const [busy, setBusy] = useState(false);
  useEffect(() => void refreshStage(), []);
  const earlier = earlierStages(current);
  const back = async () => {
    // Only a failure clears this again: after a success the dialog closes, so the button can't
    // send the request twice.
    setBusy(true);
    try {
      // A reason of blanks alone is sent as undefined, not as an empty string.
      await project.takeOver(stage, reason.trim() || undefined);
      await refreshStage();
      onClose();
    } catch (error) {
      // The dialog stays open here with stage and reason kept, so the user can try again.
      reportMusicError(error);
      setBusy(false);
    }
  };
  const foot = (
    <button
      type="button"
      className="btn p"
      disabled={busy || earlier.length === 0 || !canRunMusicTools()}
      onClick={() => void back()}
    >
      {tx('退回')}
    </button>
  );
  return (
    <MusicDialog title={tx('退回前面的阶段')} name="backtrack" onClose={onClose} foot={foot}>
      {earlier.length === 0 ? (
        <p className="mu-dl-note">{tx('前面没有可以退回的阶段。')}</p>
      ) : (
        <>
          <DialogSelectField label={tx('阶段')} value={stage} options={earlier} onChange={setStage} />
          <label className="mu-dl-field">
            <span>{tx('要改什么')}</span>
            <input className="mu-mx-text" value={reason} onChange={(event) => setReason(event.target.value)} />
          </label>
        </>
      )}
    </MusicDialog>
  );
}
