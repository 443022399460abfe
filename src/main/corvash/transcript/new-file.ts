// Adds a file to another program's folder. Ordinary saving can't serve here: its rename replaces what it finds.
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { constants, copyFile, type FileHandle, link, mkdir, open, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { crc32 } from 'node:zlib';
import { tx } from '@lumivane/core/i18n';
import { namesIn, openRegular, readRegularNow } from '../../regular-files/index.ts';
import { flushFolder } from '../../save/index.ts';
import { LINE_FEED, PIECE_BYTES, piecesOf } from './rows.ts';

const NO_HARD_LINKS = ['EPERM', 'ENOTSUP', 'EXDEV', 'EOPNOTSUPP', 'ENOSYS'];
/** Takes a fifth of the time that `Buffer.write` needs for a text with wide characters. */
const encoder = new TextEncoder();
const TEMPORARY = /^\..+\.jsonl\.\d+\.tmp$/;

/** Holds a note with the path of each temporary file that may exist. */
let notesFolder: string | undefined;

export class AlreadyExists extends Error {
  readonly file: string;

  constructor(file: string) {
    super(tx('转接的目标已存在，不会覆盖'));
    this.file = file;
  }
}

/** Removes what a killed process has left in the shells' folders, by its notes in `folder`. No file may be in writing. */
export function sweepUnfinished(folder: string): void {
  notesFolder = folder;
  for (const note of (namesIn(folder) ?? []).map((name) => join(folder, name))) {
    const path = readRegularNow(note)?.toString() ?? '';
    try {
      if (TEMPORARY.test(basename(path))) rmSync(path, { force: true });
      rmSync(note);
    } catch {}
  }
}

async function noted(temporary: string): Promise<AsyncDisposable | undefined> {
  if (!notesFolder) return undefined;
  const note = join(notesFolder, randomUUID());
  await mkdir(notesFolder, { recursive: true, mode: 0o700 })
    .then(() => writeFile(note, temporary, { mode: 0o600 }))
    .catch(() => {});
  return { [Symbol.asyncDispose]: () => rm(note).catch(() => {}) };
}

async function publish(temporary: string, target: string): Promise<void> {
  try {
    await link(temporary, target).catch(async (error) => {
      if (!NO_HARD_LINKS.includes(error.code)) throw error;
      await copyFile(temporary, target, constants.COPYFILE_EXCL);
      await using copy = await open(target, 'r+');
      await copy.sync();
    });
  } catch (error) {
    throw (error as NodeJS.ErrnoException).code === 'EEXIST' ? new AlreadyExists(target) : error;
  }
}

/** The file appears whole or not at all, and only the user may read it. */
export async function createNewFile(
  target: string,
  content: string | ((file: FileHandle) => Promise<void>),
): Promise<void> {
  const folder = dirname(target);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = join(folder, `.${basename(target)}.${process.pid}.tmp`);
  await using _note = await noted(temporary);
  const file = await open(temporary, 'wx', 0o600);
  try {
    await (typeof content === 'string' ? file.writeFile(content) : content(file))
      .then(() => file.sync())
      .finally(() => file.close());
    await publish(temporary, target);
  } finally {
    await rm(temporary).catch(() => {});
  }
  await flushFolder(folder);
}

/** One piece of the rows is made while the one before is written, so that a long session stalls no window. */
export async function createRowsFile(target: string, rows: Iterable<object>) {
  const written = { lines: 0, bytes: 0, checksum: 0 };
  await createNewFile(target, async (file) => {
    let piece = Buffer.allocUnsafeSlow(PIECE_BYTES);
    let spare = Buffer.allocUnsafeSlow(PIECE_BYTES);
    let size = 0;
    let writing = Promise.resolve();

    async function write(): Promise<void> {
      const bytes = piece.subarray(0, size);
      written.bytes += size;
      written.checksum = crc32(bytes, written.checksum);
      await writing;
      writing = file.writeFile(bytes);
      writing.catch(() => {});
      [piece, spare] = [spare, piece];
      size = 0;
    }

    for (const row of rows) {
      const line = JSON.stringify(row);
      const most = 3 * line.length + 1;
      if (size + most > PIECE_BYTES) await write();
      if (most > piece.length) piece = Buffer.allocUnsafeSlow(most);
      size += encoder.encodeInto(line, piece.subarray(size)).written;
      piece[size++] = LINE_FEED;
      written.lines++;
    }
    await write();
    await writing;
  });
  return written;
}

/** Reads the file back, and tells whether it holds just these bytes. */
export async function holds(path: string, { bytes, checksum }: { bytes: number; checksum: number }): Promise<boolean> {
  const opened = await openRegular(path);
  await using file = opened.file;
  let [size, sum] = [0, 0];
  for await (const piece of piecesOf(file)) {
    size += piece.length;
    sum = crc32(piece, sum);
  }
  return size === bytes && sum === checksum;
}
