// Each chat has an index of its own. It is kept between captures, so that only what changed is read again.
import type { Stats } from 'node:fs';
import { copyFile, lstat, mkdir, rename, rm, stat, utimes } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { type GitCtx, gitOk, joinZ, splitZ } from '../../../git/index.ts';
import type { Files } from './moves.ts';
import { safeSid } from './refs.ts';
import type { Repo } from './repo.ts';
import { inBatches } from './serial.ts';

export const LSTAT_BATCH = 256;
const SIZED_ENTRY = /(\d+) (\w+) \d\t([^\0]*)\0(?: {2}.*\n)*? {2}size: (\d+).*\n/g;

export const infoOf = (path: string): Promise<Stats | null> => lstat(path).catch(() => null);

/** A sparse checkout lacks whole folders, so each folder is asked before its files. */
export async function onDisk(real: string, paths: string[]): Promise<string[]> {
  const existing = async (all: string[]) =>
    (await inBatches(all, LSTAT_BATCH, async (path) => ((await infoOf(join(real, path))) ? [path] : []))).flat();
  const byFolder = Map.groupBy(paths, (path) => posix.dirname(path));
  return existing((await existing([...byFolder.keys()])).flatMap((folder) => byFolder.get(folder)!));
}

export async function tempIndex(repo: Repo, sid: string): Promise<string> {
  await mkdir(repo.stateDir, { recursive: true });
  return join(repo.stateDir, `idx-${safeSid(sid)}`);
}

/** Holds what the chat's last capture saw of the files that it did not take. */
export const unheldFile = (repo: Repo, sid: string): string => join(repo.stateDir, `unheld-${safeSid(sid)}`);

export async function updateIndex(ctx: GitCtx, options: string[], paths: string[]): Promise<void> {
  if (paths.length > 0) await gitOk(ctx, ['update-index', ...options, '-z', '--stdin'], { input: joinZ(paths) });
}

/** What the index knows of files that are no longer there. */
export async function lastSeen(ctx: GitCtx, paths: string[]): Promise<Files> {
  if (paths.length === 0) return new Map();
  const pathspecs = paths.map((path) => `:(literal)${path}`);
  const listing = await gitOk(ctx, ['ls-files', '-z', '--debug', '--', ...pathspecs]);
  const entries = listing.matchAll(
    /([^\0]*)\0(?: {2}.*\n)*? {2}mtime: (\d+):(\d+)\n(?: {2}.*\n)*? {2}size: (\d+).*\n/g,
  );
  return new Map(
    Array.from(entries, ([, path = '', seconds, nanoseconds, size]) => [
      path,
      { size: Number(size), time: Number(seconds) * 1000 + Math.floor(Number(nanoseconds) / 1e6) },
    ]),
  );
}

/** The paths that have one of these attributes. */
async function withAttributes(ctx: GitCtx, attributes: string[], paths: string[]): Promise<Set<string>> {
  const found = new Set<string>();
  if (paths.length === 0) return found;
  const triples = (await gitOk(ctx, ['check-attr', '-z', '--stdin', ...attributes], { input: joinZ(paths) })).split(
    '\0',
  );
  for (let at = 0; at + 2 < triples.length; at += 3) {
    if (triples[at + 2] !== 'unspecified' && triples[at + 2] !== 'unset') found.add(triples[at]!);
  }
  return found;
}

/**
 * The files of which the user's git stored something else than their bytes: a pointer, ciphertext, other line ends.
 * The setting that did it may be gone by now, so the sizes are compared in any case.
 */
async function convertedFiles(ctx: GitCtx): Promise<Set<string>> {
  // The index knows each file's size, which spares asking the disk about all of them.
  const listing = await gitOk(ctx, ['ls-files', '-s', '-z', '--debug']);
  const files = [...listing.matchAll(SIZED_ENTRY)].flatMap(([, mode, id, path = '', size]) =>
    mode!.startsWith('100') ? [{ id, path, size }] : [],
  );
  const paths = files.map(({ path }) => path);
  const suspects = await withAttributes(ctx, ['filter', 'ident', 'working-tree-encoding'], paths);
  const input = files.map(({ id }) => `${id}\n`).join('');
  const stored = (await gitOk(ctx, ['cat-file', '--batch-check=%(objectsize)', '--buffer'], { input })).split('\n');
  for (const [at, { path, size }] of files.entries()) if (stored[at] !== size) suspects.add(path);
  return new Set(await onDisk(ctx.cwd, [...suspects]));
}

/**
 * Starts the index as a copy of the user's, which spares git from reading every unchanged file. What is taken out of
 * the copy is found again as a new file, unless git ignores it: those are the answer. A seeding that is stopped leaves
 * no index.
 */
export async function seedIndex(repo: Repo, ctx: GitCtx, index: string): Promise<string[]> {
  const source = join(dirname(repo.stateDir), 'index');
  const info = await stat(source).catch(() => null);
  if (!info?.isFile()) return [];
  const draft = { ...ctx, index: `${index}.seed` };
  try {
    await rm(`${draft.index}.lock`, { force: true });
    await copyFile(source, draft.index);
    // Git distrusts entries as young as their index. With a new time it would trust them, and miss an edit.
    const seconds = Math.floor(info.mtimeMs / 1000);
    await utimes(draft.index, seconds, seconds);
    // No tree can be written while there is a conflict, even outside the project.
    const unmerged = splitZ(await gitOk(draft, ['ls-files', '-u', '-z', '--', ':/']));
    const conflicts = unmerged.map((record) => record.slice(record.indexOf('\t') + 1));
    const converted = await convertedFiles(draft);
    const ignored = converted.size > 0 ? await gitOk(draft, ['ls-files', '-c', '-i', '--exclude-standard', '-z']) : '';
    await updateIndex(draft, ['--force-remove'], [...conflicts, ...converted]);
    await rename(draft.index, index);
    return splitZ(ignored).filter((path) => converted.has(path));
  } finally {
    await rm(draft.index, { force: true });
  }
}
