/*
 * Connects the backup engine to the settings, the library and the pages that ask for it. All
 * requests on the `backup:` channels and two timers share one `createBackups` instance. Setting,
 * starting and choosing answer with the status as it is afterwards, so the page needs no second
 * request.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { openPath, showInFolder, showOpenDialog } from '@lumivane/runtime';
import { broadcast, handle } from '../channels/index.ts';
import { loadConfig, saveConfig } from '../config/index.ts';
import { missingLibrary, resolvedVaultRoot } from '../library/index.ts';
import { archiveInThread } from './archive-thread.ts';
import { createBackups } from './backups.ts';

const FIRST_CHECK = 20_000;
const CHECK_EVERY = 3_600_000;

/** None while the library's disk is away: backups of what is there instead would push out the real ones. */
const library = (): string | null => (missingLibrary() ? null : resolvedVaultRoot());

export function registerBackup(): void {
  const backups = createBackups({
    stored: () => loadConfig().backup,
    // Reads the configuration again right before saving, so that only `backup` is replaced and
    // other settings changed meanwhile stay.
    store: (backup) => saveConfig({ ...loadConfig(), backup }),
    library,
    changed: () => broadcast('backup:changed'),
    archive: archiveInThread,
  });
  handle('backup:status', backups.status);
  handle('backup:cancel', backups.cancel);
  handle('backup:set', (_, change) => {
    backups.set(change);
    return backups.status();
  });
  handle('backup:now', () => backups.backupNow().then(backups.status));
  handle('backup:choose', async ({ window }) => {
    const cloud = join(homedir(), 'Library/Mobile Documents/com~apple~CloudDocs');
    const [dir] = await showOpenDialog(window, {
      title: tx('选择备份位置'),
      button: tx('备份到这里'),
      defaultPath: (await backups.status()).dir ?? (existsSync(cloud) ? cloud : undefined),
      folders: true,
      create: true,
    });
    // When nothing was picked, `dir` is undefined and the settings stay as they are.
    if (dir) await backups.choose(dir);
    return backups.status();
  });
  handle('backup:reveal', async () => {
    const { last, folder } = await backups.status();
    if (last) await showInFolder(last.file);
    else if (folder && existsSync(folder)) await openPath(folder);
  });
  // Neither timer may keep the process alive on its own, hence `unref`.
  setTimeout(backups.tick, FIRST_CHECK).unref();
  setInterval(backups.tick, CHECK_EVERY).unref();
}
