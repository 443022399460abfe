/*
 * Gives a bot its file operations, confined to its own folder and the shared one. Each path is
 * first resolved by locate, and those to be changed also pass writable through targetOf. Contents
 * are then read through withFile and folders through inFolder, which both check where the opened
 * handle really lies, since a path can change between check and use. Changes to contents end in
 * writeInto, which replaces a file whole instead of altering it in place.
 */
import { constants, existsSync } from 'node:fs';
import { type FileHandle, lstat, open, readdir, rm } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, relative } from 'node:path';
import type { ComputerFs, FsEntry } from '@lumivane/ai/bots/ports';
import type { BotId } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { moveToTrash } from '@lumivane/runtime';
import { openRegular, placeOfOpen } from '../../regular-files/index.ts';
import { inOrder, makeFolder } from '../../save/index.ts';
import { wholeText } from '../../text-file/index.ts';
import { realOf } from '../../workspace/index.ts';
import { editBytes, globTool, grepTool, readOpenFile } from '../../workspace-files/index.ts';
import { locate, outside, rootsOf, within, writable } from './folders.ts';

/**
 * Listings are cut at this many entries without a notice to the caller.
 */
const MOST_ENTRIES = 1000;
const MOST_EDITED = 16_000_000;
const MOST_SEARCHED = 256_000_000;

const TYPES = new Map(
  Object.entries({
    pdf: 'application/pdf',
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    svg: 'image/svg+xml',
    heic: 'image/heic',
    txt: 'text/plain',
    md: 'text/markdown',
    csv: 'text/csv',
    json: 'application/json',
    html: 'text/html',
    htm: 'text/html',
    zip: 'application/zip',
    epub: 'application/epub+zip',
    mp3: 'audio/mpeg',
    wav: 'audio/wav',
    m4a: 'audio/mp4',
    mp4: 'video/mp4',
    mov: 'video/quicktime',
    docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  }),
);
const typeOf = (path: string) => TYPES.get(extname(path).slice(1).toLowerCase()) ?? 'application/octet-stream';

/**
 * Opens a file of a bot. Its own command may put a link in the path's place at any moment, so only what is open counts,
 * and that must be what the path leads to inside the bot's folders.
 */
async function withFile<Result>(
  path: string,
  bot: BotId,
  use: (file: FileHandle, size: number, place: { real: string; root: string }) => Promise<Result>,
): Promise<Result> {
  const place = locate(path, bot);
  const opened = await openRegular(place.real);
  await using file = opened.file;
  const real = placeOfOpen(place.real, file);
  if (real === null || !within(real, place.root)) throw outside(path);
  // The await matters: the handle is closed when this function leaves, so returning the bare
  // promise would close it under a read still in progress. The real path replaces the located one,
  // so callers see where the open file lies.
  return await use(file, opened.size, { ...place, real });
}

/**
 * Where the platform has no O_DIRECTORY, the flag falls back to 0 and the folder is opened as
 * plain read-only.
 */
const FOLDER = constants.O_RDONLY | (constants.O_DIRECTORY ?? 0);

/**
 * Opens a folder of a bot and hands on a path that leads to just that folder, whatever takes its place meanwhile. Only
 * Linux has such paths; elsewhere it is looked at once more at the end.
 */
async function inFolder<Result>(
  real: string,
  { root, path }: Pick<Target, 'root' | 'path'>,
  use: (folder: string) => Promise<Result>,
): Promise<Result> {
  await using folder = await open(real, FOLDER);
  function check(): void {
    const place = placeOfOpen(real, folder);
    if (place === null || !within(place, root)) throw outside(path);
  }
  check();
  // The descriptor stays bound to the opened folder even if that is renamed or replaced, but the
  // path works only while the handle is open, so use must finish before this returns.
  if (process.platform === 'linux') return await use(`/proc/self/fd/${folder.fd}`);
  const result = await use(real);
  // By now the work is done; a throw here withholds its result but does not undo it.
  check();
  return result;
}

/**
 * Time and random characters keep two writes to the same target from sharing a part file.
 */
const partOf = (target: string) => `${target}.${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}.part`;

export interface Target {
  real: string;
  root: string;
  /** As the bot wrote it. */
  path: string;
}

/** Makes each folder in the one above it, so that none comes to lie where a link leads meanwhile. */
async function makeInside(folder: string, target: Pick<Target, 'root' | 'path'>): Promise<void> {
  // Recursion ends at the first folder that exists. For root/a/b with only root present, the call
  // for b first calls itself for a, which is made inside the opened root, and then b is made
  // inside the opened a.
  if (existsSync(folder)) return;
  // The root has no checked folder above it to be opened, so it is made directly.
  if (folder === target.root || !within(folder, target.root)) return makeFolder(folder);
  const above = dirname(folder);
  await makeInside(above, target);
  await inFolder(above, target, (opened) => makeFolder(join(opened, basename(folder))));
}

/** Fills a new file beside the target and then puts it in the target's place, which must still lie in the bot's folders. */
export async function writeInto(
  { real, root, path }: Target,
  fill: (file: FileHandle) => Promise<void>,
): Promise<void> {
  await makeInside(dirname(real), { root, path });
  await inFolder(dirname(real), { root, path }, async (folder) => {
    const target = join(folder, basename(real));
    // A former regular file passes on its permission bits, so a script with mode 755 asks for 755
    // again after a rewrite. A link or a missing file gives the default 666, which the process's
    // umask narrows.
    const former = await lstat(target).catch(() => null);
    const temporary = partOf(target);
    // O_EXCL makes the open fail if something already has the temporary name, so nothing existing
    // is written through.
    const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0);
    const file = await open(temporary, flags, former?.isFile() ? former.mode & 0o777 : 0o666);
    try {
      try {
        await fill(file);
        // Contents reach the disk before the rename, so a crash should not leave the target's name
        // on a half-written file.
        await file.sync();
      } finally {
        await file.close();
      }
      // Filling can take long, as with a download, so the place is looked up again just before the
      // move.
      if (!within(realOf(temporary), root)) throw outside(path);
      // Ordered by the real path because on Linux target contains a descriptor number, which can
      // differ between two writes to the same file.
      await inOrder([real], ({ move }) => move(temporary, target));
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {});
      throw error;
    }
  });
}

