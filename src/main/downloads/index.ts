/*
 * Connects the downloads list to the app: browser downloads come in through `takeDownload`, the
 * user's commands through channels. Both reach one shared list, loaded at first need, whose
 * changes are broadcast. Copying into the library goes through here too, as it must check the
 * target and tell the library what is new.
 */
import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { joinPath, parentOf } from '@lumivane/core/library';
import { getFolder, moveToTrash, onApp, openPath, showInFolder } from '@lumivane/runtime';
import type { GuestDownload } from '@lumivane/runtime/guests';
import { provideDuties } from '../background/index.ts';
import { broadcast, handle } from '../channels/index.ts';
import { fromDiskName } from '../disk-names/index.ts';
import { changed, currentVaultRoot, resolveBelowVault } from '../library/index.ts';
import { assertSourceDest } from '../media/index.ts';
import type { DownloadList } from './list.ts';

export { deliver } from './deliver.ts';
export type { DownloadList } from './list.ts';

let loading: Promise<DownloadList> | undefined;

export function downloads(): Promise<DownloadList> {
  // Keeps the promise, not the list, so that callers during loading share it and the file is not
  // read twice.
  loading ??= import('./list.ts').then(({ createDownloadList }) => {
    const list = createDownloadList({
      file: join(getFolder('userData'), 'downloads.json'),
      // Asked anew each time, so a changed folder takes effect.
      downloadsDir: () => getFolder('downloads'),
      announce: (...news) => broadcast('downloads:changed', ...news),
      trash: moveToTrash,
    });
    provideDuties({ downloading: list.running });
    onApp('willQuit', (waitFor) => waitFor(list.flush()));
    return list;
  });
  return loading;
}

/** Lists it once it is allowed. Until then it runs unseen. */
export function takeDownload(download: GuestDownload, allowed: Promise<boolean>): void {
  // Claims it: the list takes over a moment later.
  download.onProgress = () => {};
  Promise.all([downloads(), allowed])
    .then(([list, isAllowed]) => (isAllowed ? list.take(download) : list.refuse(download)))
    .catch(console.error);
}

/**
 * Whatever was wrong, the caller gets one message without the details.
 */
function placeOf(path: string): string {
  try {
    return resolveBelowVault(path);
  } catch {
    throw new Error(tx('位置不对'));
  }
}

export function registerDownloads(): void {
  handle('downloads:list', async () => (await downloads()).list());
  handle('downloads:reveal', async (_, id) => showInFolder((await downloads()).pathOf(id)));
  handle('downloads:cancel', async (_, id) => (await downloads()).cancel(id));
  handle('downloads:remove', async (_, id) => (await downloads()).remove(id));
  handle('downloads:trash', async (_, id) => (await downloads()).trash(id));
  handle('downloads:clear', async () => (await downloads()).clear());
  handle('downloads:setRecord', async (_, on) => (await downloads()).setRecord(Boolean(on)));
  handle('downloads:open', async (_, id) => {
    // A failure comes back as text, not as an error.
    const failure = await openPath((await downloads()).pathOf(id));
    if (failure) throw new Error(failure);
  });
  handle('downloads:copyInto', async (sender, id, path) => {
    const list = await downloads();
    // Called for its error alone: without a finished file nothing else is worth checking.
    list.pathOf(id);
    const root = currentVaultRoot();
    if (!root) throw new Error(tx('还没打开书库'));
    const target = placeOf(path);
    await assertSourceDest(root, path);
    const names = (await list.copyTo(id, target)).map(fromDiskName);
    changed(sender, path, ...names.map((name) => joinPath(parentOf(path), name)));
    return names;
  });
}
