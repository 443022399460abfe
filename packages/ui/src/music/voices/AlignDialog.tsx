/*
 * Shows the form for aligning one recorded clip with a voice on another track, and runs the
 * `tessik_align_harmony` tool for it. The dialog record supplies the track and clip, and the
 * project mirror supplies the possible lead voices. Both buttons go through `start`: one aligns
 * with the current settings, the other restores the original timing. `useToolRun` provides
 * progress, failure and cancelling, while the reply of an alignment is kept here to show its
 * result.
 */
import { tx } from '@lumivane/core/i18n';
import type { MusicToolReplies } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField, DialogSelectField, MusicDialog, ToolProgress, useToolRun } from '../dialogs/index.ts';
import { useRow } from '../mirror/index.ts';
import { canRunMusicTools } from '../session/index.ts';
import type { DialogRecord } from '../state/index.ts';
import { IssueList } from './IssueList.tsx';
import { readIssues } from './issues.ts';

/** Has a recorded harmony begin and end its notes together with another voice. */
export function AlignDialog(props: { project: ProjectClient; dialog: DialogRecord; onClose: () => void }) {
  const { project, dialog, onClose } = props;
  const { mirror } = project;
  const trackId = String(dialog.trackId);
  const audioClipId = String(dialog.clipId);
  const clip = useRow(mirror, 'audioClips', audioClipId);
  // A lead is a vocal track, or an audio track that has at least one clip. The clip's own track is
  // left out, and the order is that of the project.
  const leads = mirror.trackOrder().flatMap((id) => {
    const track = mirror.getRow('tracks', id);
    const hasVoice =
      track?.kind === 'vocal' ||
      (track?.kind === 'audio' && mirror.list('audioClips').some((one) => one.trackId === id));
    return track && hasVoice && id !== trackId ? [track] : [];
  });
  // Null until the user picks a track; the first lead is used meanwhile.
  const [chosen, setChosen] = useState<string | null>(null);
  const [strength, setStrength] = useState(100);
  const [mostMs, setMostMs] = useState(250);
  const [outcome, setOutcome] = useState<MusicToolReplies['tessik_align_harmony'] | null>(null);
  const { run, progress, failure, cancel } = useToolRun('tessik_align_harmony');
  // The choice is looked up again at each render, so a chosen track that has disappeared gives way
  // to the first lead. With no lead this is undefined, which disables aligning and replaces the
  // fields with a hint. Restoring does not depend on it.
  const toTrackId = leads.find(({ id }) => id === chosen)?.id ?? leads[0]?.id;
  const start = async (reset: boolean) => {
    // Cleared first, so that a failed or cancelled run does not leave the previous result on show.
    setOutcome(null);
    // A reset carries no target, strength or limit, since it goes back to the recorded timing
    // instead of computing a new one.
    const how = reset ? { reset } : { toTrackId, strength, mostMs };
    const reply = await run({ trackId, audioClipId, ...how });
    // The result section counts aligned notes, so the reply to a reset is not stored.
    if (reply && !reset) setOutcome(reply);
  };
  // Progress is null while nothing runs, which makes it the busy flag as well.
  const busy = progress !== null;
  const disabled = busy || !canRunMusicTools();
  // Restoring also needs `clip.timing`: a clip without it has no changed timing to take back.
  return (
    <MusicDialog
      name="align"
      title={`${tx('和声对齐')} · ${mirror.getRow('tracks', trackId)?.name ?? trackId}`}
      onClose={onClose}
      foot={
        <>
          {busy && (
            <button type="button" className="btn s" onClick={cancel}>
              {tx('取消')}
            </button>
          )}
          <button type="button" className="btn s" disabled={disabled || !clip?.timing} onClick={() => void start(true)}>
            {tx('恢复原来的时间')}
          </button>
          <button type="button" className="btn p" disabled={disabled || !toTrackId} onClick={() => void start(false)}>
            {tx('对齐')}
          </button>
        </>
      }
    >
      {toTrackId ? (
        <>
          <p className="mu-dl-note">{tx('这段录音的每个音和主唱同时开始、同时收住，音高不变。')}</p>
          <DialogSelectField
            label={tx('对齐到哪条轨')}
            value={toTrackId}
            options={leads.map(({ id, name }) => [id, name])}
            onChange={setChosen}
          />
          <DialogNumberField
            label={tx('强度')}
            unit="%"
            min={0}
            max={100}
            value={strength}
            onChange={(value) => value !== null && setStrength(value)}
          />
          <DialogNumberField
            label={tx('最多挪')}
            unit="ms"
            min={20}
            max={1000}
            value={mostMs}
            onChange={(value) => value !== null && setMostMs(value)}
          />
        </>
      ) : (
        <p className="mu-dl-note">{tx('还没有别的人声可以对齐：把主唱录在另一条轨上，或者写一条人声轨。')}</p>
      )}
      <ToolProgress progress={progress} failure={failure} />
      {outcome && (
        <section className="mu-dl-sec" data-sec="result" aria-live="polite">
          {outcome.aligned > 0 && (
            <p>
              {tx('对齐了 {n} 个音', { n: outcome.aligned })}
              {outcome.movedMs !== undefined && ` · ${tx('平均挪了 {n} 毫秒', { n: outcome.movedMs })}`}
            </p>
          )}
          <IssueList issues={readIssues(outcome.issues)} />
        </section>
      )}
    </MusicDialog>
  );
}
