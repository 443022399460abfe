import { readFileSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';

/** Each registered project folder with its real location, once that has been needed. */
const roots = new Map<string, string | undefined>();
let known: { file: string; mtime: number; folders: string[] } | undefined;

export const isAbsolutePath = (path: unknown): path is string =>
  typeof path === 'string' && isAbsolute(path) && !path.includes('\0');

/** By the spelling alone. */
export function isWithin(folder: string, path: string): boolean {
  const rest = relative(folder, path);
  return !isAbsolute(rest) && !rest.startsWith('..');
}

export function realOrNull(path: string): string | null {
  try {
    return realpathSync.native(path);
  } catch {
    return null;
  }
}

/** Makes a folder's files readable for the application's pages until it ends. */
export function allowProjectRoot(folder: string | undefined): void {
  if (isAbsolutePath(folder) && !roots.has(resolve(folder))) roots.set(resolve(folder), undefined);
}

export function projectFileAllowed(path: unknown): path is string {
  if (!isAbsolutePath(path)) return false;
  for (const [folder, real] of roots) {
    if (isWithin(folder, path)) return true;
    // Outside programs report real paths, such as those below /private on macOS.
    const location = real ?? realOrNull(folder) ?? folder;
    roots.set(folder, location);
    if (isWithin(location, path)) return true;
  }
  return false;
}

function knownProjects(library: string): string[] {
  const file = join(library, '.vibe', 'projects.json');
  try {
    const mtime = statSync(file).mtimeMs;
    if (known?.file !== file || known.mtime !== mtime) {
      const list: unknown = JSON.parse(readFileSync(file, 'utf8'));
      known = {
        file,
        mtime,
        folders: Array.isArray(list) ? list.map((entry) => entry?.path).filter(isAbsolutePath) : [],
      };
    }
    return known.folders;
  } catch {
    return [];
  }
}

/** Also admits, and registers, the library's listed projects and the folders of its quick conversations. */
export function projectFileAllowedIn(library: string | null, path: string): boolean {
  if (projectFileAllowed(path)) return true;
  if (!library || !isAbsolutePath(path)) return false;
  const quick = join(library, '.vibe', 'files');
  const conversation = isWithin(quick, path) && relative(quick, path).split(sep)[0];
  const folder = conversation
    ? join(quick, conversation)
    : knownProjects(library).find((project) => isWithin(project, path));
  allowProjectRoot(folder);
  return folder !== undefined;
}
