/*
 * Registers the requests about project folders, uploads and screen captures, and loads the module
 * behind each only when it is first asked for.
 */
import { tx } from '@lumivane/core/i18n';
import { showOpenDialog } from '@lumivane/runtime';
import { handle } from '../channels/index.ts';

const folders = () => import('./chat-folders/index.ts');
const quickRoot = async () => (await import('./prompts/index.ts')).quickRoot();

export function registerFolderRequests(): void {
  handle('agent:quickRoot', quickRoot);
  // The root is always worked out here and never taken from the page, which sends only a hint; the
  // same goes for the folder to be trashed below.
  handle('agent:quickProject', async (_, hint) => (await folders()).makeQuickFolder(await quickRoot(), hint));
  handle('agent:trashQuick', async (_, folder) => (await folders()).trashQuickFolder(await quickRoot(), folder));
  handle('agent:phoneProjects', async () => (await folders()).phoneProjects());
  handle('agent:openFolder', async (_, folder) => (await folders()).openFolder(folder));
  handle('agent:saveUpload', async (_, root, name, bytes) => (await folders()).saveUpload(root, name, bytes));
  handle('agent:chooseFolder', async ({ window }) => {
    const dialog = { title: tx('选择项目文件夹'), button: tx('选择文件夹'), folders: true, create: true };
    const [folder] = await showOpenDialog(window, dialog);
    // A cancelled dialog leaves `folder` undefined: nothing is remembered, and the page gets null.
    if (folder) (await import('../guard/index.ts')).rememberFolder(folder);
    return folder ?? null;
  });
  handle(
    'agent:captureRect',
    async ({ window }, rect) => window && (await import('./capture-rect.ts')).captureRect(window, rect),
  );
}
