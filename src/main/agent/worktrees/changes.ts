import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Fingerprints, HEAD_KEY, parseStatusZ, underPrefix } from '@lumivane/ai/fingerprints';
import { gitOut } from './git.ts';

/** Examining all files at once could run out of handles, and they would count as deleted. */
const BATCH = 64;

/** What is not committed below `prefix`, relative to it. Null when git cannot tell. */
export async function gitChanges(folder: string, prefix: string): Promise<string[] | null> {
  // To see into a submodule git would obey that one's own settings.
  const options = ['--porcelain', '-z', '--untracked-files=all', '--ignore-submodules=dirty'];
  const status = await gitOut(folder, 'status', ...options);
  return status === null ? null : parseStatusZ(status, prefix);
}

/** What the commits of a range changed below `prefix`, relative to it. */
export async function gitCommitted(folder: string, range: string, prefix: string): Promise<string[]> {
  const names = await gitOut(folder, 'diff', '-z', '--name-only', '--no-renames', '--no-relative', range, '--');
  return underPrefix(names?.split('\0') ?? [], prefix);
}

/** The files that differ from the last commit, and those committed after `since`. Null outside a repository. */
export async function gitFingerprints(root: string, since?: string): Promise<Fingerprints | null> {
  const prefix = (await gitOut(root, 'rev-parse', '--show-prefix'))?.replace(/\n$/, '');
  if (prefix === undefined) return null;
  const uncommitted = await gitChanges(root, prefix);
  if (!uncommitted) return null;
  const head = (await gitOut(root, 'rev-parse', 'HEAD'))?.trim() ?? '';
  const committed = since && head && head !== since ? await gitCommitted(root, `${since}..${head}`, prefix) : [];

  const paths = [...new Set([...uncommitted, ...committed])];
  const fingerprints = new Map([[HEAD_KEY, head]]);
  for (let start = 0; start < paths.length; start += BATCH) {
    await Promise.all(
      paths.slice(start, start + BATCH).map(async (path) => {
        const info = await stat(join(root, path)).catch(() => null);
        fingerprints.set(path, info ? `${info.size}:${info.mtimeMs}` : 'gone');
      }),
    );
  }
  return Object.fromEntries(fingerprints);
}
