import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname } from 'node:path';

/** Programs save in several steps; the last of them counts. */
const PAUSE = 200;

/**
 * Calls back after a file was changed, also when another was put in its place, as many programs save. Gives the function
 * that ends this.
 */
export function watchFile(path: string, changed: () => void): () => void {
  const name = basename(path).normalize();
  let timer: NodeJS.Timeout | undefined;
  let watcher: FSWatcher | undefined;
  const end = () => {
    clearTimeout(timer);
    watcher?.close();
  };
  try {
    watcher = watch(dirname(path), { persistent: false }, (_, file) => {
      if (file !== null && file.normalize() !== name) return;
      clearTimeout(timer);
      timer = setTimeout(changed, PAUSE);
    });
    watcher.on('error', end);
  } catch {
    // Where a folder can't be watched, changes are found when the file is saved.
  }
  return end;
}
