import { basename } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, onApp, type QuitEvent, quit, type Sender, serveScheme } from '@lumivane/runtime';
import { handle, sendTo } from '../channels/index.ts';
import { openFilesWith } from '../startup/index.ts';
import { filesFromArgv } from './arguments.ts';
import { isQuickEditable, isQuickPath, isQuickText, quickKindOf } from './kinds.ts';
import { OpenFile } from './open-file.ts';
import { QuickAllow } from './quick-allow.ts';
import { quickFiles } from './serve.ts';
import { watchFile } from './watch-file.ts';
import { createQuickWindow } from './window.ts';

export { isQuickPath } from './kinds.ts';
export { isQuickWindow } from './window.ts';

interface Shown {
  window: AppWindow;
  file: OpenFile;
}

const allowed = new QuickAllow();
const shown = new Map<string, Shown>();
const waiting = new Set<string>();
let ready = false;

const ASK_AGAIN = 10_000;

/** A page whose text is not saved yet saves it first. If it can't and says so, asking once more closes the window. */
function saveBeforeClosing(window: AppWindow): void {
  let asks = false;
  window.on('loaded', () => {
    asks = true;
  });
  window.on('crashed', () => {
    asks = false;
  });
  window.on('close', (request) => {
    if (!asks) return;
    asks = false;
    request.hold();
    sendTo(window, 'menu:command', 'close');
    setTimeout(() => {
      asks = true;
    }, ASK_AGAIN).unref();
  });
}

/** Until then, the application quits with the last of these windows. */
let quitsUntil = 0;

/** What a window can't save keeps it open, and the application with it. */
function closeBeforeQuitting(request: QuitEvent): void {
  if (request.held || shown.size === 0) return;
  request.hold();
  quitsUntil = performance.now() + ASK_AGAIN;
  for (const { window } of [...shown.values()]) window.close();
}

function show(path: string): void {
  const id = allowed.add(path);
  const open = shown.get(id);
  if (open) {
    const { window } = open;
    void (window.isMinimised() ? window.restore() : Promise.resolve()).then(() => window.show());
    return;
  }
  const window = createQuickWindow(id, path);
  const file = new OpenFile(path, (text) => sendTo(window, 'qmd:changed', id, text));
  const stopWatching = watchFile(path, () => void file.look().catch((error) => console.error(error)));
  shown.set(id, { window, file });
  saveBeforeClosing(window);
  window.on('closed', () => {
    stopWatching();
    shown.delete(id);
    allowed.remove(id);
    if (shown.size === 0 && performance.now() < quitsUntil) setImmediate(quit);
  });
}

/** Opens a file in a window of its own; false when it is none that can be shown. */
export function openQuick(path: string): boolean {
  if (!isQuickPath(path)) return false;
  if (ready) show(path);
  else waiting.add(path);
  return true;
}

/** Opens the files that a later launch names; false when there are none. */
const openQuickFromArgv = (args: string[], folder: string): boolean =>
  filesFromArgv(args.slice(1), folder).filter(openQuick).length > 0;

/** The file behind an id, for nobody but the window that shows it. */
function fileOf(id: unknown, { window }: Sender): OpenFile {
  const open = shown.get(allowed.path(id) === null ? '' : String(id));
  if (!open || open.window !== window || window.isDestroyed()) throw new Error(tx('打不开这个文件'));
  return open.file;
}

export function registerQuickOpen(): void {
  onApp('beforeQuit', closeBeforeQuitting);
  openFilesWith({ atLaunch: quickOpenReady, later: openQuickFromArgv });

  handle('qmd:info', async (sender, id) => {
    const file = fileOf(id, sender);
    const { path } = file;
    const name = basename(path);
    const kind = quickKindOf(path);
    if (!kind) throw new Error(tx('打不开这个文件'));
    const url = `kq-quick://f/${encodeURIComponent(id)}/file/${encodeURIComponent(name)}`;
    const fromAgent = await (await import('../guard/index.ts')).isAgentsFile(path);
    return { name, kind, editable: isQuickEditable(path), size: await file.size(), url, fromAgent };
  });
  handle('qmd:read', async (sender, id) => {
    const file = fileOf(id, sender);
    if (!isQuickText(file.path)) throw new Error(tx('打不开这个文件'));
    return { name: basename(file.path), text: await file.read() };
  });
  handle('qmd:write', (sender, id, text, former) => {
    if (typeof text !== 'string') throw new Error('bad text');
    const file = fileOf(id, sender);
    if (!isQuickText(file.path)) throw new Error(tx('没能保存'));
    return file.write(text, typeof former === 'string' ? former : undefined);
  });
  handle('qmd:writeBin', (sender, id, bytes, former) => {
    if (!(bytes instanceof Uint8Array)) throw new Error('bad data');
    const file = fileOf(id, sender);
    if (!isQuickEditable(file.path)) throw new Error(tx('没能保存'));
    return file.writeBytes(bytes, typeof former === 'string' ? former : undefined);
  });
}

/** From now on files open at once. Opens those that this launch names, and tells whether there were any. */
function quickOpenReady(): boolean {
  ready = true;
  serveScheme(
    'kq-quick',
    quickFiles((id) => (shown.has(id) ? allowed.path(id) : null)),
  );
  const files = [...waiting, ...filesFromArgv(process.argv.slice(2))];
  waiting.clear();
  return files.filter(openQuick).length > 0;
}
