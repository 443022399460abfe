import { type Stats, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { reallyInside, realOf } from '../../workspace/index.ts';
import { stashFolder } from './stash.ts';

/** A file is read whole. */
const MEDIA_MAX = 25 * 1024 * 1024;
const GENERATED = 'generated_images';

export const isImagePath = (path: string): boolean => /\.(?:png|jpe?g|gif|webp|svg|avif|bmp)$/i.test(path);
export const isMediaPath = (path: string): boolean => isImagePath(path) || /\.html?$/i.test(path);

export function statsOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

const noted = new Set<string>();

export function codexImageRoots(): string[] {
  const homes = [join(homedir(), '.codex'), process.env.CODEX_HOME].flatMap((home) =>
    home ? resolve(home, GENERATED) : [],
  );
  return [...new Set([...noted, ...homes])];
}

/** Codex saves into a folder per thread, also where it was set to use another home. */
export function noteCodexImage(path: string): void {
  const folder = dirname(dirname(resolve(path)));
  if (isAbsolute(path) && basename(folder) === GENERATED) noted.add(folder);
}

function projectOf(path: string, inProject: (path: string) => boolean): string {
  let folder = dirname(path);
  for (let above = dirname(folder); above !== dirname(above) && inProject(above); above = dirname(above))
    folder = above;
  return folder;
}

/** The real path of a file that a page may read, or null. A link that leads out of its project is refused. */
export function mediaAllowed(given: unknown, inProject: (path: string) => boolean): string | null {
  if (typeof given !== 'string' || given.length > 4096 || given.includes('\0') || !isAbsolute(given)) return null;
  const path = resolve(given);
  const real = realOf(path);
  if (!isMediaPath(given) || !isMediaPath(real)) return null;
  const places = [...codexImageRoots(), stashFolder(), inProject(path) && projectOf(path, inProject)];
  const stats = places.some((place) => place && reallyInside(real, place)) ? statsOf(real) : undefined;
  return stats?.isFile() && stats.size <= MEDIA_MAX ? real : null;
}
