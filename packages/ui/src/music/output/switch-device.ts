import { isAudioRunning, outputDevice, reportMusicError, seekLocked, useMusicSession } from '../session/index.ts';

/** Plays on another output from now on; null is the system's own. False when it can't. */
export async function switchOutputDevice(deviceId: string | null): Promise<boolean> {
  outputDevice.set(deviceId);
  const { project, status } = useMusicSession.getState();
  if (!project || !isAudioRunning(project)) return true;
  const { tick, playing } = project.playhead.read();
  const restart = async (device: string | null) => {
    await project.stopAudio();
    await project.startAudio({ startPlaying: false, ...(device !== null && { deviceId: device }) });
    await project.seekTick(tick);
  };
  try {
    if (status?.nullAudio) {
      // Without a real output there is none to change.
      await restart(null);
      if (playing) await project.play();
    } else {
      await project.setOutputDevice(deviceId);
      useMusicSession.setState({ silent: null });
    }
    return true;
  } catch (error) {
    reportMusicError(error);
    outputDevice.set(null);
    // What is being recorded must not be cut off.
    if (!seekLocked()) await restart(null).catch((reason) => useMusicSession.setState({ silent: String(reason) }));
    return false;
  }
}
