import { glob, readFile, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getFolder, nameWindows, onApp, saveShortcuts, startCommand } from '@lumivane/runtime';

const inShortcut = (text: string) => Buffer.from(text, 'utf16le');

export interface ShortcutPlaces {
  /** The Start menu. */
  programs: string;
  /** Where else the browser puts shortcuts to what it has installed. */
  others: string[];
  /** Lies in the command of each shortcut that the browser has made for Lumivane. */
  data: string;
}

/**
 * The shortcuts to be written, anew or for the first time. Those that the browser has made start only itself; in the Start
 * menu they are taken away. What an installer has put there stays, and so does one of a folder with sources that is current.
 */
export async function shortcutsToWrite(
  { programs, others, data }: ShortcutPlaces,
  command: string[],
): Promise<string[]> {
  const own = join(programs, 'Lumivane.lnk');
  const read = (file: string) => readFile(file).catch(() => Buffer.alloc(0));
  const isBrowsers = (link: Buffer) => link.includes(inShortcut('--app-id=')) && link.includes(inShortcut(data));
  const browsers: string[] = [];
  for (const folder of [programs, ...others])
    for await (const name of glob('{,*/}Lumivane*.lnk', { cwd: folder })) {
      const file = join(folder, name);
      if (isBrowsers(await read(file))) browsers.push(file);
    }

  const link = await read(own);
  const script = command.at(-1) ?? '';
  const isOutdated = link.includes(inShortcut('start.mjs')) && !link.includes(inShortcut(script));
  const wanted = link.length === 0 || isOutdated ? [own] : [];
  for (const file of browsers) {
    if (file === own || !file.startsWith(programs)) wanted.push(file);
    else {
      await rm(file, { force: true });
      // It is left behind only when something else lies there.
      await rmdir(dirname(file)).catch(() => {});
    }
  }
  return wanted;
}

async function keepShortcuts(): Promise<void> {
  const inAppData = (...path: string[]) => join(getFolder('appData'), 'Microsoft', ...path);
  const places = {
    programs: inAppData('Windows', 'Start Menu', 'Programs'),
    others: [getFolder('desktop'), inAppData('Internet Explorer', 'Quick Launch', 'User Pinned', 'TaskBar')],
    data: getFolder('userData'),
  };
  const files = await shortcutsToWrite(places, startCommand());
  if (files.length > 0) await saveShortcuts(files);
}

/** Some time after the first start, the browser has made its shortcuts. */
const SHORTCUTS_DONE = 60_000;
/** What the browser says of a window itself comes a moment after it. */
const WINDOW_DONE = 2000;

/** Has every icon on Windows start Lumivane: in the Start menu, on the desktop, and those of its windows in the taskbar. */
export function keepIcons(): void {
  const tell = (error: Error) => console.error('Not every icon starts Lumivane:', error.message);
  const look = () => keepShortcuts().catch(tell);
  void look();
  setTimeout(look, SHORTCUTS_DONE).unref();

  let naming: NodeJS.Timeout | undefined;
  const nameSoon = () => {
    clearTimeout(naming);
    naming = setTimeout(() => nameWindows().catch(tell), WINDOW_DONE).unref();
  };
  onApp('windowShown', nameSoon);
  nameSoon();
}
