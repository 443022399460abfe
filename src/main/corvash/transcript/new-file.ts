// Adds a file to another program's folder. Ordinary saving can't serve here: its rename replaces what it finds.
import { constants, copyFile, link, mkdir, open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { flushFolder } from '../../save/index.ts';

const NO_HARD_LINKS = ['EPERM', 'ENOTSUP', 'EXDEV', 'EOPNOTSUPP', 'ENOSYS'];

export class AlreadyExists extends Error {
  readonly file: string;

  constructor(file: string) {
    super(tx('转接的目标已存在，不会覆盖'));
    this.file = file;
  }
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

/** The file appears whole or not at all, and only the user may read it. Gives its size in bytes. */
export async function createNewFile(target: string, content: string | Uint8Array): Promise<number> {
  const folder = dirname(target);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const temporary = join(folder, `.${basename(target)}.${process.pid}.tmp`);
  const file = await open(temporary, 'wx', 0o600);
  try {
    await file
      .writeFile(content)
      .then(() => file.sync())
      .finally(() => file.close());
    await publish(temporary, target);
  } finally {
    await rm(temporary).catch(() => {});
  }
  await flushFolder(folder);
  return Buffer.byteLength(content);
}
