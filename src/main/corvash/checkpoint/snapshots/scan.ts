// Finds out how the project's files differ from the chat's index.
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { type GitCtx, git, gitOk, gitOut, splitZ, text } from '../../../git/index.ts';
import { isNeverPath } from '../../protected/index.ts';
import type { Repo } from './repo.ts';
import { inBatches } from './serial.ts';
import { LSTAT_BATCH, onDisk, updateIndex } from './temp-index.ts';

/** All paths are relative to the project. A final slash marks a folder that git did not look into. */
export interface Scan {
  changed: string[];
  /** Those of the changed that the index did not have. */
  untracked: string[];
  deleted: string[];
  ignored: string[];
  submodules: string[];
}

const MAX_SUBMODULES = 50;
const SUBMODULE_TIMEOUT_MS = 15_000;
const SUBMODULE_BATCH = 8;

/** To see into a submodule, git would obey that one's own settings. */
const STATUS = ['status', '--porcelain', '-z', '--no-renames', '--ignore-submodules=dirty'];

/** Has git look at the files that the user told it to pass over. Tells whether there were any. */
async function clearFlags(ctx: GitCtx, records: string[]): Promise<boolean> {
  const tagged = (tag: RegExp) => records.filter((record) => tag.test(record)).map(pathOf);
  const assumed = tagged(/^[a-z]/);
  // What a sparse checkout leaves out was not deleted, and keeps its flag.
  const skipped = await onDisk(ctx.cwd, tagged(/^s/i));
  await updateIndex(ctx, ['--no-assume-unchanged'], assumed);
  await updateIndex(ctx, ['--no-skip-worktree'], skipped);
  return assumed.length + skipped.length > 0;
}

const pathOf = (record: string) => record.slice(record.indexOf('\t') + 1);

const folded = (path: string) => path.normalize('NFC').toLowerCase();

/**
 * The entries that were renamed to another spelling of their name. On a disk that ignores case git may still find them,
 * and with both names in a snapshot a restore would delete the only file.
 */
async function respelled(real: string, records: string[], untracked: string[]): Promise<string[]> {
  if (untracked.length === 0) return [];
  const fresh = new Set(untracked.map(folded));
  const listings = new Map<string, Promise<Set<string>>>();
  async function isListed(path: string): Promise<boolean> {
    if (path === '.') return true;
    const folder = posix.dirname(path);
    const read = async () => new Set(await readdir(join(real, folder)).catch(() => []));
    const listing = listings.get(folder) ?? read();
    listings.set(folder, listing);
    return (await listing).has(posix.basename(path)) && isListed(folder);
  }
  const twins = records.map(pathOf).filter((path) => fresh.has(folded(path)));
  const listed = await inBatches(twins, LSTAT_BATCH, isListed);
  return twins.filter((_, at) => !listed[at]);
}

/** Null when the listing ran out of time or was stopped: that must never read as "nothing changed". */
export async function scanProject(repo: Repo, ctx: GitCtx, timeout: number): Promise<Scan | null> {
  // One walk finds all three kinds. With `matching`, a folder that merely holds ignored files is not called ignored.
  const list = () => git(ctx, [...STATUS, '--untracked-files=all', '--ignored=matching', '--', '.'], { timeout });
  const listing = list();
  const entries = splitZ(await gitOk(ctx, ['ls-files', '-s', '-v', '-z']).finally(() => listing));
  const unusual = entries.filter((record) => !record.startsWith('H 1') || record.startsWith('H 160000'));
  const status = (await clearFlags(ctx, unusual)) ? await list() : await listing;
  if (status.killed || status.truncated) return null;
  if (status.code !== 0) throw new Error(status.err.trim() || 'status failed');

  const submodules = unusual.filter((record) => record.startsWith('160000 ', 2)).map(pathOf);
  const scan: Scan = { changed: [], untracked: [], deleted: [], ignored: [], submodules };
  for (const record of splitZ(text(status))) {
    // The first letter compares the index with HEAD, which is nothing to us.
    const [state, path] = [record[1], record.slice(3 + repo.prefix.length)];
    if (state === ' ' || !path) continue;
    (state === '!' ? scan.ignored : state === 'D' ? scan.deleted : scan.changed).push(path);
    if (state === '?') scan.untracked.push(path);
  }
  // What such a folder holds would look new once it can be read.
  for (const [, folder = ''] of status.err.matchAll(/^warning: could not open directory '(.*\/)': /gm)) {
    scan.ignored.push(folder.slice(repo.prefix.length));
  }
  const stale = new Set(await respelled(repo.real, entries, scan.untracked));
  const changed = scan.changed.filter((path) => !stale.has(path));
  return { ...scan, changed, deleted: [...new Set([...scan.deleted, ...stale])] };
}

/** The submodules with uncommitted changes. */
export async function dirtySubmodules(real: string, submodules: string[], signal?: AbortSignal): Promise<string[]> {
  // In a folder without `.git`, git would answer for the repository around it.
  const probed = submodules
    .slice(0, MAX_SUBMODULES)
    .filter((path) => !isNeverPath(path) && existsSync(join(real, path, '.git')));
  const changes = await inBatches(probed, SUBMODULE_BATCH, (path) =>
    gitOut({ cwd: join(real, path), convertsLineEnds: true, signal }, STATUS, { timeout: SUBMODULE_TIMEOUT_MS }),
  );
  return probed.filter((_, at) => changes[at]);
}
