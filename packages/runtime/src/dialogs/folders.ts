import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export interface Entry {
  name: string;
  path: string;
  folder: boolean;
}

export interface Listing {
  path: string;
  parent: string | null;
  entries: Entry[];
}

const isFolder = async (path: string) => (await stat(path).catch(() => null))?.isDirectory() ?? false;

const isWindows = process.platform === 'win32';

/** Nothing tells Node what Windows hides. */
const isHidden = isWindows ? /^[.$]|^(?:desktop\.ini|thumbs\.db|ntuser\..*|System Volume Information)$/i : /^\./;

/** The place above the drives of Windows. */
const DRIVES = '';

async function drives(): Promise<Listing> {
  const roots = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:\\`);
  // A disk that has to wake up answers late, and a network drive that is away after a minute.
  const late = sleep(1000, true, { ref: false });
  const there = await Promise.all(roots.map((root) => Promise.race([isFolder(root), late])));
  const entries = roots.filter((_, at) => there[at]).map((path) => ({ name: path, path, folder: true }));
  return { path: DRIVES, parent: null, entries };
}

function parentOf(path: string): string | null {
  const parent = dirname(path);
  if (parent !== path) return parent;
  return isWindows ? DRIVES : null;
}

/** What a folder holds, folders first, without hidden entries. */
export async function listFolder(folder: string): Promise<Listing> {
  if (isWindows && folder === DRIVES) return drives();
  const path = resolve(folder);
  const found = await readdir(path, { withFileTypes: true });
  const entries = await Promise.all(
    found
      .filter(({ name }) => !isHidden.test(name))
      .map(async (entry): Promise<Entry> => {
        const place = join(path, entry.name);
        return {
          name: entry.name,
          path: place,
          folder: entry.isDirectory() || (entry.isSymbolicLink() && (await isFolder(place))),
        };
      }),
  );
  const order = new Intl.Collator(undefined, { numeric: true });
  entries.sort((one, other) => Number(other.folder) - Number(one.folder) || order.compare(one.name, other.name));
  return { path, parent: parentOf(path), entries };
}

/** Where a dialog begins: the folder of the default path when there is one, else the user's own. */
export async function startingPlace(defaultPath = ''): Promise<{ folder: string; name: string }> {
  const path = isAbsolute(defaultPath) ? defaultPath : join(homedir(), defaultPath);
  if (await isFolder(path)) return { folder: path, name: '' };
  const folder = (await isFolder(dirname(path))) ? dirname(path) : homedir();
  return { folder, name: path.split(/[\\/]/).pop() ?? '' };
}

/** A name that is no whole path, in the first of these folders that is there. */
export async function placeIn(folders: string[], name: string): Promise<string> {
  if (isAbsolute(name)) return name;
  for (const folder of folders) if (await isFolder(folder)) return join(folder, name);
  return join(homedir(), name);
}

export async function createFolder(parent: string, name: string): Promise<string> {
  if (!name || /[\\/]/.test(name) || name === '.' || name === '..') throw new Error(`Not a folder's name: ${name}`);
  const path = join(parent, name);
  await mkdir(path);
  return path;
}

/** The nearest name that the system can give a file. Windows would end the name of `Notes: one.md` after its first word. */
export function possibleName(name: string, platform = process.platform): string {
  if (platform !== 'win32') return name;
  const allowed = name
    .replace(/[<>:"/\\|?*\u0000-\u001f]+/g, ' ')
    .replace(/ {2,}/g, ' ')
    .replace(/ +(?=\.\w+$)/, '')
    .replace(/^ +|[. ]+$/g, '');
  return allowed.replace(/^(con|prn|aux|nul|(?:com|lpt)[0-9¹²³])(?=\.|$)/i, '$1_') || '_';
}

export const exists = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  );
