// npm and WinGet put launcher scripts (shims) on the PATH. Those need a command interpreter, so they are never run:
// the native executable behind them is.
import { win32 } from 'node:path';

export interface WinIo {
  isFile(path: string): boolean;
  read(path: string): string | undefined;
}

/** Each a path from the shim's folder. */
type Layouts = string[][];

const WIN_SHIM_EXT = ['.cmd', '.bat', '.ps1'];

export const isWinShim = (path: string): boolean => WIN_SHIM_EXT.includes(win32.extname(path).toLowerCase());

/** The executables that a shim names within its own installation. */
export function shimTargets(folder: string, text: string): string[] {
  // The installation is the parent of the shim's folder: `C:\Roaming\npm` gives `c:\roaming\`. The
  // closing backslash keeps a neighbour such as `C:\Roaming2` from matching.
  const installation = `${win32.dirname(win32.normalize(folder)).replace(/\\+$/, '')}\\`.toLowerCase();
  // Takes paths written after `%dp0%` or `%~dp0`, the script's own folder. Joining resolves each
  // `..` before the comparison, so a path that climbs out is dropped.
  return [...text.matchAll(/%~?dp0%?\\?([^"%\r\n]*?\.exe)/gi)]
    .map(([, target = '']) => target.replace(/^[\\/]+/, ''))
    .filter((target) => !/^[a-z]:/i.test(target))
    .map((target) => win32.join(folder, target))
    .filter((path) => path.toLowerCase().startsWith(installation));
}

export function resolveWinShim(shim: string, io: WinIo, layouts: Layouts = []): string | undefined {
  const folder = win32.dirname(shim);
  const firstFile = (paths: string[]) => paths.find((path) => io.isFile(path));
  // Known layouts go first; the shim's text is read only when none of them exists.
  return (
    firstFile(layouts.map((layout) => win32.join(folder, ...layout))) ??
    firstFile(shimTargets(folder, io.read(shim) ?? ''))
  );
}

/**
 * A shim with no executable behind it gives undefined, never its own path.
 */
export function resolveWinPath(path: string, io: WinIo, layouts: Layouts = []): string | undefined {
  if (!io.isFile(path)) return undefined;
  return isWinShim(path) ? resolveWinShim(path, io, layouts) : path;
}

export function findWinExe(name: string, dirs: string[], io: WinIo, layouts: Layouts = []): string | undefined {
  for (const dir of dirs) {
    // Folders outrank extensions: a shim that resolves in an earlier folder beats an `.exe` in a
    // later one. A shim that leads nowhere does not end the search.
    for (const extension of ['.exe', ...WIN_SHIM_EXT]) {
      const found = resolveWinPath(win32.join(dir, name + extension), io, layouts);
      if (found) return found;
    }
  }
}

export function winFallbackDirs(home: string, env: NodeJS.ProcessEnv = {}): string[] {
  // An empty variable counts as unset, so the usual folder under the home is used.
  const roaming = env.APPDATA || win32.join(home, 'AppData', 'Roaming');
  const local = env.LOCALAPPDATA || win32.join(home, 'AppData', 'Local');
  return [
    win32.join(home, '.local', 'bin'),
    win32.join(home, '.claude', 'local'),
    win32.join(roaming, 'npm'),
    win32.join(local, 'Microsoft', 'WinGet', 'Links'),
    win32.join(local, 'Volta', 'bin'),
    win32.join(home, '.bun', 'bin'),
  ];
}
