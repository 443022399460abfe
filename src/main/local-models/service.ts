/*
 * Binds the model host to the running application: a timer drives its keeper, the runtime's quit
 * event ends it, and a window's selections are dropped when that window closes. The returned
 * object is the host itself with window-facing methods laid on top.
 */
import { existsSync, statSync } from 'node:fs';
import { TICK_MS } from '@lumivane/ai/local-models';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, getFolder, moveToTrash, onApp, showInFolder, showOpenDialog } from '@lumivane/runtime';
import { broadcast } from '../channels/index.ts';
import { safeJoin } from './folder.ts';
import { createLocalModels } from './host.ts';

export type LocalService = ReturnType<typeof createLocalService>;

/** Wires the local models to windows, dialogs, the clock and the application's end. */
export function createLocalService() {
  const host = createLocalModels({
    dataFolder: getFolder('userData'),
    // The variable by which the hub's own tools are pointed to a mirror.
    hubAddress: (process.env.HF_ENDPOINT || 'https://huggingface.co').replace(/\/+$/, ''),
    broadcast,
    trash: moveToTrash,
    now: Date.now,
  });
  const watchedWindows = new Set<number>();
  // A failed tick is swallowed so that it raises no unhandled rejection, and `unref` keeps the
  // timer alone from holding the process open.
  setInterval(() => host.keeper.tick().catch(() => {}), TICK_MS).unref();
  onApp('willQuit', host.quit);

  return {
    ...host,
    use(window: AppWindow | null, owner: string, key: string | null): void {
      if (window?.isDestroyed()) return;
      // The colon ends the id, so `1:` is no prefix of `12:chat`. Without a window the id is 0.
      const prefix = `${window?.id ?? 0}:`;
      // One `closed` listener per window, however often it selects.
      if (window && !watchedWindows.has(window.id)) {
        watchedWindows.add(window.id);
        window.on('closed', () => {
          watchedWindows.delete(window.id);
          host.keeper.dropOwners(prefix);
        });
      }
      host.keeper.select(prefix + owner, key);
    },
    async chooseDir(window: AppWindow | null): Promise<void> {
      const options = { title: tx('选择模型文件夹'), defaultPath: host.modelsDir(), folders: true, create: true };
      const [dir] = await showOpenDialog(window, options);
      // `throwIfNoEntry: false` turns a missing path into undefined instead of an exception.
      if (dir && statSync(dir, { throwIfNoEntry: false })?.isDirectory()) await host.setDir(dir);
    },
    async reveal(path: string | null): Promise<void> {
      const place = path ? safeJoin(host.modelsDir(), path) : host.modelsDir();
      if (existsSync(place)) await showInFolder(place);
    },
  };
}
