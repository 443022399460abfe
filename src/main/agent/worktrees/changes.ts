import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Fingerprints, HEAD_KEY, parseStatusZ, underPrefix } from '@lumivane/ai/fingerprints';
import { gitOut } from '../../git/index.ts';

/** Examining all files at once could run out of handles, and they would count as deleted. */
const BATCH = 64;
const QUERY_TIMEOUT_MS = 30_000;

const query = (cwd: string, ...args: string[]) =>
  gitOut({ cwd, convertsLineEnds: true }, args, { timeout: QUERY_TIMEOUT_MS });

/** What is not committed below `prefix`, relative to it. Null when git cannot tell. */
export async function gitChanges(folder: string, prefix: string): Promise<string[] | null> {
  // To see into a submodule git would obey that one's own settings.
  const options = ['--porcelain', '-z', '--untracked-files=all', '--ignore-submodules=dirty'];
  const status = await query(folder, 'status', ...options);
  return status === null ? null : parseStatusZ(status, prefix);
}

/** What the commits of a range changed below `prefix`, relative to it. */
export async function gitCommitted(folder: string, range: string, prefix: string): Promise<string[]> {
  const names = await query(folder, 'diff', '-z', '--name-only', '--no-renames', '--no-relative', range, '--');
  return underPrefix(names?.split('\0') ?? [], prefix);
}

/** The files that differ from the last commit, and those committed after `since`. Null outside a repository. */
export async function gitFingerprints(root: string, since?: string): Promise<Fingerprints | null> {
  const prefix = (await query(root, 'rev-parse', '--show-prefix'))?.replace(/\n$/, '');
  if (prefix === undefined) return null;
  const uncommitted = await gitChanges(root, prefix);
  if (!uncommitted) return null;
  const head = (await query(root, 'rev-parse', 'HEAD'))?.trim() ?? '';
  const committed = since && head && head !== since ? await gitCommitted(root, `${since}..${head}`, prefix) : [];

  const paths = [...new Set([...uncommitted, ...committed])];
  const fingerprints = new Map([[HEAD_KEY, head]]);
  for (let start = 0; start < paths.length; start += BATCH) {
    const batch = paths.slice(start, start + BATCH);
    const infos = await Promise.all(batch.map((path) => stat(join(root, path)).catch(() => null)));
    for (const [at, info] of infos.entries())
      fingerprints.set(batch[at], info ? `${info.size}:${info.mtimeMs}` : 'gone');
  }
  return Object.fromEntries(fingerprints);
}
