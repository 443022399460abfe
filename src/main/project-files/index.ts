import { resolve } from 'node:path';
import { type AppWindow, openPath, serveScheme, showInFolder } from '@lumivane/runtime';
import { handle, sendTo } from '../channels/index.ts';
import { currentVaultRoot } from '../library/index.ts';
import { watchDirectory } from '../watching/index.ts';
import { allowProjectRoot, projectFileAllowedIn } from './roots.ts';
import { ENTERED_FOLDERS } from './skip.ts';
import { createProjectWatches } from './watch.ts';

export { allowProjectRoot } from './roots.ts';
export { skipDir, skipped } from './skip.ts';
export { HEAD_KEY, sameSourceChanges, TREE_HEAD, treeSnapshot } from './snapshot.ts';

/** Whether a path lies in a registered project, or in one that the open library knows. */
export const projectFileAllowedKnown = (path: string): boolean => projectFileAllowedIn(currentVaultRoot(), path);

const holdWatch = createProjectWatches((root, changed, failed) =>
  watchDirectory(root, changed, failed, ENTERED_FOLDERS),
);

/** Tells a turn's window, and the callback, which of the project's files change. Call the result once, at the turn's end. */
export function watchProject(
  window: AppWindow,
  sid: string,
  root: string,
  callback?: (paths: string[]) => void,
): () => void {
  allowProjectRoot(root);
  return holdWatch(sid, root, (paths) => sendTo(window, 'agent:files', sid, paths), callback);
}

export function registerProjectFiles(): void {
  const allowed = projectFileAllowedKnown;
  serveScheme('kq-proj', async (request) => (await import('./serve.ts')).serveProjectFile(request, allowed));
  serveScheme('kq-pv', async (request) => (await import('./serve.ts')).servePreview(request));
  handle('agent:previewUrl', async (_, path, strict) =>
    allowed(path) ? (await import('./previews.ts')).previewUrlOf(path, strict !== false) : null,
  );
  handle('agent:listDir', async ({ window }, root, path) =>
    // Listing registers the folder, so a phone could otherwise read and start anything on this computer.
    window?.role === 'phone' && !allowed(root) ? null : (await import('./listing.ts')).listDir(root, path),
  );
  handle('agent:countUnlisted', async (_, root, path) =>
    allowed(root) ? (await import('./listing.ts')).countUnlisted(root, path) : 0,
  );
  handle('agent:fileInfo', async (_, path) => (allowed(path) ? (await import('./listing.ts')).fileInfo(path) : null));
  handle('agent:openFile', async (_, path) => {
    if (!allowed(path)) throw new Error('not in a project');
    const failure = await openPath(resolve(path));
    if (failure) throw new Error(failure);
  });
  handle('agent:showFile', async (_, path) => {
    if (allowed(path)) await showInFolder(resolve(path));
  });
  handle('agent:branches', async (_, folders, fresh) =>
    (await import('./branches.ts')).branchesOf(folders, fresh === true),
  );
}
