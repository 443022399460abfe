/*
 * Asks the engine to turn the last 30 seconds of MIDI playing into notes on an instrument track,
 * at the playhead. A refusal becomes a toast, an exception goes to the music error report.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { currentProject, isMusicReadOnly, reportMusicError } from '../session/index.ts';
import { currentRoll, useArrangeView, useRecording } from '../state/index.ts';

const SECONDS = 30;

/** Writes down what was played just now, though nobody recorded. */
export async function captureLastPlayed(): Promise<void> {
  const project = currentProject();
  if (!project || !useRecording.getState().supported || isMusicReadOnly()) return;
  const { mirror } = project;
  const { showToast } = useAppStore.getState();
  const plays = (id: string | null | undefined) => id != null && mirror.getRow('tracks', id)?.kind === 'instrument';
  const armed = mirror.trackOrder().find((id) => plays(id) && mirror.getRow('tracks', id)?.record?.armed);
  // The selected track goes first, then the one open in the roll, then the first armed one.
  // Candidates that are missing or not instruments are passed over.
  const track = [useArrangeView.getState().selTrack, currentRoll()?.trackId, armed].find(plays);
  if (!track) {
    showToast(tx('先选一条乐器轨'));
    return;
  }
  const atTick = Math.max(0, Math.round(project.playhead.read().tick));
  try {
    const reply = await project.call('midi.captureLast', { track, seconds: SECONDS, atTick, actor: 'human' });
    if (!reply.ok) showToast(reply.error ?? tx('最近没有弹过'));
  } catch (error) {
    reportMusicError(error);
  }
}
