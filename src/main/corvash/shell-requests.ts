/*
 * Connects the `corvash:` channels with the code that answers them. The modules behind them are
 * imported when a request first needs them, so registering loads none of them.
 */
import { handle } from '../channels/index.ts';

/**
 * Later calls get the same module, since an import is evaluated once.
 */
const shells = () => import('./shells/index.ts');

export function registerShellRequests(): void {
  handle('corvash:catalog', async () => (await shells()).catalog());
  // Anything but a literal true counts as no refresh.
  handle('corvash:detect', async (_, refresh) => (await shells()).listShells(refresh === true));
  handle('corvash:models', async (_, id) => (await shells()).shellModels(id));
  handle('corvash:login', async () => (await shells()).logins());
  handle('corvash:commands', async (_, id, root) => {
    const { publicCommands, rememberCommands } = await import('./commands/index.ts');
    const list = await (await shells()).shellCommands(id, root);
    // After a failure it is empty, and what the last menu offered must still reach the shell in its own form.
    if (list.length > 0) rememberCommands(id, root, list);
    return publicCommands(list);
  });
  handle('corvash:files', async (_, root) => {
    const { isProjectRoot } = await import('./processes/index.ts');
    // The root comes with the request, so files are listed only if it is a known project root;
    // otherwise the answer is an empty list.
    return isProjectRoot(root) ? (await import('./files/index.ts')).listProjectFiles(root) : [];
  });
  handle('corvash:settings', async () => (await shells()).settings.all());
  handle('corvash:setSettings', async (_, id, settings) => (await shells()).saveSettings(id, settings));
}
