import { sep } from 'node:path';
import { fromDiskPath } from '../disk-names/index.ts';
import { watchDirectory } from './directory.ts';
import { createSourceWatch, sourceFolders } from './sources.ts';

export { type Watch, watchDirectory } from './directory.ts';

export const { markOwn, watchSources } = createSourceWatch(
  (root, changed, failed) => watchDirectory(root, changed, failed, sourceFolders),
  (path) => fromDiskPath(path.split(sep).join('/')),
);
