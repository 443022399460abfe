/*
 * Compares the folder of an installed pack with the files it should have. `verify` sorts what
 * fails into missing or corrupted, and then walks the folder for paths outside `listed`. Extra
 * files are reported but don't make `ok` false.
 */
import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { sizeOf } from '@lumivane/downloads';
import type { CatalogueFile } from './catalogue.ts';
import { isWhole, Turns } from './digest.ts';

const READS_AT_ONCE = 4;

export interface Verification {
  ok: boolean;
  /** Files that were read. */
  checked: number;
  missing: string[];
  corrupted: string[];
  /** What nobody has listed. */
  extra: string[];
}

/**
 * Leaves out whatever has a dot at the start of any part of its path, such as `.pack.json` or
 * `a/.b/c.wav`.
 */
async function pathsBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).split(sep).join('/'))
    .filter((path) => !/(?:^|\/)\./.test(path));
}

/** Reads every file of an installed pack. `listed` are also those that nothing needs yet. */
export async function verify(
  folder: string,
  files: readonly CatalogueFile[],
  listed: ReadonlySet<string>,
  signal: AbortSignal,
): Promise<Verification> {
  const missing: string[] = [];
  const corrupted: string[] = [];
  const turns = new Turns(READS_AT_ONCE);
  const check = async (file: CatalogueFile) => {
    // Checked as each file gets its turn; an abort rejects the whole verification.
    signal.throwIfAborted();
    const path = join(folder, file.path);
    // A file that is there but can't be read counts as corrupted.
    if ((await sizeOf(path)) === undefined) missing.push(file.path);
    else if (!(await isWhole(path, file).catch(() => false))) corrupted.push(file.path);
  };
  await Promise.all(files.map((file) => turns.take(() => check(file))));
  // Disks may return accents in decomposed form, so names are composed before the lookup.
  const extra = (await pathsBelow(folder)).filter((path) => !listed.has(path.normalize('NFC')));
  return {
    ok: missing.length + corrupted.length === 0,
    checked: files.length,
    missing: missing.sort(),
    corrupted: corrupted.sort(),
    extra: extra.sort(),
  };
}
