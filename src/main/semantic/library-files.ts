import { mkdir, readdir, stat } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { tx } from '@lumivane/core/i18n';
import type { ListEntry } from '@lumivane/core/library';
import type { Pace } from '@lumivane/core/semantic';
import { fromDiskName, toDiskPath } from '../disk-names/index.ts';
import { openRegular, readMany, readRegular } from '../regular-files/index.ts';
import { saveFile } from '../save/index.ts';

/** Milliseconds for which indexing may hold the process. A request waits so long at each of its steps. */
const SLICE = 1;
/** In megabytes. A larger text is a log or a dump, and its index could take all the memory there is. */
const LARGEST_NOTE = 20;

export function createPace(): Pace {
  let since = performance.now();
  return () => {
    if (performance.now() - since < SLICE) return;
    return nextTurn().then(() => {
      since = performance.now();
    });
  };
}

/** The files of the library at `root`, as the index reads them and writes its shards. */
export function libraryFiles(root: string) {
  function place(path: string): string {
    const found = resolve(root, toDiskPath(path));
    const isInside = found === root || found.startsWith(root.endsWith(sep) ? root : root + sep);
    if (!isInside) throw new Error(tx('路径越界：{p}', { p: path }));
    return found;
  }

  const readBinary = (path: string) => readRegular(place(path)).catch(() => null);

  async function readNote(path: string): Promise<Uint8Array> {
    const { file, size } = await openRegular(place(path));
    await using opened = file;
    if (size > LARGEST_NOTE * 1e6) throw new Error(tx('文本超过 {n} MB', { n: LARGEST_NOTE }));
    return await opened.readFile();
  }

  async function list(path: string): Promise<ListEntry[]> {
    const folder = place(path);
    const entries: ListEntry[] = [];
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      // A linked folder is none, as in the windows: it may lead back here, and all would be found many times.
      const found = entry.isSymbolicLink() ? await stat(join(folder, entry.name)).catch(() => undefined) : entry;
      if (found) entries.push({ name: fromDiskName(entry.name), dir: entry.isDirectory() });
    }
    return entries;
  }

  /** Makes only the file's own folder, so that a set that was just deleted or moved does not come back. */
  async function write(path: string, content: string | Uint8Array): Promise<void> {
    await mkdir(dirname(place(path))).catch((error) => {
      if (error.code !== 'EEXIST') throw error;
    });
    await saveFile(place(path), content);
  }

  return {
    place,
    list,
    readBinary,
    readNote,
    readText: async (path: string) => (await readBinary(path))?.toString() ?? null,
    readTexts: async (paths: string[]) => (await readMany(paths.map(place))).map((file) => file?.toString() ?? null),
    writeText: write,
    writeBinary: write,
  };
}

export type LibraryFiles = ReturnType<typeof libraryFiles>;
