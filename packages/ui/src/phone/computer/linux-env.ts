/*
 * Keeps the state of the phone's Linux environment in one store and installs it through the
 * platform's linux interface. An installation marks the store as installing, feeds progress into
 * it and then reads the status afresh. Where the platform has no such interface, the store stays
 * as it is.
 */
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import type { LinuxProgress } from '../../kit/platform/index.ts';

interface LinuxEnv {
  status: { installed: boolean; installing: boolean } | null;
  progress: LinuxProgress | null;
  error: string;
}

export const useLinuxEnv = create<LinuxEnv>(() => ({ status: null, progress: null, error: '' }));
const linux = () => useAppStore.getState().platform?.linux;

export async function readLinuxStatus(): Promise<void> {
  const status = await linux()
    ?.status()
    .catch(() => null);
  if (status) useLinuxEnv.setState({ status });
}

export async function installLinuxEnv(): Promise<void> {
  const env = linux();
  const { status } = useLinuxEnv.getState();
  if (!env || status?.installing) return;
  useLinuxEnv.setState({
    error: '',
    progress: { stage: 'download', done: 0, total: 0, entries: 0 },
    status: { installed: status?.installed ?? false, installing: true },
  });
  try {
    await env.install((progress) => useLinuxEnv.setState({ progress }));
    useAppStore.getState().showToast(tx('Linux 环境装好了'));
  } catch (error) {
    useLinuxEnv.setState({ error: String(error).replace(/^Error: /, '') });
  }
  // Reached after success and failure alike. readLinuxStatus writes nothing when no status comes
  // back, and installing left at true would turn away the next attempt.
  useLinuxEnv.setState({ progress: null, status: { installed: false, installing: false } });
  await readLinuxStatus();
}
