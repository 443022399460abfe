/*
 * Joins the terminal channels to one TermManager, which is imported only at the first open or
 * restart. Until then write, resize and close do nothing, and programs and left give empty lists.
 * Open, restart and left first check the sender's page load, since a reloaded page must stop
 * counting as a watcher.
 */
import { type AppWindow, onApp, type Sender } from '@lumivane/runtime';
import { provideDuties } from '../background/index.ts';
import { handle, sendTo } from '../channels/index.ts';

async function load() {
  const { TermManager } = await import('./manager.ts');
  const terminals = new TermManager<AppWindow>((window, id, event) =>
    event.kind === 'data'
      ? sendTo(window, 'terminal:data', id, event.data, event.end)
      : sendTo(window, 'terminal:exit', id, event.code),
  );
  onApp('willQuit', () => terminals.closeAll());
  process.on('exit', () => terminals.closeAll());
  return terminals;
}

export function registerTerminal(): void {
  let terminals: Awaited<ReturnType<typeof load>> | undefined;
  let loading: ReturnType<typeof load> | undefined;
  /** Which load of its page a window is at. */
  const loads = new WeakMap<AppWindow, number>();
  provideDuties({ programs: () => terminals?.programs() ?? [] });

  /** A page that is loaded anew has none of the terminals that it had open before. */
  function notice({ window, load }: Sender): void {
    if (!window || loads.get(window) === load) return;
    // Only a window not yet in the map gets the listener, so reloads don't pile them up.
    if (!loads.has(window)) window.on('closed', () => terminals?.forget(window));
    loads.set(window, load);
    terminals?.forget(window);
  }

  for (const how of ['open', 'restart'] as const) {
    handle(`terminal:${how}`, async (sender, key, cwd, cols, rows) => {
      // Requests that arrive together share this promise, and so one manager.
      loading ??= load();
      terminals = await loading;
      notice(sender);
      return terminals[how](String(key), cwd, cols, rows, sender.window ?? undefined);
    });
  }
  handle('terminal:write', (_, id, data) => terminals?.write(id, data));
  handle('terminal:resize', (_, id, cols, rows) => terminals?.resize(id, cols, rows));
  handle('terminal:left', (sender) => {
    notice(sender);
    return terminals?.left() ?? [];
  });
  // Waits for a load under way, so a close sent right after an open still finds its manager.
  handle('terminal:close', async ({ window }, key) => (await loading)?.leave(String(key), window ?? undefined));
}
