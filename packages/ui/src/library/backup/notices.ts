import type { Api } from '@lumivane/core/capabilities';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';

let told: string | null = null;

/** Backups run by themselves, so nobody may look where they are set up. */
export async function tellOfFailure(backup: Api['backup']): Promise<void> {
  const status = await backup.status().catch(() => null);
  if (!status || status.running || status.lastError === told) return;
  told = status.lastError;
  const { showToast, settingsOpen, settingsPage } = useAppStore.getState();
  if (told === null || (settingsOpen && settingsPage === 'sync')) return;
  showToast(tx('书库没能备份，到「设置 → 同步与备份」看看：{reason}', { reason: cleanErrorText(told) }));
}
