/*
 * Listens to the engine's output reports for one project while that project is ready, and turns
 * them into toasts and the session's silent state. It draws nothing itself.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { useProjectStatus } from '../mirror/index.ts';
import { musicClient, useMusicSession } from '../session/index.ts';
import { type OutputDevice, type OutputReport, outputDeviceNotices } from './notices.ts';

/** A switch that the engine makes by itself follows within this time. */
const SETTLE_MS = 1500;

/** Tells when the sound's output went away, came back or was replaced. */
export function OutputNotices({ project }: { project: ProjectClient }) {
  const ready = useProjectStatus(project) === 'ready';
  useEffect(() => {
    if (!ready) return;
    const client = musicClient();
    const { showToast } = useAppStore.getState();
    // Null until a report brings the full list. It is passed from report to report, and starts
    // anew with each subscription.
    let devices: OutputDevice[] | null = null;
    let deferred: ReturnType<typeof setTimeout> | undefined;
    client.call('host.subscribe', { project: project.handle, topics: ['recording'] }).catch(() => {});
    const end = client.onEvent((event) => {
      if (event.ev !== 'recording' || event.kind !== 'devices' || event.project !== project.handle) return;
      if (event.data.kind !== 'audio_output') return;
      const report = event.data as OutputReport;
      const notices = outputDeviceNotices(report, devices);
      devices = notices.devices;
      for (const toast of notices.toasts) showToast(toast);
      // A switch, made or failed, makes the waiting message needless: a device lost at 0 ms and
      // replaced at 400 ms is told of only as replaced.
      if (notices.settles) clearTimeout(deferred);
      const { deferred: later } = notices;
      if (later !== null) deferred = setTimeout(() => showToast(later), SETTLE_MS);
      if (report.switched) useMusicSession.setState({ silent: null });
      // Only an explicit false marks the song as silent; a failed switch with the old output still
      // running leaves sound.
      if (report.switchFailed?.running === false) useMusicSession.setState({ silent: report.switchFailed.error });
    });
    return () => {
      end();
      clearTimeout(deferred);
    };
  }, [project, ready]);
  return null;
}
