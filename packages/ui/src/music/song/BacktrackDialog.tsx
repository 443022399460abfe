/*
 * The dialog asks once, on mount, which stage the agents' work has reached and offers the stages
 * listed before it as targets. The chosen stage and the trimmed reason go to `project.takeOver`.
 * The dialog closes once that call resolves; a failure is reported and leaves it open with what
 * was typed.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { DialogSelectField, MusicDialog } from '../dialogs/index.ts';
import { canRunMusicTools, reportMusicError, stageRequest } from '../session/index.ts';

/** In the order in which agents go through them. */
const STAGES = (): [stage: string, label: string][] => [
  ['blueprint', tx('歌曲骨架')],
  ['composition', tx('作曲')],
  ['lyric', tx('歌词')],
  ['arrangement', tx('编曲')],
  ['vocal_synth', tx('歌声合成')],
  ['vocal_surgery', tx('人声修整')],
  ['mixing', tx('混音')],
  ['mastering', tx('母带')],
];

/** Hands the song back to an earlier stage of the agents' work. */
export function BacktrackDialog({ project, onClose }: { project: ProjectClient; onClose: () => void }) {
  const [current, setCurrent] = useState<string | null>(null);
  // As the first entry of `STAGES`, this default is part of every non-empty `earlier`, so the
  // select starts on a valid choice.
  const [stage, setStage] = useState('blueprint');
  const [reason, setReason] = useState('');
  useEffect(() => {
    // Keeps an answer that arrives after unmounting from setting state.
    let gone = false;
    void stageRequest({ action: 'status' }, { quiet: true }).then((status) => {
      if (!gone && typeof status?.stage === 'string') setCurrent(status.stage);
    });
    return () => {
      gone = true;
    };
  }, []);
  const stages = STAGES();
  // The index is -1 until the status arrives, and also for a stage not in the list; like 0, that
  // leaves `earlier` empty and the button disabled. With 'lyric' at index 2, blueprint and
  // composition are offered.
  const at = stages.findIndex(([id]) => id === current);
  const earlier = at > 0 ? stages.slice(0, at) : [];
  const back = async () => {
    try {
      await project.takeOver(stage, reason.trim() || undefined);
      onClose();
    } catch (error) {
      reportMusicError(error);
    }
  };
  const foot = (
    <button
      type="button"
      className="btn p"
      disabled={earlier.length === 0 || !canRunMusicTools()}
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
