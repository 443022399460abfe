/*
 * Changes of a set's sources and folders, each of which gives the action that takes it back.
 */
import { mt } from '@lumivane/core/i18n';
import { annotationPath, baseName, joinPath, parentOf, type SourceEntry } from '@lumivane/core/library';
import { followSource, followSources } from '../../../library/sources/index.ts';
import type { Action } from '../file-steps.ts';
import { library, setOf } from '../library.ts';

/** Told of the source as an action has left it. */
type Report = (source: SourceEntry) => void;

const inOrder =
  (actions: Action[]): Action =>
  async () => {
    const inverses: Action[] = [];
    for (const action of actions) inverses.unshift(await action());
    return inOrder(inverses);
  };

export const trashSource =
  ({ set, path }: SourceEntry): Action =>
  async () => {
    const trashed = await library().deleteSource(set, path);
    return async () => trashUnchanged(await library().restoreSource(set, trashed, path));
  };

/** When a source, and what is written over it, was last changed. */
async function changeTimes({ set, path }: SourceEntry): Promise<string> {
  const names = [path, annotationPath(path)].map(baseName);
  const files = await library().fs.list(joinPath(set, parentOf(path)), { times: true });
  const times = files.filter(({ name }) => names.includes(name)).map(({ name, mtime }) => `${name} ${mtime}`);
  return times.sort().join();
}

/** For a source that has just come: it goes again only as it is now, never with what is written in it later. */
export async function trashUnchanged(source: SourceEntry): Promise<Action> {
  const times = await changeTimes(source);
  return async () => {
    if ((await changeTimes(source)) === times) return trashSource(source)();
    const { name } = source;
    throw new Error(mt(`「${name}」后来又改过，所以留着`, `"${name}" has been changed since, so it stays where it is`));
  };
}

export const nameSource =
  ({ set, path, name: former }: SourceEntry, name: string, report?: Report): Action =>
  async () => {
    const renamed = await library().renameSource(set, path, name, false);
    followSource(set, path, renamed.path);
    report?.(renamed);
    return nameSource(renamed, former);
  };

/** Into a folder of its set; the empty one is its top level. */
export const placeSource =
  ({ set, path, folder: former = '' }: SourceEntry, folder: string, report?: Report): Action =>
  async () => {
    const moved = await library().moveSource(set, path, folder);
    followSource(set, path, moved.path);
    report?.(moved);
    return placeSource(moved, former);
  };

export const makeFolder =
  (set: string, path: string, report?: (path: string) => void): Action =>
  async () => {
    const made = await library().createSourceFolder(set, baseName(path), parentOf(path) || undefined);
    report?.(made);
    return dissolveFolder(set, made);
  };

export const nameFolder =
  (set: string, folder: string, name: string, report?: (path: string) => void): Action =>
  async () => {
    let path = folder;
    await followSources(set, async () => {
      path = await library().renameSourceFolder(set, folder, name);
    });
    report?.(path);
    return nameFolder(set, path, baseName(folder));
  };

export const placeFolder =
  (set: string, folder: string, parent: string, report?: (path: string) => void): Action =>
  async () => {
    let path = folder;
    await followSources(set, async () => {
      path = await library().moveSourceFolder(set, folder, parent || undefined);
    });
    report?.(path);
    return placeFolder(set, path, parentOf(folder));
  };

/** What the folder holds moves up one level. */
export const dissolveFolder =
  (set: string, folder: string): Action =>
  async () => {
    const before = setOf(set);
    const [inner, held] = [
      before.folders.filter((path) => parentOf(path) === folder),
      new Set(before.sources.filter((source) => source.folder === folder).map(({ name }) => name)),
    ];
    await followSources(set, () => library().deleteSourceFolder(set, folder));
    const { folders, sources } = setOf(set);
    return inOrder([
      ...(folders.includes(folder) ? [] : [makeFolder(set, folder)]),
      ...inner
        .filter((path) => !folders.includes(path))
        .map((path) => placeFolder(set, joinPath(parentOf(folder), baseName(path)), folder)),
      ...sources
        .filter((source) => held.has(source.name) && (source.folder ?? '') === parentOf(folder))
        .map((source) => placeSource(source, folder)),
    ]);
  };
