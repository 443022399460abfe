/*
 * Builds the file half of the import's interface over one root folder. Relative paths go through a
 * single check on their way to disk, and names read from disk are mapped back before callers see
 * them.
 */
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname, resolve, sep } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { fromDiskName, toDiskPath } from '../disk-names/index.ts';
import { patiently, readRegular } from '../regular-files/index.ts';
import { flushFolder, inOrder, makeFolder, saveFile } from '../save/index.ts';
import type { NotionIO } from './io.ts';

type Files = Pick<NotionIO, 'topNames' | 'claimFolder' | 'readText' | 'notes' | 'write' | 'remove'>;

/** The import's files, confined to one library: it stays there when the user opens another meanwhile. */
export function libraryIO(root: string, markOwn: (paths: string[]) => void): Files {
  function place(rel: string): string {
    const path = resolve(root, toDiskPath(rel));
    // The root must be absolute and normalized, as resolve returns such paths. For /a/lib the
    // prefix is /a/lib/, so neither /a/lib2/x nor the root itself passes.
    if (!path.startsWith(root.endsWith(sep) ? root : root + sep)) throw new Error(tx('路径越界：{rel}', { rel }));
    return path;
  }
  return {
    topNames: async () => (await readdir(root)).map(fromDiskName),
    async claimFolder(rel) {
      try {
        // Not recursive, so a taken name fails with EEXIST: checking and claiming are one step.
        await mkdir(place(rel));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
        throw error;
      }
      await flushFolder(root);
      return true;
    },
    readText: (rel) => readRegular(place(rel)).then(String, () => null),
    async notes(set) {
      // A set whose sources folder can't be read counts as having no notes.
      const names = await readdir(place(`${set}/sources`), { recursive: true }).catch(() => []);
      return names
        .filter((name) => name.endsWith('.md'))
        .map((name) => `${set}/sources/${name.split(sep).map(fromDiskName).join('/')}`);
    },
    async write(rel, data) {
      await makeFolder(dirname(place(rel)));
      await saveFile(place(rel), data);
      markOwn([rel]);
    },
    remove: (rel) =>
      inOrder([place(rel)], () => patiently(() => rm(place(rel), { recursive: true, force: true, maxRetries: 2 }))),
  };
}
