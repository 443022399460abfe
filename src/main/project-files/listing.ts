import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { FileInfo, ProjectEntry } from '@lumivane/core/channels';
import { allowProjectRoot, isAbsolutePath, isWithin } from './roots.ts';
import { skipped } from './skip.ts';

/** A project can be a whole home folder. */
const MAX_ENTRIES = 2000;

const statOrNull = (path: string) => stat(path).catch(() => null);

export async function fileInfo(path: string): Promise<FileInfo | null> {
  const info = await statOrNull(path);
  return info?.isFile() ? { size: info.size, mtime: info.mtimeMs } : null;
}

/** One level of a project, which this also registers. */
export async function listDir(root: string, relativePath = ''): Promise<ProjectEntry[] | null> {
  if (!isAbsolutePath(root) || !(await statOrNull(root))?.isDirectory()) return null;
  allowProjectRoot(root);
  const folder = resolve(join(root, relativePath || ''));
  const entries = isWithin(root, folder) ? await readdir(folder, { withFileTypes: true }).catch(() => null) : null;
  if (!entries) return null;
  const listed = await Promise.all(
    entries
      .filter((entry) => (entry.isFile() || entry.isDirectory()) && !skipped(entry.name))
      .slice(0, MAX_ENTRIES)
      .map(async (entry) => {
        const info = entry.isFile() ? await fileInfo(join(folder, entry.name)) : null;
        return { name: entry.name, dir: entry.isDirectory(), size: 0, mtime: 0, ...info };
      }),
  );
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  return listed.sort((a, b) => Number(b.dir) - Number(a.dir) || compare(a.name, b.name));
}
