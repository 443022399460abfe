import { realpath, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse, resolve } from 'node:path';
import type { LocationPick } from '@lumivane/core/channels';
import { isInside } from '../../workspace/index.ts';

export { createLibraryDirs, type LibraryDirs } from './folders.ts';

/** The engine's folder in a place that the user has picked, so that nothing there is taken for the engine's own. */
export const LOCATION_DIR = 'Lumivane Instruments';
export const PREVIEW_MAX_BYTES = 20 * 2 ** 20;
const LONGEST_ADDRESS = 2000;

/** The address as the browser may open it, or null. */
export function httpsOnly(address: unknown): string | null {
  if (typeof address !== 'string' || address.length > LONGEST_ADDRESS) return null;
  const url = URL.parse(address);
  return url?.protocol === 'https:' && url.hostname !== '' ? url.href : null;
}

/**
 * Where a sound file really lies, or null for any other file, a larger one, and one that is not in one of the folders.
 */
export async function soundIn(
  folders: string[],
  path: unknown,
  { most, directly = false }: { most: number; directly?: boolean },
): Promise<string | null> {
  if (typeof path !== 'string' || !isAbsolute(path) || !/\.wav$/i.test(path)) return null;
  try {
    const place = await realpath(path);
    const places = await Promise.all(folders.map((folder) => realpath(folder).catch(() => null)));
    const isBelow = (folder: string) => (directly ? dirname(place) === folder : isInside(dirname(place), folder));
    const isThere = places.some((folder) => folder !== null && isBelow(folder));
    if (!isThere || !/\.wav$/i.test(place)) return null;
    const info = await stat(place);
    return info.isFile() && info.size <= most ? place : null;
  } catch {
    return null;
  }
}

export const previewPath = (path: unknown, roots: string[]): Promise<string | null> =>
  soundIn(
    roots.map((root) => join(root, 'previews')),
    path,
    { most: PREVIEW_MAX_BYTES },
  );

/** The path, normalised, when it is one of the folders or lies below one. */
export function revealable(path: unknown, folders: string[]): string | null {
  if (typeof path !== 'string' || !isAbsolute(path)) return null;
  const place = resolve(path);
  return folders.some((folder) => isAbsolute(folder) && isInside(place, resolve(folder))) ? place : null;
}

/** Where instruments go when the user picks a folder for them. What is synced or full of other files is refused. */
export function locationTarget(picked: string, home: string, libraries: string[]): LocationPick {
  const folder = resolve(picked);
  const isSame = (one: string, other: string) => one.toLowerCase() === resolve(other).toLowerCase();
  const isInLibrary = (path: string) =>
    libraries.some((library) => isAbsolute(library) && isInside(path.toLowerCase(), resolve(library).toLowerCase()));

  if (parse(folder).root === folder || /^[a-z]:[\\/]?$/i.test(picked)) return { refused: 'root' };
  if (isSame(folder, home)) return { refused: 'home' };
  if (isSame(folder, join(home, 'Library/Mobile Documents/com~apple~CloudDocs'))) return { refused: 'icloud' };
  if (isInLibrary(folder)) return { refused: 'vault' };
  if (basename(folder).toLowerCase() === LOCATION_DIR.toLowerCase()) return { path: folder };
  const path = join(folder, LOCATION_DIR);
  return isInLibrary(path) ? { refused: 'vault' } : { path };
}
