import { lstat } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { isInside } from '../../workspace/index.ts';
import { soundIn } from '../library-places/index.ts';

/** In the folder for temporary files. The engine makes it for its user alone. */
export const LOOP_PREVIEW_DIR = 'tessik-loop-previews';
export const LOOP_PREVIEW_MAX_BYTES = 64 * 2 ** 20;

/** All users of a computer may share the folder for temporary files, and the first to come could lay links here. */
async function isOurs(folder: string): Promise<boolean> {
  const info = await lstat(folder).catch(() => null);
  if (!info?.isDirectory()) return false;
  return process.getuid === undefined || (info.uid === process.getuid() && (info.mode & 0o022) === 0);
}

/** Where a preview that the engine has made really lies; null for any other path. */
export async function loopPreviewPath(path: unknown, temporary: string): Promise<string | null> {
  const folder = join(temporary, LOOP_PREVIEW_DIR);
  return (await isOurs(folder)) ? soundIn([folder], path, { most: LOOP_PREVIEW_MAX_BYTES, directly: true }) : null;
}

/** The path, normalised, when it lies in one of the projects' folders. */
export function exportRevealable(path: unknown, projects: string[]): string | null {
  if (typeof path !== 'string' || !isAbsolute(path)) return null;
  const place = resolve(path);
  const isIn = (folder: string) => isAbsolute(folder) && place !== resolve(folder) && isInside(place, resolve(folder));
  return projects.some(isIn) ? place : null;
}
