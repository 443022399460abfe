/*
 * Joins the source watch to the real disk: raw paths get slashes and then library names, and are
 * turned back into disk names to read their times.
 */
import { lstat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { fromDiskPath, toDiskPath } from '../disk-names/index.ts';
import { watchDirectory } from './directory.ts';
import { createSourceWatch, sourceFolders } from './sources.ts';

export { type Watch, watchDirectory } from './directory.ts';

export const { markOwn, watchSources } = createSourceWatch({
  start: (root, changed, failed) => watchDirectory(root, changed, failed, sourceFolders),
  toLibraryPath: (path) => fromDiskPath(path.split(sep).join('/')),
  // A rename usually renews ctime but keeps mtime, so moves count as changes too.
  changedAt: (root, path) =>
    lstat(join(root, toDiskPath(path))).then(
      ({ ctimeMs }) => ctimeMs,
      () => null,
    ),
});
