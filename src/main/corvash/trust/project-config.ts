import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { namesIn, readRegularNow, statOf } from '../../regular-files/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';

const MAX_DEPTH = 4;
const MAX_FILES = 200;
const MAX_BYTES = 1_000_000;

const foldersAbove = (folder: string): string[] =>
  dirname(folder) === folder ? [] : [dirname(folder), ...foldersAbove(dirname(folder))];

/**
 * Those of `files` that exist in the root, and, as absolute paths, in the folders above it: a shell that starts in a
 * subfolder loads them too. The user's own configuration folder is left out, and so is an empty folder, which a shell's
 * sandbox may have left behind.
 */
export function scanProjectConfig(folder: string, files: string[], configDir?: string): string[] {
  const root = realOf(folder);
  const home = realOf(homedir());
  const inHome = files.map((file) => join(home, file.split('/')[0]!)).filter((path) => statOf(path)?.isDirectory());
  const own = configDir ? [...inHome, realOf(configDir)] : inHome;

  return [root, ...foldersAbove(root)].flatMap((base) =>
    files.flatMap((file) => {
      const path = join(base, file);
      const isOwn = own.some((ownFolder) => isInside(path, ownFolder) && !isInside(base, ownFolder));
      if (isOwn || !statOf(path) || namesIn(path)?.length === 0) return [];
      return base === root ? file : path;
    }),
  );
}

/** Of the names and contents of what the scan found. Nothing but regular files is read, and no folder entered twice. */
export function fingerprint(root: string, found: string[]): string {
  const hash = createHash('sha256');
  const entered = new Set<string>();
  let remainingFiles = MAX_FILES;

  function visit(name: string, depth: number): void {
    const path = resolve(root, name);
    const info = remainingFiles > 0 && statOf(path);
    if (!info) return;
    if (!info.isDirectory()) {
      remainingFiles -= 1;
      const content = info.isFile() && (info.size > MAX_BYTES ? String(info.size) : readRegularNow(path));
      hash.update(`${name}\0`).update(content || '?');
      return;
    }
    if (depth > MAX_DEPTH) return;
    const real = realOf(path);
    if (entered.has(real)) {
      // A second name for the same files may give them another meaning.
      hash.update(`${name}\0${real}`);
      return;
    }
    entered.add(real);
    for (const child of namesIn(path)?.sort() ?? []) visit(join(name, child), depth + 1);
  }

  for (const name of found) {
    // A crowded root must not hide what lies above it.
    if (isAbsolute(name)) remainingFiles = MAX_FILES;
    visit(name, 0);
  }
  return hash.digest('hex');
}
