/*
 * Shows a toast when a backup failed or left out files, once for as long as the news stays the
 * same.
 */
import type { Api } from '@lumivane/core/capabilities';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

let told: string | null = null;

/** Backups run by themselves, so nobody may look where they are set up. */
export async function tellOfFailure(backup: Api['backup']): Promise<void> {
  const status = await backup.status().catch(() => null);
  if (!status || status.running) return;
  const { lastError, lacking } = status;
  const news = lastError ?? (lacking.length > 0 ? tx('有 {n} 个文件读不了', { n: lacking.length }) : null);
  // A backup without trouble sets `told` back to null, so the same failure is told again if it
  // returns later.
  if (news === told) return;
  told = news;
  const { showToast, settingsOpen, settingsPage } = useAppStore.getState();
  // By now the news counts as told, since that settings page shows it.
  if (told === null || (settingsOpen && settingsPage === 'sync')) return;
  const reason = cleanErrorText(told);
  showToast(
    lastError === null
      ? tx('书库的备份不完整，到「设置 → 同步与备份」看看：{reason}', { reason })
      : tx('书库没能备份，到「设置 → 同步与备份」看看：{reason}', { reason }),
  );
}
