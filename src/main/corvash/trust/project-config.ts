import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { commandsIn } from '../../project-programs/index.ts';
import { namesIn, readRegularNow, statOf } from '../../regular-files/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';

const MOST_FILES = 5000;
const MOST_READ = 200;
const LARGEST_READ = 1_000_000;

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

export interface ProjectConfig {
  /** Of the names and contents of all files; null where there is too much to look at, which nobody can have trusted. */
  fingerprint: string | null;
  /** What it has the shell run. */
  commands: string[];
}

/** Reads what the scan found: nothing but regular files, and no folder twice. */
export function readProjectConfig(root: string, found: string[]): ProjectConfig {
  const hash = createHash('sha256');
  const commands: string[] = [];
  const entered = new Set<string>();
  let files = 0;

  /** Reading all would hold up every message. The time of a change can't be set back as that of the content can. */
  function stateOf(path: string, info: Stats): Buffer | string {
    if (!info.isFile()) return '?';
    const content = files <= MOST_READ && info.size <= LARGEST_READ && readRegularNow(path);
    if (!content) return `${info.size} ${info.ctimeMs}`;
    commands.push(...commandsIn(path, content.toString()));
    return content;
  }

  function visit(name: string): void {
    const path = resolve(root, name);
    const info = files <= MOST_FILES && statOf(path);
    if (!info) return;
    if (!info.isDirectory()) {
      files += 1;
      hash.update(`${name}\0`).update(stateOf(path, info));
      return;
    }
    const real = realOf(path);
    if (entered.has(real)) {
      // A second name for the same files may give them another meaning.
      hash.update(`${name}\0${real}`);
      return;
    }
    entered.add(real);
    for (const child of namesIn(path)?.sort() ?? []) visit(join(name, child));
  }

  for (const name of found) visit(name);
  return { fingerprint: files > MOST_FILES ? null : hash.digest('hex'), commands };
}
