import type { Api } from '@lumivane/core/capabilities';
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { syncErrorText } from './names.ts';

let told: { time: number; error?: string } = { time: performance.timeOrigin };

/** Runs go on in the background: a conflict is always worth a word, and a failure until it merely repeats. */
export async function tellOfRun(sync: Api['sync']): Promise<void> {
  const last = (await sync.status().catch(() => null))?.last;
  if (!last || last.time <= told.time) return;
  const isNewFailure = !last.ok && last.error !== told.error;
  told = last;
  const { showToast, settingsOpen, settingsPage } = useAppStore.getState();
  if (settingsOpen && settingsPage === 'sync') return;
  if (isNewFailure)
    showToast(tx('同步停下了，到「设置 → 同步与备份」看看：{reason}', { reason: syncErrorText(last.error ?? '') }));
  else if (last.conflicts.length > 0)
    showToast(tx('同步时有 {n} 个文件要你看看，在「设置 → 同步与备份」里', { n: last.conflicts.length }));
}
