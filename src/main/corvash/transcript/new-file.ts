// Adds a file to another program's folder. Ordinary saving can't serve here: its rename replaces what it finds.
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { constants, copyFile, link, mkdir, open, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { namesIn, readRegularNow } from '../../regular-files/index.ts';
import { flushFolder } from '../../save/index.ts';

const NO_HARD_LINKS = ['EPERM', 'ENOTSUP', 'EXDEV', 'EOPNOTSUPP', 'ENOSYS'];
const BATCH_CHARS = 50_000;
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
export async function createNewFile(target: string, content: string | Iterable<string>): Promise<void> {
  const folder = dirname(target);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = join(folder, `.${basename(target)}.${process.pid}.tmp`);
  await using _note = await noted(temporary);
  const file = await open(temporary, 'wx', 0o600);
  try {
    await writeFile(file, content)
      .then(() => file.sync())
      .finally(() => file.close());
    await publish(temporary, target);
  } finally {
    await rm(temporary).catch(() => {});
  }
  await flushFolder(folder);
}

/** The rows are made and written a batch at a time, so that a long session stalls no window. */
export async function createRowsFile(target: string, rows: Iterable<string>) {
  const size = { lines: 0, bytes: 0 };
  function* batches(): Generator<string> {
    let batch = '';
    for (const row of rows) {
      size.lines++;
      size.bytes += Buffer.byteLength(row) + 1;
      batch += `${row}\n`;
      if (batch.length < BATCH_CHARS) continue;
      yield batch;
      batch = '';
    }
    yield batch;
  }
  await createNewFile(target, batches());
  return size;
}
