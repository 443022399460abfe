import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { FolderName } from '../types.ts';
import { shellFolder } from './shell-folders.ts';

const chosen: Partial<Record<FolderName, string>> = {};

function appData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** One of the user's own folders. Linux desktops translate their names and note them in a file, Windows in its registry. */
function userFolder(noted: string, inRegistry: string, usual: string): string {
  const moved = process.platform === 'win32' && shellFolder(inRegistry);
  // It may lie on a disk that isn't there just now.
  if (moved && existsSync(moved)) return moved;
  if (process.platform === 'linux') {
    try {
      const text = readFileSync(join(appData(), 'user-dirs.dirs'), 'utf8');
      const folder = new RegExp(`^${noted}="(.+)"$`, 'm').exec(text)?.[1];
      if (folder) return folder.replace('$HOME', () => homedir());
    } catch {}
  }
  return join(homedir(), usual);
}

const usual: Record<FolderName, () => string> = {
  appData,
  desktop: () => userFolder('XDG_DESKTOP_DIR', 'Desktop', 'Desktop'),
  downloads: () => userFolder('XDG_DOWNLOAD_DIR', '{374DE290-123F-4565-9164-39C4925E467B}', 'Downloads'),
  documents: () => userFolder('XDG_DOCUMENTS_DIR', 'Personal', 'Documents'),
  userData: () => join(appData(), 'lumivane'),
  temp: tmpdir,
  home: homedir,
  executable: () => dirname(process.execPath),
};

export const getFolder = (name: FolderName): string => chosen[name] ?? usual[name]();

/** Before the start: the browser's own files lie in the data folder. */
export function setFolder(name: 'userData' | 'downloads', path: string): void {
  chosen[name] = path;
}
