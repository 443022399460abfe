import { type FSWatcher, lstatSync, readdirSync, watch } from 'node:fs';
import { basename, join } from 'node:path';

/**
 * Watches a folder and all below it, one by one, for systems that can only watch single folders. Watching folders and
 * not files sees every way to save, also a new file renamed over the old one. What has changed `since` a time before the
 * watch stood is reported as well.
 */
export function watchFolders(
  root: string,
  report: (path: string) => void,
  wanted?: RegExp,
  since = Number.POSITIVE_INFINITY,
): void {
  const watchers = new Map<string, FSWatcher>();

  const isChanged = (place: string) => (lstatSync(place, { throwIfNoEntry: false })?.mtimeMs ?? 0) >= since;
  const isFolder = (path: string) => lstatSync(join(root, path), { throwIfNoEntry: false })?.isDirectory();

  function drop(folder: string): void {
    if (!watchers.has(folder)) return;
    for (const [path, watcher] of watchers) {
      if (path !== folder && !path.startsWith(`${folder}/`)) continue;
      watcher.close();
      watchers.delete(path);
    }
  }

  function happened(folder: string, kind: string, name: string): void {
    const path = join(folder, name);
    if (kind === 'rename') {
      const gone = name === basename(join(root, folder)) && !isFolder(folder);
      if (gone && folder === '') throw new Error(`${root} is gone`);
      if (gone) {
        // A removed folder reports itself by its own name; the folder above it reports it properly.
        drop(folder);
        return;
      }
      drop(path);
      report(path);
      if (isFolder(path)) tryToAdd(path, true);
    } else report(path);
  }

  /** What a new folder already holds came before anyone could watch it. */
  function add(folder: string, isNew: boolean): void {
    if (folder !== '' && wanted && !wanted.test(folder)) return;
    const place = join(root, folder);
    const watcher = watch(place, (kind, name) => name && happened(folder, kind, name));
    watcher.on('error', () => drop(folder));
    watchers.set(folder, watcher);
    const hasNews = !isNew && isChanged(place);
    for (const entry of readdirSync(place, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (isNew || (hasNews && isChanged(join(root, path)))) report(path);
      if (entry.isDirectory()) tryToAdd(path, isNew);
    }
  }

  /** One folder that cannot be watched, or has just gone, does not end the watch of the others. */
  function tryToAdd(folder: string, isNew: boolean): void {
    try {
      add(folder, isNew);
    } catch {
      drop(folder);
    }
  }

  add('', false);
}
