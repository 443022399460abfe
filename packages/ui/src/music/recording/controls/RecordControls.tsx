/*
 * Renders the recording controls of the transport: the record button, two side buttons and a
 * status text with a microphone warning. They read the recording store and hand the work to
 * `toggleRecord` and `captureLastPlayed`. `RecordControls` works out once whether recording can be
 * used now and passes that down as `live`.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { History, MicOff, SlidersHorizontal } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { useFrom, useProjectStatus } from '../../mirror/index.ts';
import { canEditProject } from '../../session/index.ts';
import { useRecording } from '../../state/index.ts';
import { captureLastPlayed } from '../capture-last.ts';
import { toggleRecord } from '../recorder.ts';

function RecordButton({ project, live }: { project: ProjectClient; live: boolean }) {
  // The phase drives both the look and the pressed state, so the button counts as pressed during
  // count-in and while the take is being saved, not just while recording.
  const phase = useRecording((recording) => recording.phase);
  // True as soon as one track of the song is armed. It only sets `data-armed`; the button can be
  // clicked without an armed track, and `toggleRecord` deals with that.
  const armed = useFrom(project.mirror, 'tracks', (tracks) => tracks.some(({ record }) => record?.armed));
  return (
    <IconButton
      label={tx('录音')}
      className="mu-rec-btn"
      data-rec={phase}
      data-armed={armed ? '1' : '0'}
      pressed={phase !== 'off'}
      disabled={!live}
      onClick={() => void toggleRecord()}
    >
      <i className="mu-rec-dot" />
    </IconButton>
  );
}

function RecordSideButtons({ live }: { live: boolean }) {
  // The count-in is shown as a small number on the settings button, so it can be read without
  // opening the dialog.
  const countIn = useRecording((recording) => recording.settings.countIn);
  return (
    <>
      <IconButton
        label={tx('回溯录音')}
        className="mu-capture"
        disabled={!live}
        onClick={() => void captureLastPlayed()}
      >
        <History size={16} aria-hidden />
      </IconButton>
      <IconButton
        label={tx('录音设置')}
        className="mu-rec-set"
        aria-haspopup="dialog"
        disabled={!live}
        onClick={({ currentTarget }) => {
          // The settings open at the button's left edge, 6 px below it, in viewport coordinates.
          const { left, bottom } = currentTarget.getBoundingClientRect();
          useRecording.setState({ settingsOpen: { x: left, y: bottom + 6 } });
        }}
      >
        <SlidersHorizontal size={15} aria-hidden />
        <small>{countIn}</small>
      </IconButton>
    </>
  );
}

function RecordStatus() {
  const { phase, pass, mic, settings } = useRecording();
  // The pass number appears from the second pass on: `pass` 1 gives the plain text, `pass` 2 the
  // one with its number.
  const recording = pass > 1 ? tx('录音中 · 第 {n} 遍', { n: pass }) : tx('录音中');
  // `off` maps to null, which leaves the status element out altogether. The microphone warning
  // below doesn't depend on the phase.
  const text = { off: null, count_in: tx('预备拍'), recording, finishing: tx('保存录音') }[phase];
  return (
    <>
      {text !== null && (
        <span className="mu-rec-status" data-phase={phase} data-punch={settings.punch} role="status">
          {text}
        </span>
      )}
      {(mic?.status === 'denied' || mic?.status === 'restricted') && (
        <IconButton
          label={tx('麦克风没有授权')}
          className="mu-rec-lock"
          onClick={() => void useAppStore.getState().platform?.music?.mic.openSettings()}
        >
          <MicOff size={15} aria-hidden />
        </IconButton>
      )}
    </>
  );
}

/** Recording, beside play. */
export function RecordControls({ project }: { project: ProjectClient }) {
  const supported = useRecording((recording) => recording.supported);
  // Needs a ready project, the right to edit and an engine that supports recording. Without
  // support the record button stays, disabled, while the side buttons disappear.
  const live = useProjectStatus(project) === 'ready' && canEditProject() && supported;
  return (
    <>
      <RecordButton project={project} live={live} />
      {supported && <RecordSideButtons live={live} />}
      <RecordStatus />
    </>
  );
}
