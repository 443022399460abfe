import { type AppWindow, onApp } from '@lumivane/runtime';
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
  const watchers = new WeakSet<AppWindow>();
  provideDuties({ programs: () => terminals?.programs() ?? [] });

  for (const how of ['open', 'restart'] as const) {
    handle(`terminal:${how}`, async ({ window }, key, cwd, cols, rows) => {
      loading ??= load();
      terminals = await loading;
      if (window && !watchers.has(window)) {
        watchers.add(window);
        window.on('closed', () => terminals?.forget(window));
      }
      return terminals[how](String(key), cwd, cols, rows, window ?? undefined);
    });
  }
  handle('terminal:write', (_, id, data) => terminals?.write(id, data));
  handle('terminal:resize', (_, id, cols, rows) => terminals?.resize(id, cols, rows));
  handle('terminal:close', async (_, key) => (await loading)?.close(String(key)));
}
