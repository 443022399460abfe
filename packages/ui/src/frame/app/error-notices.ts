import { tx } from '@lumivane/core/i18n';
import { VaultError } from '@lumivane/core/library';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';

/** Of the library's files; who reads shows himself what he lacks. */
const WRITES = /^fs:(write|splice|replace|rename|remove|mkdir|copyIn)/;

const isFailedWrite = (error: unknown): boolean =>
  error instanceof Error && 'channel' in error && WRITES.test(String(error.channel));

let installed = false;

/** Shows why the library refused a change or could not write it, wherever nobody else does. */
export function installErrorNotices(): void {
  if (installed) return;
  installed = true;
  window.addEventListener('unhandledrejection', (event) => {
    const refused = event.reason instanceof VaultError;
    if (!refused && !isFailedWrite(event.reason)) return;
    event.preventDefault();
    const reason = cleanErrorText(event.reason);
    useAppStore.getState().showToast(refused ? reason : tx('没能保存：{reason}', { reason }));
  });
}
