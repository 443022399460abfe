/*
 * Checks the files that an import names, then reads them in a separate step, so that a caller can
 * ask for approval in between. Paths are made absolute and checked one after another, and the
 * resulting list feeds both the confirmation test and the reading. One bad path fails the whole
 * call.
 */
import { readFile, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { IMPORT_EXT } from '@lumivane/ai/library-tools';
import { mt } from '@lumivane/core/i18n';
import { readBatch, requireBatchSize } from '../../media/index.ts';

const MAX_FILES = 50;
const MAX_FILE_BYTES = 300 * 2 ** 20;

function fullPath(path: string, root?: string): string {
  // Cutting off the tilde leaves `/a.pdf` of `~/a.pdf`, which `join` puts under the home folder.
  // `~x/a.pdf` doesn't match and counts as relative.
  if (path === '~' || path.startsWith('~/')) return join(homedir(), path.slice(1));
  if (isAbsolute(path)) return path;
  if (root) return resolve(root, path);
  throw new Error(
    mt(
      '相对路径需要先选项目文件夹；也可以用绝对路径',
      'A relative path requires choosing a project folder first; you can also use an absolute path',
    ),
  );
}

async function importSize(path: string, full: string): Promise<number> {
  const ext = extname(full).slice(1).toLowerCase();
  // A failed `stat` becomes undefined, so a wrong extension is reported before a missing file.
  const file = await stat(full).catch(() => undefined);
  if (!ext && file?.isDirectory())
    throw new Error(
      mt(`文件夹不能导入，里面的文件可以：${path}`, `A folder can’t be imported, but the files in it can: ${path}`),
    );
  if (!IMPORT_EXT.has(ext))
    throw new Error(mt(`不支持导入 .${ext} 文件：${path}`, `Importing .${ext} files is not supported: ${path}`));
  if (!file?.isFile()) throw new Error(mt(`找不到文件：${full}`, `File not found: ${full}`));
  if (file.size > MAX_FILE_BYTES) throw new Error(mt(`文件超过 300MB：${path}`, `File exceeds 300MB: ${path}`));
  return file.size;
}

/** The full paths of the files that a call names, once all of them can be imported. Nothing is read yet. */
export async function importPaths({ path, paths }: Record<string, unknown>, root?: string): Promise<string[]> {
  // An empty `paths` falls back to `path`. Null entries turn into empty strings and drop out
  // before the count.
  const given = (Array.isArray(paths) && paths.length > 0 ? paths : [path])
    .map((one) => String(one ?? ''))
    .filter(Boolean);
  if (given.length === 0)
    throw new Error(mt('需要 path 或 paths（要导入的文件）', 'path or paths (the files to import) is required'));
  if (given.length > MAX_FILES)
    throw new Error(
      mt('一次最多导入 50 份，分几次导入', 'At most 50 files can be imported at once; import in several batches'),
    );
  const found: string[] = [];
  let bytes = 0;
  for (const one of given) {
    const full = fullPath(one, root);
    // A file named twice counts twice towards the batch size.
    bytes += await importSize(one, full);
    found.push(full);
  }
  requireBatchSize(bytes);
  return found;
}

/** The paths that lie outside the home folder, or in one of its hidden folders or its `Library`. */
export async function importNeedsConfirm(paths: string[], home: string): Promise<string[]> {
  // Links are resolved on both sides, so a link at home that points elsewhere is judged by its
  // target.
  const real = (path: string) => realpath(path).catch(() => path);
  const realHome = await real(home);
  const inside = await Promise.all(paths.map(async (path) => relative(realHome, await real(path))));
  return paths.filter((_, at) => {
    const path = inside[at] ?? '';
    // With home `/home/u`, `/etc/hosts` becomes `../../etc/hosts`, whose first part `..` matches;
    // `docs/a.pdf` gives `docs` and doesn't. The empty alternative catches home itself, and
    // `isAbsolute` a path on another Windows drive.
    return isAbsolute(path) || /^(?:\..*|library|)$/is.test(path.split(sep)[0] ?? '');
  });
}

/** As bytes: in base64, a full batch would be longer than a string can be. */
export const readImports = (paths: string[]) =>
  readBatch(paths.map((place) => ({ place, read: () => readFile(place) })));
