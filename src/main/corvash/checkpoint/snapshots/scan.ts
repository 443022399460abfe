// Finds out how the project's files differ from the chat's index.
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { type GitCtx, type GitRes, git, gitOk, gitOut, splitZ, text } from '../../../git/index.ts';
import { isNeverPath } from '../../protected/index.ts';
import type { Repo } from './repo.ts';
import { inBatches } from './serial.ts';
import { LSTAT_BATCH, onDisk, updateIndex } from './temp-index.ts';

/** All paths are relative to the project. A final slash marks a folder that git did not look into. */
export interface Listing {
  changed: string[];
  /** Those of the changed that the index did not have. */
  untracked: string[];
  deleted: string[];
  ignored: string[];
}

export interface Scan extends Listing {
  submodules: string[];
  /** Git was told to pass over some files, or still is. */
  hasFlags: boolean;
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
export async function respelled(real: string, tracked: string[], untracked: string[]): Promise<string[]> {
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
  const twins = tracked.filter((path) => fresh.has(folded(path)));
  const listed = await inBatches(twins, LSTAT_BATCH, isListed);
  return twins.filter((_, at) => !listed[at]);
}

/** One walk finds all kinds. With `matching`, a folder that merely holds ignored files is not called ignored. */
const runStatus = (ctx: GitCtx, timeout: number) =>
  git(ctx, [...STATUS, '--untracked-files=all', '--ignored=matching', '--', '.'], { timeout });

/** Null when the listing ran out of time or was stopped: that must never read as "nothing changed". */
function listingOf({ prefix }: Repo, status: GitRes): Listing | null {
  if (status.killed || status.truncated) return null;
  if (status.code !== 0) throw new Error(status.err.trim() || 'status failed');

  const listing: Listing = { changed: [], untracked: [], deleted: [], ignored: [] };
  for (const record of splitZ(text(status))) {
    // The first letter compares the index with HEAD, which is nothing to us.
    const [state, path] = [record[1], record.slice(3 + prefix.length)];
    if (state === ' ' || !path) continue;
    (state === '!' ? listing.ignored : state === 'D' ? listing.deleted : listing.changed).push(path);
    if (state === '?') listing.untracked.push(path);
  }
  // What such a folder holds would look new once it can be read.
  for (const [, folder = ''] of status.err.matchAll(/^warning: could not open directory '(.*\/)': /gm)) {
    listing.ignored.push(folder.slice(prefix.length));
  }
  return listing;
}

/** For an index without flags. Also null when git has complained of anything. */
export async function listChanges(repo: Repo, ctx: GitCtx, timeout: number): Promise<Listing | null> {
  const status = await runStatus(ctx, timeout);
  return status.err ? null : listingOf(repo, status);
}

/** Null when it ran out of time. */
export async function scanProject(repo: Repo, ctx: GitCtx, timeout: number): Promise<Scan | null> {
  const running = runStatus(ctx, timeout);
  const entries = splitZ(await gitOk(ctx, ['ls-files', '-s', '-v', '-z']).finally(() => running));
  const unusual = entries.filter((record) => !record.startsWith('H 1') || record.startsWith('H 160000'));
  const listing = listingOf(repo, (await clearFlags(ctx, unusual)) ? await runStatus(ctx, timeout) : await running);
  if (!listing) return null;

  const submodules = unusual.filter((record) => record.startsWith('160000 ', 2)).map(pathOf);
  const stale = new Set(await respelled(repo.real, entries.map(pathOf), listing.untracked));
  const changed = listing.changed.filter((path) => !stale.has(path));
  const deleted = [...new Set([...listing.deleted, ...stale])];
  return { ...listing, changed, deleted, submodules, hasFlags: unusual.some((record) => !record.startsWith('H ')) };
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
