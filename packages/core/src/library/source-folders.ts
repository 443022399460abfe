/*
 * Creates, moves, renames and deletes the folders below a set's `sources`. The work runs inside
 * `inSources`, so it takes turns with other work on the same set's sources. Moves and renames
 * check the new name and then go through `moveFolderTo`, which changes the disk, the listed entry
 * and the set's meta in that order; deletion uses it too, to lift inner folders. Folder paths here
 * are relative to `sources`, while the paths of sources begin with `sources/`.
 */
import { tx } from '../i18n/index.ts';
import { annotatedName, isAnnotationPath } from './annotations.ts';
import { VaultError } from './errors.ts';
import type { LibraryState } from './library-state.ts';
import { move } from './moving.ts';
import { cleanName, isSameName } from './names.ts';
import { baseName, joinPath, parentOf } from './paths.ts';
import { isThere, listWell, removeEmptyFolder } from './reading.ts';
import { addFolder, relocate } from './relocate.ts';
import { changeEntry, changeMeta } from './set-meta.ts';
import { assertTakesFiles, folderPath, inSources, needSet } from './source-list.ts';
import { sortedFolders } from './source-scan.ts';

/**
 * A folder counts as within itself. The added slash keeps siblings apart: for `a`, both `a` and
 * `a/b` match, but `ab` does not.
 */
const isWithin = (path: string, folder: string): boolean => path === folder || path.startsWith(`${folder}/`);

/** The path with the folder at its beginning replaced. */
const rebased = (path: string, from: string, to: string): string =>
  isWithin(path, from) ? joinPath(to, path.slice(from.length)) : path;

/**
 * `except` lets a rename pass over the folder itself, which would otherwise block a new name that
 * `isSameName` takes for the old one.
 */
const hasFolder = (vault: LibraryState, set: string, path: string, except?: string): boolean =>
  needSet(vault, set).folders.some((folder) => folder !== except && isSameName(folder, path));

/**
 * Asks for the exact path, unlike `hasFolder`, and throws for an unknown set as well.
 */
function needFolder(vault: LibraryState, set: string, folder: string): void {
  if (!vault.sets.get(set)?.folders.includes(folder)) throw new VaultError(tx('找不到这个文件夹'));
}

/**
 * The check for emptiness comes after cleaning, so a name that cleaning reduces to nothing is
 * refused too.
 */
function folderName(typed: string): string {
  const name = cleanName(typed);
  if (name === '') throw new VaultError(tx('文件夹的名字不能为空'));
  return name;
}

export function createSourceFolder(vault: LibraryState, set: string, typed: string, parent?: string): Promise<string> {
  return inSources(vault, set, async () => {
    needSet(vault, set);
    await assertTakesFiles(vault, set);
    const n = folderName(typed);
    const path = joinPath(folderPath(parent), n);
    if (hasFolder(vault, set, path)) throw new VaultError(tx('这里已经有叫「{n}」的文件夹了', { n }));
    await addFolder(vault, set, path);
    vault.announce();
    return path;
  });
}

/**
 * Callers must hold the turn of `inSources` and have checked the listed folders; this adds the
 * check on disk, before anything changes.
 */
async function moveFolderTo(vault: LibraryState, set: string, from: string, to: string): Promise<void> {
  const [before, after] = [joinPath(set, 'sources', from), joinPath(set, 'sources', to)];
  if (await isThere(vault.fs, after, before))
    throw new VaultError(tx('那里已经有叫「{base}」的文件夹了', { base: baseName(to) }));
  const { sources, folders } = needSet(vault, set);
  // Sources in inner folders count too. Moving `a` to `b/a` pairs `sources/a/x.pdf` with
  // `sources/b/a/x.pdf`.
  const moves = sources
    .filter((source) => source.folder !== undefined && isWithin(source.folder, from))
    .map(({ path }) => [path, rebased(path, `sources/${from}`, `sources/${to}`)] as const);
  // Moves the folder as a whole, so files in it that are not listed as sources come along.
  const moveAll = async () => {
    // A folder may be listed in the set file only.
    if (await isThere(vault.fs, before)) await move(vault.fs, before, after);
    else await vault.fs.mkdir(after);
    changeEntry(vault, set, { folders: sortedFolders(folders.map((folder) => rebased(folder, from, to))) });
    for (const moved of vault.whereabouts.onSourceMoved) moved(before, after);
  };
  await relocate(vault, set, moves, moveAll);
  // Comes last, so the set file keeps the old paths when `relocate` throws. The Set drops a path
  // that is already named at the new place.
  await changeMeta(vault, set, (meta) => {
    if (!meta.sourceFolders?.some((folder) => isWithin(folder, from))) return meta;
    return { ...meta, sourceFolders: [...new Set(meta.sourceFolders.map((folder) => rebased(folder, from, to)))] };
  });
}

