import { lstat, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { moveToTrash, openPath } from '@lumivane/runtime';
import { requireFolder } from '../../commands/index.ts';
import { NOT_IN_NAMES, startOf, uploadName } from '../../disk-names/index.ts';
import { currentVaultRoot } from '../../library/index.ts';
import { inOrder, makeFolder } from '../../save/index.ts';
import { isInside } from '../../workspace/index.ts';
import { quickRoot } from '../prompts/index.ts';

const SYSTEM_LITTER = ['.DS_Store', 'Thumbs.db'];

const isFolder = async (path: string) => (await stat(path).catch(() => null))?.isDirectory() === true;

/** Makes the folder of a chat without a project, such as "03-07 first words (2)". */
export async function makeQuickFolder(root: string, hint?: string, today = new Date()): Promise<string> {
  const words = (hint ?? '').replace(NOT_IN_NAMES, ' ').replace(/\s+/g, ' ').trim();
  const date = [today.getMonth() + 1, today.getDate()].map((number) => String(number).padStart(2, '0')).join('-');
  const base = join(root, `${date} ${startOf(words, 20) || tx('新聊天')}`);
  await makeFolder(root);
  for (let n = 1; ; n++) {
    const folder = n === 1 ? base : `${base} (${n})`;
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/** A write would make a moved project's folder anew, and put the file where nobody looks for it. */
export async function requireWorkingFolder(root: string): Promise<void> {
  // A chat's own folder is not synced, so on another computer it begins empty.
  if (isInside(resolve(root), quickRoot())) await makeFolder(root);
  requireFolder(root);
}

/** An empty folder is deleted; one with files goes to the trash, from where the user can get them back. */
export async function trashQuickFolder(root: string, path: string): Promise<void> {
  const folder = resolve(path);
  if (!folder.startsWith(root + sep)) throw new Error('not a chat folder');
  const entries = await readdir(folder).catch(() => null);
  if (!entries) return;
  if (entries.every((name) => SYSTEM_LITTER.includes(name))) await rm(folder, { recursive: true });
  else await moveToTrash(folder);
}

export async function openFolder(folder: string): Promise<void> {
  if (!(await isFolder(folder))) throw new Error(tx('文件夹不在了'));
  const failure = await openPath(resolve(folder));
  if (failure) throw new Error(failure);
}

/** The projects that a phone has made, which come here with the library. */
export async function phoneProjects(): Promise<{ name: string; path: string }[]> {
  const library = currentVaultRoot();
  if (!library) return [];
  const folder = join(library, '.vibe-projects');
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => ({ name, path: join(folder, name) }));
}

/** Saves a copy in the project's `uploads` under a name that is still free, and gives its path inside the project. */
export async function saveUpload(root: string, name: string, bytes: Uint8Array): Promise<string> {
  if (!(await isFolder(root))) throw new Error(tx('项目文件夹不在了'));
  const folder = resolve(root, 'uploads');
  const { base, ext } = uploadName(name);
  await makeFolder(folder);
  // In the folder's queue, so that two files pasted together cannot find the same name free.
  return inOrder([folder], async ({ save }) => {
    let file = base + ext;
    for (let n = 1; await lstat(join(folder, file)).catch(() => null); n++) file = `${base} (${n})${ext}`;
    await save(join(folder, file), bytes);
    return `uploads/${file}`;
  });
}
