/*
 * Connects pages with the ways by which media and sources enter the library and are played from
 * it. The import dialog hands small files over as bytes and larger ones or media as paths, which
 * it marks as allowed for copying. A page then sends such a path to `fs:copyIn`, which refuses
 * paths that were not marked.
 */
import { basename } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { sourceExtensions } from '@lumivane/core/library';
import { onApp, serveScheme, showOpenDialog } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';
import { changed, resolveInVault } from '../library/index.ts';
import { allowCopy, copyIn } from './copy-in.ts';
import { libraryMedia } from './library-media.ts';
import { pickedFile } from './pick.ts';
import { picturesBeside } from './pictures-beside.ts';

export { allowCopy } from './copy-in.ts';
export { readBatch, requireBatchSize } from './import-batch.ts';
export { recordingTypes } from './library-media.ts';
export { allowedAsset, imageTypes } from './note-images.ts';
export { serveFile } from './serve-file.ts';
export { assertSourceDest } from './source-destination.ts';

/** The dialog by which the user picks sources to import. */
export function registerImportDialog(): void {
  handle('dialog:openFiles', async ({ window }) => {
    const paths = await showOpenDialog(window, {
      title: tx('导入原文'),
      multiple: true,
      filters: [{ name: tx('原文'), extensions: [...sourceExtensions] }],
    });
    const pick = (path: string) =>
      pickedFile(path).catch((cause) => {
        // The page gets a message with the file's name, while the original error stays as the
        // cause.
        throw new Error(tx('读不到文件：{name}', { name: basename(path) }), { cause });
      });
    // One unreadable file rejects the whole pick; otherwise the results keep the order of the
    // paths.
    return Promise.all(paths.map(pick));
  });
  handle('fs:picturesBeside', (_, source) => picturesBeside(source));
}

/** Serves audio and video of the library, and copies picked files into it. */
export function registerMedia(): void {
  serveScheme('kq-media', libraryMedia(resolveInVault));
  // Files given to the application count as picked, without a dialog.
  onApp('filesGiven', (paths) => paths.forEach(allowCopy));
  handle('fs:copyIn', async (sender, source, destination) => {
    const isCopied = await copyIn(source, destination, (path) => resolveInVault(path, sender));
    // Nothing is announced when the destination was already taken, since the library is then as
    // before.
    if (isCopied) changed(sender, destination);
    return isCopied;
  });
}
