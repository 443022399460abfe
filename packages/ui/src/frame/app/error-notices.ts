import { VaultError } from '@lumivane/core/library';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';

let installed = false;

/** Shows why the library refused a change, wherever nobody else does. */
export function installErrorNotices(): void {
  if (installed) return;
  installed = true;
  window.addEventListener('unhandledrejection', (event) => {
    if (!(event.reason instanceof VaultError)) return;
    event.preventDefault();
    useAppStore.getState().showToast(cleanErrorText(event.reason));
  });
}
