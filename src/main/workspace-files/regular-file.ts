import { constants } from 'node:fs';
import { access, type FileHandle, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { mt } from '@lumivane/core/i18n';
import { openRegular, requireRegular } from '../regular-files/index.ts';
import { inOrder, makeFolder } from '../save/index.ts';
import { realOf } from '../workspace/index.ts';

export async function withRegularFile<T>(
  path: string,
  use: (file: FileHandle, size: number) => Promise<T>,
): Promise<T> {
  const opened = await openRegular(path);
  await using file = opened.file;
  return await use(file, opened.size);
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
