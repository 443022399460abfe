import { tx } from '@lumivane/core/i18n';
import { VaultError } from '@lumivane/core/library';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';

const FAILED_WRITE = /Error invoking remote method 'fs:/;

let installed = false;

/** Shows why the library refused a change or could not write it, wherever nobody else does. */
export function installErrorNotices(): void {
  if (installed) return;
  installed = true;
  window.addEventListener('unhandledrejection', (event) => {
    const refused = event.reason instanceof VaultError;
    if (!refused && !FAILED_WRITE.test(String(event.reason))) return;
    event.preventDefault();
    const reason = cleanErrorText(event.reason);
    useAppStore.getState().showToast(refused ? reason : tx('没能保存：{reason}', { reason }));
  });
}
