import { access, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { REFUSALS } from '@lumivane/core/music';
import { leadsInto } from './confine.ts';
import type { Song } from './contract.ts';
import { refusal } from './refusal.ts';

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

/** The path with its proper ending, and where that name is taken a number: an export never replaces a file. */
export async function freeName(path: string, ending: string): Promise<string> {
  const base = path.toLowerCase().endsWith(ending) ? path.slice(0, -ending.length) : path;
  for (let number = 1; ; number++) {
    const free = number === 1 ? `${base}${ending}` : `${base} (${number})${ending}`;
    if (!(await exists(free))) return free;
  }
}

/** A folder for what leaves a song. The song's own, which may have another name by now, is never begun anew. */
export async function makeFolderFor({ folder: own }: Pick<Song, 'folder'>, folder: string): Promise<void> {
  if (leadsInto(own, folder) && !(await exists(own)))
    throw refusal(REFUSALS.fileMissing, '工程的文件夹不在了', "The project's folder is gone");
  await mkdir(folder, { recursive: true });
}

/** A free name, in the folder that it needs. */
export async function freePlace(song: Pick<Song, 'folder'>, path: string, ending: string): Promise<string> {
  await makeFolderFor(song, dirname(path));
  return freeName(path, ending);
}

export const inFolder = (folder: string, name: string, ending: string): Promise<string> =>
  freeName(join(folder, `${name}${ending}`), ending);
