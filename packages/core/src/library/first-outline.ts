/*
 * Lists the root first, because the folder names found there decide which set files to read and
 * which sources folders to walk; those two then run side by side. All listings land in one shared
 * array in the order they finish, so parents precede their children but siblings may come in any
 * order.
 */
import { LIB_FILE } from '../formats/index.ts';
import { joinPath } from './paths.ts';
import { listWell } from './reading.ts';
import { setFilePath } from './set-meta.ts';
import type { ListEntry } from './types.ts';

/**
 * Dot folders are neither taken for sets nor walked, though their entries stay in the returned
 * lists.
 */
const foldersIn = (entries: ListEntry[]) =>
  entries.filter(({ name, dir }) => dir && !name.startsWith('.')).map(({ name }) => name);

/** Reads at once all that an engine asks for, step by step, until it knows the library's sets and their sources. */
export async function readOutline<Files>(
  list: (folder: string) => Promise<ListEntry[]>,
  readFiles: (paths: string[]) => Promise<Files>,
): Promise<{ lists: [folder: string, entries: ListEntry[]][]; paths: string[]; files: Files }> {
  const lists: [string, ListEntry[]][] = [];
  const listOne = async (folder: string) => {
    const entries = await listWell({ list }, folder);
    lists.push([folder, entries]);
    return foldersIn(entries);
  };
  const listBelow = async (folder: string): Promise<void> => {
    const inner = await listOne(folder);
    await Promise.all(inner.map((name) => listBelow(joinPath(folder, name))));
  };
  const sets = await listOne('');
  const paths = [LIB_FILE, ...sets.map(setFilePath)];
  const [files] = await Promise.all([readFiles(paths), ...sets.map((set) => listBelow(joinPath(set, 'sources')))]);
  return { lists, paths, files };
}
