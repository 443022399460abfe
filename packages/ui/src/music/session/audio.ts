import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { currentProject, useMusicSession } from './store.ts';

/** The chosen sound output of this device; none is the system's own. */
export const outputDevice = preference<string | null>('music-output', null, (stored) =>
  typeof stored === 'string' ? stored : undefined,
);

/** The projects whose levels are shown. */
export const withLevels = new WeakSet<ProjectClient>();

interface Starting {
  project: ProjectClient;
  auto: boolean;
  done: Promise<void>;
}

let running: ProjectClient | null = null;
let starting: Starting | null = null;

export const isAudioRunning = (project: ProjectClient): boolean => running === project;

/** Forgets whose sound was started; the project's end stops it. */
export function endAudio(): void {
  running = null;
  starting = null;
}

async function startOn(project: ProjectClient): Promise<void> {
  const { status } = useMusicSession.getState();
  const deviceId = status?.nullAudio ? null : outputDevice.get();
  const start = (device: string | null) =>
    project.startAudio({ startPlaying: false, ...(device !== null && { deviceId: device }) });
  const reply = await start(deviceId).catch((error) => {
    // A song that was closed meanwhile says nothing of the output.
    if (deviceId === null || currentProject() !== project) throw error;
    outputDevice.set(null);
    useAppStore.getState().showToast(tx('选的输出设备用不了，换回系统默认'));
    return start(null);
  });
  // They come sixty times a second.
  if (!withLevels.has(project)) project.call('host.unsubscribe', { topics: ['meters'] }).catch(() => {});
  if (currentProject() !== project) return;
  running = project;
  useMusicSession.setState({ silent: reply.silent ?? null });
}

/** Resolves when the open project's sound runs. A start by hand tries again where an automatic one failed. */
export function startMusicAudio({ auto = false }: { auto?: boolean } = {}): Promise<void> {
  const project = currentProject();
  if (!project || running === project) return Promise.resolve();
  if (starting?.project === project) {
    const { done, auto: wasAuto } = starting;
    return wasAuto && !auto ? done.catch(() => startMusicAudio()) : done;
  }
  const start: Starting = { project, auto, done: startOn(project) };
  starting = start;
  const end = () => {
    if (starting === start) starting = null;
  };
  start.done.then(end, end);
  return start.done;
}
