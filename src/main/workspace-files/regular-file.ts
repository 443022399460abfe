import { constants, type Stats } from 'node:fs';
import { access, type FileHandle, open, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { mt } from '@lumivane/core/i18n';
import { inOrder, makeFolder } from '../save/index.ts';
import { realOf } from '../workspace/index.ts';

/** Reading or writing a pipe or a device may never end. */
export function requireRegular(stats: Stats, path: string): void {
  if (stats.isDirectory())
    throw new Error(mt(`这是文件夹，不是文件：${path}`, `This is a folder, not a file: ${path}`));
  if (!stats.isFile()) throw new Error(mt(`不是普通文件：${path}`, `Not a regular file: ${path}`));
}

export async function withRegularFile<T>(
  path: string,
  use: (file: FileHandle, size: number) => Promise<T>,
): Promise<T> {
  // Without this flag, opening a pipe waits for its writer.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const stats = await file.stat();
    requireRegular(stats, path);
    return await use(file, stats.size);
  } finally {
    await file.close();
  }
}

export const readRegularFile = (path: string, maxBytes: number): Promise<Buffer> =>
  withRegularFile(path, (file, size) => {
    if (size <= maxBytes) return file.readFile();
    const limit = maxBytes / 1_000_000;
    throw new Error(mt(`文件太大（超过 ${limit} MB）：${path}`, `File too large (over ${limit} MB): ${path}`));
  });

/**
 * Saves the file that a path leads to, keeping its links, owner and mode, and refuses a read-only one. The content is
 * asked for when it is this write's turn, so it may be made from what the file holds then.
 */
export function writeThrough(path: string, content: () => Promise<string | Uint8Array>): Promise<void> {
  const real = realOf(path);
  return inOrder([real], async ({ save }) => {
    const bytes = await content();
    const former = await stat(real).catch(() => null);
    if (!former) {
      await makeFolder(dirname(real));
      return save(real, bytes);
    }
    requireRegular(former, path);
    await access(real, constants.W_OK);
    return save(real, bytes, { inPlace: former.nlink > 1 || former.uid !== (process.getuid?.() ?? former.uid) });
  });
}
