/*
 * Reads the files that a bot names for import and turns away what does not lie in the bots'
 * folders. A path is opened first and judged by where the open file lies, so replacing the path
 * afterwards does not change what is read. The handles stay open until the whole batch has been
 * read and are then closed, whatever the outcome. What readBatch asks for beside a file goes
 * through the same check by way of readOwn.
 */
import type { FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { IMPORT_EXT } from '@lumivane/ai/library-tools';
import { mt } from '@lumivane/core/i18n';
import { readBatch, requireBatchSize } from '../../media/index.ts';
import { openRegular, placeOfOpen } from '../../regular-files/index.ts';
import { inBotRoots, outside } from '../computer/index.ts';

const MOST_FILES = 50;
const MOST_FILE_BYTES = 300 * 2 ** 20;

function fail(zh: string, en: string): never {
  throw new Error(mt(zh, en));
}

/** The open file at a path, which a command of the bot may replace by a link at any moment. */
async function openOwn(path: string): Promise<{ file: FileHandle; size: number; place: string }> {
  const real = inBotRoots(path);
  if (!real) throw outside(path);
  const opened = await openRegular(real).catch(() => fail(`找不到文件：${path}`, `File not found: ${path}`));
  const { file, size } = opened;
  try {
    // The path was checked before the opening and may have led elsewhere by then, so the place is
    // asked again of the open file. It must be known and must resolve to itself.
    const place = placeOfOpen(real, file);
    if (place === null || inBotRoots(place) !== place) throw outside(path);
    if (size > MOST_FILE_BYTES) fail(`文件超过 300MB：${path}`, `File exceeds 300MB: ${path}`);
    // From here on the caller owns the handle and has to close it.
    return { file, size, place };
  } catch (error) {
    await file.close();
    throw error;
  }
}

function requireKnownKind(place: string, path: string): void {
  // Takes the last ending in lower case: "a.tar.GZ" gives "gz", and "x.d/file" gives none. The
  // real place is used, so a link called a.md that leads to an .exe counts as an .exe.
  const ext = /\.([^./\\]+)$/.exec(place)?.[1]?.toLowerCase() ?? '';
  if (!IMPORT_EXT.has(ext))
    fail(`不支持导入 .${ext} 文件：${path}`, `Importing .${ext} files is not supported: ${path}`);
}

/** Throws for what lies outside the bots' folders, as a link may. */
async function readOwn(folder: string, name: string, most: number): Promise<Uint8Array | null> {
  const { file, size } = await openOwn(join(folder, name));
  try {
    // Too large a file gives null instead of an error, unlike one outside the folders.
    return size <= most ? await file.readFile() : null;
  } finally {
    await file.close();
  }
}

/** The files that a bot wants in the library, whole. They must lie in the bots' folders. */
export async function readImports(given: unknown): ReturnType<typeof readBatch> {
  const paths = (Array.isArray(given) ? given : [])
    .filter((path) => typeof path === 'string')
    .map((path) => path.trim())
    .filter(Boolean);
  if (paths.length === 0) fail('需要 path 或 paths（要导入的文件）', 'path or paths (the files to import) is required');
  if (paths.length > MOST_FILES)
    fail('一次最多导入 50 份，分几次导入', 'At most 50 files can be imported at once; import in several batches');
  const files: Awaited<ReturnType<typeof openOwn>>[] = [];
  try {
    for (const path of paths) {
      const own = await openOwn(path);
      // Noted before its kind is checked, so that the `finally` below closes this one too when the
      // check throws.
      files.push(own);
      requireKnownKind(own.place, path);
    }
    // The sum comes from the sizes found at opening, so too large a batch fails before any content
    // is read.
    requireBatchSize(files.reduce((sum, { size }) => sum + size, 0));
    // Without `await` the `finally` would close the files while they are still being read.
    return await readBatch(
      files.map(({ file, place }) => ({ place, read: () => file.readFile() })),
      readOwn,
    );
  } finally {
    for (const { file } of files) await file.close();
  }
}
