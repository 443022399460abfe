import { existsSync } from 'node:fs';
import { mkdir, readdir, rename } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { sizeOf } from '@lumivane/downloads';
import type { CatalogueFile } from './catalogue.ts';
import { isWhole } from './digest.ts';
import { INSTALLED_FILE, type InstalledListing, LISTING_FILE } from './installed.ts';

/** Instruments are described by texts, in which people change how they sound. */
const TEXT = /\.(?:sfz|ini|txt|map)$/i;
/** What systems leave in folders. */
const DEBRIS = /(?:^|\/)(?:\.DS_Store|\._[^/]*|Thumbs\.db|desktop\.ini)$/i;

/** Whether somebody has written something else into one of a pack's texts. */
export async function isRewritten(folder: string, file: CatalogueFile): Promise<boolean> {
  const path = join(folder, file.path);
  return TEXT.test(path) && !!(await sizeOf(path)) && !(await isWhole(path, file));
}

/** The paths of what the user has put into a pack's folder, and of the pack's texts that they have changed. */
export async function ownFilesIn(
  folder: string,
  { files, paths }: Pick<InstalledListing, 'files' | 'paths'>,
): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  const found = entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).split(sep).join('/'));
  const others = found.filter(
    (path) =>
      !paths.has(path.normalize('NFC')) && path !== INSTALLED_FILE && path !== LISTING_FILE && !DEBRIS.test(path),
  );
  const rewritten = await rewrittenIn(folder, files);
  return [...others, ...rewritten];
}

export async function rewrittenIn(folder: string, files: readonly CatalogueFile[]): Promise<string[]> {
  const found = await Promise.all(files.map(async (file) => ((await isRewritten(folder, file)) ? [file.path] : [])));
  return found.flat();
}

/** Moves files out of a pack into a new folder beside it, which belongs to the user alone; gives that folder. */
export async function setAside(folder: string, paths: readonly string[]): Promise<string | undefined> {
  if (paths.length === 0) return undefined;
  const name = `${folder} (own files)`;
  let place = name;
  for (let number = 2; existsSync(place); number++) place = `${name} ${number}`;
  for (const path of paths) {
    await mkdir(dirname(join(place, path)), { recursive: true });
    await rename(join(folder, path), join(place, path));
  }
  return place;
}
