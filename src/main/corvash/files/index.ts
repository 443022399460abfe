// The project's files for the menu behind `@`, filtered as its repository filters them.
import { join } from 'node:path';
import { git, text } from '../../git/index.ts';
import { skipped } from '../../project-files/index.ts';
import { walkFiles } from './walk.ts';

export const MAX_FILES = 20_000;
const GIT_LIMITS = { timeout: 8000, maxBytes: 64 * 2 ** 20 };
/** Each costs a start of git. */
const MAX_NESTED = 50;

/** Nothing where git has no answer. */
async function askGit(cwd: string, most: number): Promise<string[] | undefined> {
  // Listing reads no file's content, so no filter can start.
  const ctx = { cwd, filters: [] };
  const listing = await git(ctx, ['ls-files', '-z', '-c', '-o', '--exclude-standard'], GIT_LIMITS);
  if (listing.code !== 0 || listing.truncated) return undefined;
  const paths = text(listing).split('\0', most).filter(Boolean);
  // A repository around the project that ignores it says nothing about its files.
  const isOutside = paths.length === 0 && (await git(ctx, ['check-ignore', '-q', '.'], GIT_LIMITS)).code === 0;
  return isOutside ? undefined : paths;
}

async function list(root: string, cap: number, budget: { nested: number }): Promise<string[]> {
  const listed = await askGit(root, 2 * cap);
  if (!listed) return walkFiles(root, cap);
  const paths = [...new Set(listed)].filter((path) => !skipped(path));
  const files = paths.filter((path) => !path.endsWith('/')).slice(0, cap);
  // Of a repository inside the project git names only the folder.
  for (const folder of paths.filter((path) => path.endsWith('/'))) {
    if (files.length === cap || budget.nested-- <= 0) break;
    for (const path of await list(join(root, folder), cap - files.length, budget)) files.push(folder + path);
  }
  return files;
}

/** Relative paths with slashes. Never rejects; a file that was deleted may be listed while git's index holds it. */
export const listProjectFiles = (root: string, cap = MAX_FILES): Promise<string[]> =>
  list(root, cap, { nested: MAX_NESTED });
