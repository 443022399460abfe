import { sep } from 'node:path';
import { disk, diskForFew, diskNow } from './disk.ts';
import { createSaving } from './saving.ts';

export { clearLeftovers, listFolders, noteFolder } from './leftovers.ts';
export const { flushFolder } = disk;
export { allDone } from './order.ts';
export type { SaveOptions } from './replace.ts';
export type { Writing } from './saving.ts';

const saving = createSaving(disk, diskNow, diskForFew);
export const { gathered, inOrder, linesFlushed, saveFile, copyFile, saveFileNow, setAside } = saving;

const lasting = new Map<string, (folder: string) => void>();

/** From now on nobody begins this folder anew by making one in it: `require` throws while it is missing. */
export const neverMakeAnew = (folder: string, require: (folder: string) => void): void =>
  void lasting.set(folder, require);

export async function makeFolder(path: string): Promise<void> {
  for (const [folder, require] of lasting) if (`${path}${sep}`.startsWith(`${folder}${sep}`)) require(folder);
  await saving.makeFolder(path);
}
