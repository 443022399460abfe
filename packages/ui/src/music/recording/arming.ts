/*
 * Arms tracks, switches their input monitoring and starts what those inputs need. Arming builds
 * the edit commands first, then asks for the microphone, commits, and last starts MIDI if an armed
 * instrument track wants it. Monitoring commits before it starts MIDI and audio. Since these steps
 * wait on the engine or the user, the code looks again at which project is current before it goes
 * on.
 */
import { tx } from '@lumivane/core/i18n';
import type { Command, TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { commitEdit } from '../edits/index.ts';
import { currentProject, reportMusicError, startMusicAudio } from '../session/index.ts';
import { useRecording } from '../state/index.ts';

/** Lets MIDI keyboards play into the song. */
export async function startMidi(project: ProjectClient): Promise<void> {
  // A failed call is turned into the same shape as an answer, so one path below handles both. An
  // error leaves `midiStarted` false, and the next arming of an instrument track tries again.
  const {
    inputs,
    taken = [],
    error = null,
  } = await project
    .call('midi.start', {})
    .catch((reason: unknown) => ({ inputs: [], taken: [], error: String(reason) }));
  // The project may have been switched during the call; its inputs must not land in the state of
  // the new one.
  if (currentProject() !== project) return;
  useRecording.setState({ midiStarted: error === null, midiError: error, midiInputs: inputs });
  if (taken.length > 0 && error) useAppStore.getState().showToast(error);
}

/** Asks for the microphone where the system wants to be asked. */
async function prepareMicrophone(): Promise<void> {
  const bridge = useAppStore.getState().platform?.music?.mic;
  if (!bridge) return;
  const now = await bridge.status().catch(() => null);
  // Asks only while the system has no decision yet. If asking fails, the status read before is
  // kept.
  const mic = now?.status === 'not-determined' ? await bridge.ask().catch(() => now) : now;
  if (mic) useRecording.setState({ mic });
}

interface ArmOptions {
  /** Disarms all others. */
  exclusive?: boolean;
  ungrouped?: boolean;
}

export async function setTrackArmed(trackId: string, on: boolean, options: ArmOptions = {}): Promise<void> {
  const project = currentProject();
  const track = project?.mirror.getRow('tracks', trackId);
  if (!project || !track || track.kind === 'vocal') return;
  const { inputDevice } = useRecording.getState().settings;
  // The device from the settings is written only when an audio track is being armed that names
  // none itself. Otherwise this stays empty and changes nothing.
  const device = on && track.kind === 'audio' && !track.record?.inputDevice && inputDevice ? { inputDevice } : {};
  const armed = (id: string) => project.mirror.getRow('tracks', id)?.record?.armed === true;
  let commands: Command[];
  if (options.exclusive) {
    // Exclusive disarming leaves the other tracks alone: only `on` collects those that are armed
    // now.
    const others = on ? project.mirror.trackOrder().filter((id) => id !== trackId && armed(id)) : [];
    commands = [
      { cmd: 'setTrackRecord', trackId, armed: on, ...device },
      ...others.map((id) => ({ cmd: 'setTrackRecord' as const, trackId: id, armed: false })),
    ];
  } else {
    const ungrouped = options.ungrouped ? { ungrouped: true } : {};
    commands = [{ cmd: 'mixer', op: { op: 'setRecordArm', stripId: trackId, on, ...ungrouped } }];
    // The mixer command carries no device, so a device needs a second command in the same edit.
    if ('inputDevice' in device) commands.push({ cmd: 'setTrackRecord', trackId, ...device });
  }
  // Waiting for the microphone can take as long as the user thinks, hence the project check right
  // after it.
  if (on && track.kind === 'audio') await prepareMicrophone();
  if (currentProject() !== project) return;
  const done = await commitEdit(commands, on ? tx('录音预备') : tx('取消录音预备'));
  if (!done || !on || useRecording.getState().midiStarted) return;
  // `armed` reads the mirror at each call, so this sees the state after the edit.
  const plays = (id: string) => project.mirror.getRow('tracks', id)?.kind === 'instrument' && armed(id);
  if (project.mirror.trackOrder().some(plays)) await startMidi(project);
}

const MONITORS = ['off', 'direct', 'fx'] as const;

let warned = false;

/** A loudspeaker beside an open microphone howls: said once, before the first input is heard. */
function warnOfFeedback(): void {
  if (warned) return;
  warned = true;
  useAppStore.getState().showToast(tx('现在能听到输入的声音。请戴耳机：音箱的声音会回到麦克风里，可能啸叫。'));
}

/** Off, then past all effects, then through the track. */
export async function cycleMonitor({ id, kind, record }: TrackRow): Promise<void> {
  // A track without a setting counts as `off`, index 0, and goes to `direct`. From `fx`, (2 + 1) %
  // 3 = 0 leads back to `off`.
  const next = MONITORS[(MONITORS.indexOf(record?.monitor ?? 'off') + 1) % MONITORS.length];
  if (next !== 'off' && kind === 'audio') {
    warnOfFeedback();
    await prepareMicrophone();
  }
  if (!(await commitEdit([{ cmd: 'setTrackRecord', trackId: id, monitor: next }], tx('输入监听')))) return;
  if (next === 'off') return;
  const project = currentProject();
  if (kind === 'instrument' && project && !useRecording.getState().midiStarted) await startMidi(project);
  await startMusicAudio().catch(reportMusicError);
}
