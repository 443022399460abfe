import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { FolderName } from '../types.ts';

const chosen: Partial<Record<FolderName, string>> = {};

function appData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** One of the user's own folders. Linux desktops translate their names and note them in a file. */
function userFolder(noted: string, usual: string): string {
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
  downloads: () => userFolder('XDG_DOWNLOAD_DIR', 'Downloads'),
  documents: () => userFolder('XDG_DOCUMENTS_DIR', 'Documents'),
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
