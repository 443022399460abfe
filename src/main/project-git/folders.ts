/*
 * Checks folder paths that come from outside, makes and lists folders, and keeps the root for new
 * projects in a small JSON file. subfolders calls checkPath itself; the other functions take a
 * path as it comes, so their callers have to check it first.
 */
import { readFileSync } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join, resolve, sep } from 'node:path';
import type { Subfolders } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { saveFileNow } from '../save/index.ts';

/** Normalises a folder that a page names. A phone's must lie below the home folder. */
export function checkPath(path: unknown, fromPhone = false): string {
  // Refuses `..` as a whole segment, so /a/../b fails while /a..b passes.
  const isSound = typeof path === 'string' && isAbsolute(path) && !/\0|(?:^|[\\/])\.\.(?:[\\/]|$)/.test(path);
  // The separator keeps out a sibling such as /home/mex beside /home/me, and also the home folder
  // itself.
  if (!isSound || (fromPhone && !resolve(path).startsWith(resolve(homedir()) + sep))) throw new Error(tx('路径不对'));
  return resolve(path);
}

export const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException).code ?? '';

export function writeErr(error: unknown): never {
  throw ['EACCES', 'EPERM', 'EROFS'].includes(codeOf(error)) ? new Error(tx('没有写入权限')) : error;
}

export const ensureDir = async (path: string): Promise<void> =>
  void (await mkdir(path, { recursive: true }).catch(writeErr));

/** False when something of that name is there already. */
export const claimFolder = (path: string): Promise<boolean> =>
  mkdir(path).then(
    () => true,
    (error) => (codeOf(error) === 'EEXIST' ? false : writeErr(error)),
  );

const rootFile = () => join(getFolder('userData'), 'vibe-projects-root.json');

export function projectsRoot(): string {
  // A missing or broken file, or a root that is not absolute, leads to the default below.
  try {
    const { root } = JSON.parse(readFileSync(rootFile(), 'utf8'));
    if (isAbsolute(root)) return root;
  } catch {}
  return join(homedir(), 'Lumivane Projects');
}

export function setProjectsRoot(root: string): string {
  saveFileNow(rootFile(), `${JSON.stringify({ root }, null, 2)}\n`);
  return root;
}

export async function subfolders(typed: string, fromPhone: boolean): Promise<Subfolders> {
  // Expands ~ and ~/x but not ~bob. As a function, homedir is put in literally, even with a $ in
  // the path.
  const path = checkPath(String(typed).replace(/^~(?=[\\/]|$)/, homedir));
  // A phone may list the home folder itself, which checkPath would refuse it.
  if (path !== homedir()) checkPath(path, fromPhone);
  const entries = await readdir(path, { withFileTypes: true }).catch(() => null);
  if (!entries) return { path, names: null };
  const leadsToFolder = async (name: string) => (await stat(join(path, name)).catch(() => null))?.isDirectory();
  const areFolders = await Promise.all(
    entries.map((entry) => (entry.isSymbolicLink() ? leadsToFolder(entry.name) : entry.isDirectory())),
  );
  const names = entries.filter((_, at) => areFolders[at]).map(({ name }) => name);
  return { path, names: names.sort(new Intl.Collator(undefined, { numeric: true }).compare) };
}
