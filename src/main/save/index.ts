import { disk, diskNow } from './disk.ts';
import { createSaving } from './saving.ts';

export { removeLeftovers } from './leftovers.ts';
export const { flushFolder } = disk;
export { allDone } from './order.ts';
export type { SaveOptions } from './replace.ts';
export type { Writing } from './saving.ts';
export const { appendLines, inOrder, saveFile, copyFile, makeFolder, saveFileNow, setAside } = createSaving(
  disk,
  diskNow,
);
