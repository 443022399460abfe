import { dirname, relative, sep } from 'node:path';
import type { Disk } from './disk.ts';
import { type Steps, take } from './steps.ts';

/** Makes a folder with its parents, so that what is saved in it cannot vanish with the folder itself. */
export function* makeFolders(disk: Disk, path: string): Steps<void> {
  const first = yield* take(disk.makeFolder(path));
  if (first === undefined) return;
  const made = relative(dirname(first), path).split(sep).length;
  for (let parent = dirname(path), left = made; left > 0; left -= 1, parent = dirname(parent)) {
    yield* take(disk.flushFolder(parent));
  }
}
