import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type FileInfo, MOST_LISTED, type ProjectEntry } from '@lumivane/core/channels';
import { allowProjectRoot, isAbsolutePath, isWithin } from './roots.ts';
import { skipped } from './skip.ts';

const statOrNull = (path: string) => stat(path).catch(() => null);

export async function fileInfo(path: string): Promise<FileInfo | null> {
  const info = await statOrNull(path);
  return info?.isFile() ? { size: info.size, mtime: info.mtimeMs } : null;
}

/** What of a folder is shown; null outside of the project. */
async function shownEntries(root: string, folder: string): Promise<Dirent[] | null> {
  const entries = isWithin(root, folder) ? await readdir(folder, { withFileTypes: true }).catch(() => null) : null;
  return entries?.filter((entry) => (entry.isFile() || entry.isDirectory()) && !skipped(entry.name)) ?? null;
}

/** The first of some items in their order. Sorting all of a huge folder would take hundreds of times as long. */
function firstInOrder<Item>(items: readonly Item[], count: number, compare: (a: Item, b: Item) => number): Item[] {
  let first: Item[] = [];
  let found: Item[] = [];
  const take = () => {
    first = [...first, ...found].sort(compare).slice(0, count);
    found = [];
  };
  for (const item of items) {
    if (first.length === count && compare(item, first[count - 1]!) >= 0) continue;
    if (found.push(item) === count) take();
  }
  take();
  return first;
}

/** One level of a project, which this also registers. */
export async function listDir(root: string, relativePath = ''): Promise<ProjectEntry[] | null> {
  if (!isAbsolutePath(root) || !(await statOrNull(root))?.isDirectory()) return null;
  allowProjectRoot(root);
  const folder = resolve(join(root, relativePath || ''));
  const entries = await shownEntries(root, folder);
  if (!entries) return null;
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  const listed = firstInOrder(
    entries,
    MOST_LISTED,
    (a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || compare(a.name, b.name),
  );
  return Promise.all(
    listed.map(async (entry) => {
      const info = entry.isFile() ? await fileInfo(join(folder, entry.name)) : null;
      return { name: entry.name, dir: entry.isDirectory(), size: 0, mtime: 0, ...info };
    }),
  );
}

/** How many entries of a level `listDir` leaves out. */
export async function countUnlisted(root: string, relativePath = ''): Promise<number> {
  const entries = isAbsolutePath(root) ? await shownEntries(root, resolve(join(root, relativePath || ''))) : null;
  return Math.max(0, (entries?.length ?? 0) - MOST_LISTED);
}
