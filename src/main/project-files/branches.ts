/*
 * Finds the branch of a folder by reading git's own files. branchesOf cleans a list and asks
 * branchOf for each folder, which climbs to the nearest repository and parses its HEAD only if the
 * file's path or time has changed. Two maps, keyed by the folder as it was spelled, remember the
 * repository and the last answer. A found repository is believed until its HEAD is gone or
 * invalidateGitDirs runs, so one created closer to the folder shows only after that.
 */
import { readFile, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve } from 'node:path';

/** How long "no repository" is believed, so that a `git init` shows without a restart. */
const MISS_TTL = 10_000;
const MAX_LEVELS = 40;
const MAX_FOLDERS = 200;

const gitDirs = new Map<string, { dir: string | null; at: number }>();
const branches = new Map<string, { head: string; mtime: number; branch: string | null }>();

const statOrNull = (path: string) => stat(path).catch(() => null);
const textOf = (path: string) => readFile(path, 'utf8').catch(() => '');

async function searchGitDir(folder: string): Promise<string | null> {
  for (let level = resolve(folder), count = 0; count < MAX_LEVELS; level = dirname(level), count++) {
    const dotGit = join(level, '.git');
    const info = await statOrNull(dotGit);
    // A shell's sandbox may put an empty one there.
    if (info?.isDirectory() && (await statOrNull(join(dotGit, 'HEAD')))) return dotGit;
    if (info?.isFile()) {
      // A linked worktree has a file here that names the real directory. A relative name counts
      // from the folder holding the file, and a file without such a line ends the search.
      const named = /^gitdir:(.+)$/m.exec(await textOf(dotGit))?.[1]?.trim();
      return named ? resolve(level, named) : null;
    }
    if (dirname(level) === level) break;
  }
  return null;
}

async function gitDirOf(folder: string): Promise<string | null> {
  const known = gitDirs.get(folder);
  // A miss is searched again once it is 10,000 ms old; at 9,999 ms it still answers null.
  if (known && (known.dir !== null || Date.now() - known.at < MISS_TTL)) return known.dir;
  const dir = await searchGitDir(folder);
  gitDirs.set(folder, { dir, at: Date.now() });
  return dir;
}

/**
 * If the remembered repository has lost its HEAD, both entries are dropped and the search runs
 * once more; `searchAgain` keeps that from repeating without end.
 */
async function headOf(folder: string, searchAgain = true): Promise<{ head: string; mtime: number } | null> {
  const dir = await gitDirOf(folder);
  if (dir === null) return null;
  const head = join(dir, 'HEAD');
  const info = await statOrNull(head);
  if (info?.isFile()) return { head, mtime: info.mtimeMs };
  gitDirs.delete(folder);
  branches.delete(folder);
  return searchAgain ? headOf(folder, false) : null;
}

/** The branch that a folder is on, or the short id of a detached commit. Git is not started. */
export async function branchOf(folder: string): Promise<string | null> {
  const found = isAbsolute(folder) ? await headOf(folder) : null;
  if (!found) return null;
  const known = branches.get(folder);
  if (known?.head === found.head && known.mtime === found.mtime) return known.branch;
  const text = (await textOf(found.head)).trim();
  // `ref: refs/heads/feature/x` gives `feature/x`, and a bare commit id gives its first seven
  // digits. Anything else, such as the empty text of a failed read, gives null.
  const branch = (/^ref:\s*refs\/heads\/(.+)$/.exec(text) ?? /^([\da-f]{7})[\da-f]*$/i.exec(text))?.[1] ?? null;
  branches.set(folder, { ...found, branch });
  return branch;
}

/** Of these folders, or of all. */
export function invalidateGitDirs(folders: Iterable<string> = gitDirs.keys()): void {
  for (const folder of folders) gitDirs.delete(folder);
}

export async function branchesOf(folders: unknown, fresh = false): Promise<Record<string, string | null>> {
  const wanted = (Array.isArray(folders) ? folders : [])
    .filter((folder) => typeof folder === 'string')
    .slice(0, MAX_FOLDERS);
  if (fresh) invalidateGitDirs(wanted);
  return Object.fromEntries(await Promise.all(wanted.map(async (folder) => [folder, await branchOf(folder)])));
}
