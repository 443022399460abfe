/*
 * Connects the pages' requests about the code editor to the functions that carry them out. The
 * editor module is loaded on the first request that needs it, and only after the cleanup begun at
 * registration has finished.
 */
import { tx } from '@lumivane/core/i18n';
import { showOpenDialog } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { setGuestKeys } from './guest.ts';
import { endLeftoverServer } from './server-process.ts';

export function registerCoding(): void {
  const cleared = endLeftoverServer();
  // Waiting here keeps a new server from starting while a leftover one is being ended. Later calls
  // get the same loaded module.
  const editor = () => cleared.then(() => import('./editor.ts'));
  handle('coding:status', async () => (await editor()).status());
  handle('coding:start', async ({ window }, options) => (await editor()).start(window, options ?? {}));
  handle('coding:chooseFolder', async ({ window }) => {
    const dialog = { title: tx('打开文件夹'), button: tx('打开'), folders: true, create: true };
    const [folder] = await showOpenDialog(window, dialog);
    // Remembered only when a folder was chosen; a cancelled dialog changes nothing and answers
    // null.
    if (folder) (await editor()).remember(folder);
    return folder ?? null;
  });
  handle('coding:forget', async (_, folder) => (await editor()).forget(folder));
  handle('coding:openDesktop', async (_, folder) => (await editor()).openDesktop(folder));
  handle('coding:restart', async () => (await editor()).stopCoding());
  handle('coding:openLicense', async () => (await editor()).openLicense());
}

/** The browser's pages get their keys through the application's page, which keeps its shortcuts itself. */
export function registerGuestKeys(): void {
  handle('shortcuts:guest', (_, lists) => setGuestKeys(lists));
}