async function entryOf(folder: string, name: string, dir: boolean): Promise<FsEntry> {
  // An entry that vanished after the folder was read is still listed, without time or size. Links
  // are described themselves, not what they lead to.
  const found = await lstat(join(folder, name)).catch(() => null);
  return { name, dir, ...(found && { mtime: found.mtimeMs, ...(!dir && { size: found.size }) }) };
}

const targetOf = (path: string, bot: BotId): Target => {
  const { real, root } = locate(path, bot);
  return { real: writable(real, path), root, path };
};

/** A bot's own folder and the shared one. */
export const botFiles: ComputerFs = {
  roots: async (bot) => ({ ...rootsOf(bot), windows: process.platform === 'win32' }),
  async list(path, bot) {
    const { real, root } = locate(path, bot);
    return inFolder(real, { root, path }, async (folder) => {
      const entries = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => name !== '.DS_Store');
      return Promise.all(
        entries.slice(0, MOST_ENTRIES).map((entry) => entryOf(folder, entry.name, entry.isDirectory())),
      );
    });
  },
  read: (path, range, bot) => withFile(path, bot, (file, size) => readOpenFile(path, file, size, range)),
  bytes: (path, { offset, length }, bot) =>
    withFile(path, bot, async (file, size, { real }) => {
      // With a size of 100, offset 90 and length 50 give 10 bytes; an offset past the end gives 0
      // and skips the read. The file may shrink meanwhile, so the result is cut to what was really
      // read.
      const count = Math.max(0, Math.min(length, size - offset));
      const bytes = new Uint8Array(count);
      const { bytesRead } = count > 0 ? await file.read(bytes, 0, count, offset) : { bytesRead: 0 };
      return { bytes: bytes.subarray(0, bytesRead), size, mime: typeOf(real) };
    }),
  async write(path, content, bot) {
    const target = targetOf(path, bot);
    // A former file that is missing, unreadable or above the limit counts as null, and the write
    // goes on without it. Byte content ignores the former file altogether.
    const read = async (file: FileHandle, size: number) => (size > MOST_EDITED ? null : file.readFile());
    const former = await withFile(path, bot, read).catch(() => null);
    const bytes = typeof content === 'string' ? wholeText(former, content) : content;
    await writeInto(target, (file) => file.writeFile(bytes));
  },
  async edit(path, { before, after, all }, bot) {
    // Resolved before reading, so a place that may not be written is refused before its contents
    // are loaded.
    const target = targetOf(path, bot);
    const found = await withFile(path, bot, (file, size) => {
      if (size > MOST_EDITED) throw new Error(mt(`文件太大：${path}`, `File too large: ${path}`));
      return file.readFile();
    });
    const edited = editBytes(found, { oldText: before, newText: after, ...(all && { replaceAll: all }) });
    await writeInto(target, (file) => file.writeFile(edited.bytes));
    // Called only after the write has succeeded, so a failed write never reports an edit.
    return edited.done(path);
  },
  async glob(pattern, folder, bot) {
    if (isAbsolute(pattern) || pattern.split(/[\\/]/).includes('..'))
      throw new Error(
        mt(`模式要相对 dir，不能带 ..：${pattern}`, `The pattern must be relative to dir, without ..: ${pattern}`),
      );
    const { real, root } = locate(folder ?? '.', bot);
    // Handed to globTool as its way to read folders, so each one read through it is opened and
    // checked by inFolder.
    const entriesOf = (place: string) =>
      inFolder(place, { root, path: pattern }, (opened) => readdir(opened, { withFileTypes: true }));
    const found = await globTool(pattern, root, relative(root, real) || '.', undefined, entriesOf);
    // Lines starting with an ellipsis are kept as they stand. The others are taken as paths
    // relative to root and dropped if a link leads them outside.
    return found
      .split('\n')
      .filter((line) => line.startsWith('…') || within(realOf(join(root, line)), root))
      .join('\n');
  },
  async grep({ pattern, path, glob, ignoreCase }, bot, signal) {
    const { real, root } = locate(path ?? '.', bot);
    return grepTool(pattern, root, {
      path: relative(root, real) || '.',
      // Contents come through withFile, so the check on the open file holds here too. A file above
      // the limit yields an empty buffer instead of an error, and the search goes on.
      readAgain: (file) =>
        withFile(file, bot, async (opened, size) => (size > MOST_SEARCHED ? Buffer.alloc(0) : opened.readFile())),
      ...(glob && { glob }),
      ...(ignoreCase && { ignoreCase }),
      ...(signal && { signal }),
    });
  },
  async trash(path, bot) {
    const { real, root } = targetOf(path, bot);
    if (real === root) throw new Error(mt('不能删掉整个工作文件夹', 'The whole working folder cannot be deleted'));
    // Resolved once more right before the move, in case a link has taken the place since targetOf
    // looked.
    if (!within(realOf(real), root)) throw outside(path);
    await moveToTrash(real);
  },
};
