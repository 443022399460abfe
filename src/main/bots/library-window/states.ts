import { createHash } from 'node:crypto';
import { constants, createReadStream, type Stats } from 'node:fs';
import { cp, lstat, readdir, readFile, readlink, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { makeFolder, saveFile, type Writing } from '../../save/index.ts';

/** What a path looked like before a run first touched it. */
export type Before =
  | { k: 'none' }
  /** The content in base64. */
  | { k: 'inline'; b64: string }
  /** Its copy, below the run's folder of copies. */
  | { k: 'snap'; rel: string }
  /** The run's rename took it away to this library path. */
  | { k: 'moved'; to: string };

const INLINE_MAX = 256 * 2 ** 10;
const HASH_MAX = 64 * 2 ** 20;

export const isMissing = ({ code }: NodeJS.ErrnoException) => code === 'ENOENT' || code === 'ENOTDIR';

export async function statusOf(place: string): Promise<Stats | null> {
  try {
    return await lstat(place);
  } catch (error) {
    if (isMissing(error as NodeJS.ErrnoException)) return null;
    throw error;
  }
}

async function listing(folder: string, prefix = ''): Promise<string> {
  const found = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const lines: string[] = [];
  for (const entry of found.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const path = prefix + entry.name;
    const place = join(folder, entry.name);
    if (entry.isDirectory()) {
      lines.push(`d ${path}\n`, await listing(place, `${path}/`));
      continue;
    }
    const { size, mtimeMs } = await lstat(place).catch(() => ({ size: -1, mtimeMs: 0 }));
    lines.push(`f ${path} ${size} ${mtimeMs}\n`);
  }
  return lines.join('');
}

/** Tells whether somebody has changed a path since. Empty for a missing one. */
export async function fingerprint(place: string): Promise<string> {
  const status = await statusOf(place);
  if (!status) return '';
  const hash = createHash('sha256');
  if (status.isDirectory()) return `dir:${hash.update(await listing(place)).digest('hex')}`;
  if (status.isSymbolicLink()) return `link:${await readlink(place)}`;
  if (!status.isFile() || status.size > HASH_MAX) return `size:${status.size}`;
  for await (const piece of createReadStream(place)) hash.update(piece);
  return hash.digest('hex');
}

const copyWhole = (from: string, to: string) =>
  cp(from, to, {
    recursive: true,
    force: true,
    verbatimSymlinks: true,
    preserveTimestamps: true,
    mode: constants.COPYFILE_FICLONE,
  });

/** Keeps what stands at a place; a larger thing as a copy at `rel` in the folder of copies. */
export async function capture(place: string, copies: string, rel: string): Promise<Before> {
  const status = await statusOf(place);
  if (!status) return { k: 'none' };
  if (status.isFile() && status.size <= INLINE_MAX) return { k: 'inline', b64: await readFile(place, 'base64') };
  const copy = join(copies, rel);
  await rm(copy, { recursive: true, force: true });
  await makeFolder(dirname(copy));
  await copyWhole(place, copy);
  return { k: 'snap', rel };
}

/** Keeps content that lies nowhere as it is. */
export async function keepContent(bytes: Uint8Array, copies: string, rel: string): Promise<Before> {
  if (bytes.length <= INLINE_MAX) return { k: 'inline', b64: Buffer.from(bytes).toString('base64') };
  await makeFolder(dirname(join(copies, rel)));
  await saveFile(join(copies, rel), bytes);
  return { k: 'snap', rel };
}

/** What a file held; null for anything else. */
export async function contentOf(before: Before, copies: string): Promise<Buffer | null> {
  if (before.k === 'inline') return Buffer.from(before.b64, 'base64');
  if (before.k !== 'snap') return null;
  const copy = join(copies, before.rel);
  return (await statusOf(copy))?.isFile() ? readFile(copy) : null;
}

/** Whether a place looks as it did then. */
export async function isAt(before: Before, place: string, copies: string): Promise<boolean> {
  if (before.k === 'none') return !(await statusOf(place));
  const present = await fingerprint(place);
  if (before.k === 'inline')
    return present === createHash('sha256').update(Buffer.from(before.b64, 'base64')).digest('hex');
  return before.k === 'snap' && present !== '' && present === (await fingerprint(join(copies, before.rel)));
}

/** Brings a kept state back to its place; not for what never existed or was moved. What stands there goes through `clear`. */
export async function restore(
  before: Before,
  { place, copies, writing, clear }: { place: string; copies: string; writing: Writing; clear(): Promise<unknown> },
): Promise<void> {
  if (before.k !== 'inline' && before.k !== 'snap') throw new Error(`unknown snapshot: ${before.k}`);
  const copy = before.k === 'snap' ? join(copies, before.rel) : null;
  const kept = copy === null ? null : await statusOf(copy);
  if (before.k === 'snap' && !kept) throw new Error(`snapshot missing: ${before.rel}`);
  const present = await statusOf(place);
  await makeFolder(dirname(place));

  if (!copy || kept?.isFile()) {
    if (present && !present.isFile()) await clear();
    await (before.k === 'inline' ? writing.save(place, Buffer.from(before.b64, 'base64')) : writing.copy(copy!, place));
    return;
  }
  const temporary = join(dirname(place), `.${basename(place)}.bot-restore-${process.pid}.partial`);
  await rm(temporary, { recursive: true, force: true });
  try {
    await copyWhole(copy, temporary);
    if (present) await clear();
    await rename(temporary, place);
  } finally {
    await rm(temporary, { recursive: true, force: true }).catch(() => {});
  }
}
