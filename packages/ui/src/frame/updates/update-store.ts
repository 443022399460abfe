import type { UpdateInfo } from '@lumivane/core/channels';
import { getLang } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { preference } from '../../kit/preferences/index.ts';
import { cleanErrorText, useAppStore } from '../app/index.ts';

interface UpdateState {
  /** What the last check found. */
  info: UpdateInfo | null;
  phase: 'idle' | 'checking' | 'downloading' | 'installing' | 'error';
  /** Bytes of the download. */
  got: number;
  total: number;
  /** Why the last check or installation failed. */
  error: string | null;
  /** Whether the banner may show for `info`. */
  banner: boolean;
}

export const useUpdateStore = create<UpdateState>()(() => ({
  info: null,
  phase: 'idle',
  got: 0,
  total: 0,
  error: null,
  banner: false,
}));
const { getState: now, setState: set } = useUpdateStore;

/** The version that the user doesn't want to hear of any more. */
const skipped = preference('skipped-update', '');

export const updater = () => useAppStore.getState().platform?.updater;
const isBusy = () => ['checking', 'downloading', 'installing'].includes(now().phase);

/** Looks for a newer version. One that the user did not ask for stays silent when it fails. */
export async function checkForUpdate(byUser: boolean): Promise<void> {
  const bridge = updater();
  if (!bridge || !(byUser || (await bridge.looks().catch(() => false))) || isBusy()) return;
  const { phase } = now();
  set({ phase: 'checking', ...(byUser && { error: null }) });
  try {
    const info = await bridge.check(getLang());
    set({ info, phase: 'idle', error: null, banner: info.newer && info.latest !== skipped.get() });
  } catch (error) {
    set(byUser ? { phase: 'error', error: cleanErrorText(error) } : { phase });
  }
}

/** Fetches all that is else fetched day by day. */
export async function lookNow(): Promise<void> {
  await Promise.all([updater()?.look(), checkForUpdate(true)]);
}

/** Some have none to open. */
export async function openDownloadPage(): Promise<void> {
  try {
    await updater()?.page();
  } catch (error) {
    set({ phase: 'error', error: cleanErrorText(error) });
  }
}

/** Brings the new version: by itself where it can, else on its download page. */
export async function installUpdate(): Promise<void> {
  const bridge = updater();
  const { info, banner } = now();
  if (!bridge || !info?.newer) return;
  if (!info.canInstall) return openDownloadPage();
  const stop = bridge.onProgress((got, total) => {
    set({ got, total, phase: got >= total ? 'installing' : 'downloading' });
  });
  set({ phase: 'downloading', got: 0, total: info.size ?? 0, error: null, banner: false });
  try {
    await bridge.install(info.commit);
    set({ phase: useAppStore.getState().platform?.shell === 'mobile' ? 'idle' : 'installing' });
  } catch (error) {
    set({ phase: 'error', error: cleanErrorText(error), banner });
  } finally {
    stop();
  }
}

/** No later check offers this version again by itself. */
export function skipUpdate(): void {
  const { info } = now();
  if (info) skipped.set(info.latest);
  set({ banner: false });
}
