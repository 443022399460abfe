import { constants } from 'node:fs';
import { access, type FileHandle, stat } from 'node:fs/promises';
import { dirname, relative, sep } from 'node:path';
import { mt } from '@lumivane/core/i18n';
import { fromDiskPath } from '../disk-names/index.ts';
import { broadcastChanged, currentVaultRoot } from '../library/index.ts';
import { compareAndSwap, openRegular, requireRegular } from '../regular-files/index.ts';
import { inOrder, makeFolder } from '../save/index.ts';
import { isInside, realOf } from '../workspace/index.ts';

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

/** Lets the windows know of a file that an agent changed, in case it is the library's: its cards and maps are not watched. */
export function tellLibrary(file: string): void {
  const [path, vault] = [realOf(file), currentVaultRoot()];
  const root = vault && realOf(vault);
  if (root && isInside(path, root)) broadcastChanged([fromDiskPath(relative(root, path).split(sep).join('/'))]);
}

/**
 * Saves the file that a path leads to, keeping its links, owner and mode, and refuses a read-only one. The content is
 * asked for when it is this write's turn, so it may be made from what the file holds then; and again when another program
 * writes the file meanwhile. `mode` is for a file that isn't there.
 */
export async function writeThrough(
  path: string,
  content: () => Promise<string | Uint8Array>,
  mode?: number,
): Promise<void> {
  const real = realOf(path);
  await inOrder([real], ({ save }) =>
    compareAndSwap(real, async (beforeReplacing) => {
      const bytes = await content();
      const former = await stat(real).catch(() => null);
      if (!former) {
        await makeFolder(dirname(real));
        return save(real, bytes, { beforeReplacing, ...(mode !== undefined && { mode }) });
      }
      requireRegular(former, path);
      await access(real, constants.W_OK);
      const inPlace = former.nlink > 1 || former.uid !== (process.getuid?.() ?? former.uid);
      return save(real, bytes, { inPlace, beforeReplacing });
    }),
  );
  tellLibrary(real);
}
