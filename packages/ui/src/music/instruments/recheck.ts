import { tx } from '@lumivane/core/i18n';
import type { LibraryJob } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { type Spot, useInstrumentBrowser } from './browser.ts';
import { showLibraryError } from './errors.ts';
import { installPack, showFailure } from './install.ts';
import { callLibrary } from './port.ts';

const { getState: get, subscribe } = useInstrumentBrowser;

const ENDS: readonly (LibraryJob['state'] | undefined)[] = ['done', 'failed', 'canceled', undefined];

/** Resolves to whether the job was done, once it has ended in any way. */
function endOf(job: number): Promise<boolean> {
  const state = () => get().jobs[job]?.state;
  if (ENDS.includes(state())) return Promise.resolve(state() === 'done');
  return new Promise((resolve) => {
    const stop = subscribe(() => {
      if (!ENDS.includes(state())) return;
      stop();
      resolve(state() === 'done');
    });
  });
}

/**
 * Installs a download that differs from the verified one, since the user says that it is a new version. When that fails,
 * what was verified before counts again.
 */
export async function recheckChangedSource(spot: Spot): Promise<void> {
  const { pack } = spot;
  const forgotten = await callLibrary('forgetFingerprint', { pack });
  if (!forgotten.ok) {
    showFailure(spot, forgotten.error);
    return;
  }
  const { previous } = forgotten.result;
  const isDone = (await installPack(spot)) && (await endOf(get().jobByPack[pack]));
  if (isDone || !previous) return;
  const restored = await callLibrary('restoreFingerprint', { pack, fingerprint: previous });
  if (restored.ok) useAppStore.getState().showToast(tx('已恢复原来的指纹'));
  else showLibraryError(restored.error);
}