export function moveSourceFolder(
  vault: LibraryState,
  set: string,
  folder: string,
  newParent?: string,
): Promise<string> {
  return inSources(vault, set, async () => {
    needFolder(vault, set, folder);
    const parent = folderPath(newParent);
    // Refuses the folder itself as well as any folder below it: `a` can go neither into `a` nor
    // into `a/b`.
    if (isWithin(parent, folder)) throw new VaultError(tx('不能放进它自己里面'));
    const base = baseName(folder);
    const path = joinPath(parent, base);
    // Must come before `hasFolder`, which would find the folder itself and refuse a move to where
    // it already is.
    if (path === folder) return path;
    if (hasFolder(vault, set, path)) throw new VaultError(tx('那里已经有叫「{base}」的文件夹了', { base }));
    await moveFolderTo(vault, set, folder, path);
    vault.announce();
    return path;
  });
}

export function renameSourceFolder(vault: LibraryState, set: string, folder: string, typed: string): Promise<string> {
  return inSources(vault, set, async () => {
    needFolder(vault, set, folder);
    const n = folderName(typed);
    const path = joinPath(parentOf(folder), n);
    if (path === folder) return path;
    if (hasFolder(vault, set, path, folder)) throw new VaultError(tx('这里已经有叫「{n}」的文件夹了', { n }));
    await moveFolderTo(vault, set, folder, path);
    vault.announce();
    return path;
  });
}

/** Moves what the folder holds up one level; what finds its name taken there stays, and the folder with it. */
export async function deleteSourceFolder(vault: LibraryState, set: string, folder: string): Promise<void> {
  // A folder that is not listed is no error here, so deleting it twice does no harm.
  if (!vault.sets.get(set)?.folders.includes(folder)) return;
  await inSources(vault, set, async () => {
    const parent = parentOf(folder);
    const onDisk = (...parts: string[]) => joinPath(set, 'sources', ...parts);
    // Asks the disk rather than the list, because files that are no sources take up names too.
    const isFree = async (name: string) => !(await isThere(vault.fs, onDisk(parent, name)));

    // Only direct children are moved, each with all below it. When `a` is deleted and `b` exists
    // beside it, `a/b` stays where it is.
    for (const inner of needSet(vault, set).folders.filter((path) => parentOf(path) === folder)) {
      const path = joinPath(parent, baseName(inner));
      if (!hasFolder(vault, set, path) && (await isFree(baseName(inner)))) await moveFolderTo(vault, set, inner, path);
    }
    const moves: (readonly [string, string])[] = [];
    // The set is read anew, since the moves above have replaced its entry.
    for (const { path, name } of needSet(vault, set).sources.filter((source) => source.folder === folder))
      if (await isFree(name)) moves.push([path, joinPath('sources', parent, name)]);
    await relocate(vault, set, moves);
    // Names this loop has carried up. Their place above is taken now, but by the right file, so
    // their notes may follow.
    const moved = new Set<string>();
    for (const { name } of await listWell(vault.fs, onDisk(folder))) {
      const source = isAnnotationPath(name) ? annotatedName(name) : undefined;
      // Notes go with their own source, and must not come to lie beside another one of its name.
      const wouldMislead = source !== undefined && !moved.has(source) && !(await isFree(source));
      if (wouldMislead || !(await isFree(name))) continue;
      await move(vault.fs, onDisk(folder, name), onDisk(parent, name));
      moved.add(name);
    }

    const emptied = await removeEmptyFolder(vault.fs, onDisk(folder));
    if (emptied)
      changeEntry(vault, set, { folders: needSet(vault, set).folders.filter((path) => !isWithin(path, folder)) });
    // Runs even if the folder stayed: `scanSources` finds folders on disk without their being
    // named here.
    await changeMeta(vault, set, (meta) => {
      if (!meta.sourceFolders?.some((path) => isWithin(path, folder))) return meta;
      return { ...meta, sourceFolders: meta.sourceFolders.filter((path) => !isWithin(path, folder)) };
    });
    vault.announce();
  });
}
