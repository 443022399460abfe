import { readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Fingerprints, HEAD_KEY, TREE_HEAD } from '@lumivane/ai/fingerprints';
import { isWithin } from './roots.ts';
import { skipDir } from './skip.ts';

export { type Fingerprints, HEAD_KEY, TREE_HEAD };

const EXTRA_SKIP = new Set(['dist', 'build']);

const nothing = () => null;

/** Every file of a project, or null when there are too many or it takes too long: never a part of them. */
export async function treeSnapshot(root: string, { max = 20_000, budgetMs = 5000 } = {}): Promise<Fingerprints | null> {
  const deadline = Date.now() + budgetMs;
  const realRoot = await realpath(root).catch(nothing);
  if (realRoot === null) return null;
  const leadsInside = async (path: string) => {
    const target = await realpath(join(realRoot, path)).catch(nothing);
    return target !== null && isWithin(realRoot, target);
  };
  const fingerprints = new Map<string, string>();
  const folders = [''];
  let count = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    if (Date.now() > deadline) return null;
    const entries = await readdir(join(realRoot, folder), { withFileTypes: true }).catch(nothing);
    if (!entries && folder === '') return null;
    const files: string[] = [];
    const links: string[] = [];
    for (const entry of entries ?? []) {
      const path = folder + entry.name;
      if (entry.isFile()) files.push(path);
      else if (entry.isSymbolicLink()) links.push(path);
      else if (entry.isDirectory() && !skipDir(entry.name) && !EXTRA_SKIP.has(entry.name)) folders.push(`${path}/`);
    }
    const inside = await Promise.all(links.map(leadsInside));
    const candidates = [...files, ...links.filter((_, index) => inside[index])];
    count += candidates.length;
    if (count > max) return null;
    await Promise.all(
      candidates.map(async (path) => {
        const info = await stat(join(realRoot, path)).catch(nothing);
        if (info?.isFile()) fingerprints.set(path, `${info.size}:${info.mtimeMs}`);
      }),
    );
  }
  return Object.fromEntries(fingerprints);
}

type Source = () => Promise<Fingerprints | null>;

/**
 * Fingerprints from before a command (without `since`) or after it (`since` is the first map's `HEAD_KEY` value). Both
 * come from one source, since git's and a snapshot's differ in every file.
 */
export async function sameSourceChanges(
  since: string | undefined,
  git: Source,
  tree: Source,
): Promise<Fingerprints | null> {
  const fromGit = since === TREE_HEAD ? null : await git();
  if (fromGit || (since !== undefined && since !== TREE_HEAD)) return fromGit;
  const snapshot = await tree();
  return snapshot && { ...snapshot, [HEAD_KEY]: TREE_HEAD };
}
