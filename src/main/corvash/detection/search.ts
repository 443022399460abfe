/*
 * Finds a shell's executable in a list of folders, or judges a path that was given. `findShell`
 * tries the shell's own name and then its aliases through `findExe`, which leaves Windows to the
 * functions for shims. File system errors become plain fallback values, so a missing or unreadable
 * path counts as not found.
 */
import { accessSync, constants, readdirSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, isAbsolute, join, win32 } from 'node:path';
import { readRegularNow } from '../../regular-files/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { findWinExe, resolveWinPath, type WinIo, winFallbackDirs } from './windows.ts';

function orElse<T>(fallback: T, attempt: () => T): T {
  try {
    return attempt();
  } catch {
    return fallback;
  }
}

const isFile = (path: string) => orElse(false, () => statSync(path).isFile());
export const realPath = (path: string) => orElse(path, () => realpathSync(path));
/**
 * Execute permission alone is not enough, as folders usually have it too.
 */
export const isExecutable = (path: string) =>
  orElse(false, () => {
    accessSync(path, constants.X_OK);
    return isFile(path);
  });

export const realWinIo: WinIo = { isFile, read: (path) => readRegularNow(path)?.toString().slice(0, 65_536) };

/** Where shells are commonly installed. */
export function fallbackDirs(home = homedir(), platform: string = process.platform, env = process.env): string[] {
  if (platform === 'win32') return winFallbackDirs(home, env);
  const nvm = join(home, '.nvm', 'versions', 'node');
  // The order is the order of preference, since the first hit wins. Without nvm its folder cannot
  // be read and adds nothing.
  return [
    ...['.local/bin', '.claude/local'].map((dir) => join(home, dir)),
    ...['/opt/homebrew/bin', '/usr/local/bin'],
    ...['.volta/bin', '.bun/bin'].map((dir) => join(home, dir)),
    ...orElse<string[]>([], () => readdirSync(nvm)).map((version) => join(nvm, version, 'bin')),
  ];
}

/** One program behind many links, which tells by the link's name what to run. */
const DISPATCHERS = ['volta-shim', 'mise', 'snap'];

/** A relative folder is passed over: it would mean wherever the application happened to be started. */
export function findExe(
  name: string,
  dirs: string[],
  platform: string = process.platform,
  io = realWinIo,
  winShim?: string[][],
): string | undefined {
  if (platform === 'win32') return findWinExe(name, dirs.filter(win32.isAbsolute), io, winShim);
  const found = dirs
    .filter(isAbsolute)
    .map((dir) => join(dir, name))
    .find(isExecutable);
  const real = found && realPath(found);
  // Links are resolved, except those to a dispatcher: `codex` leading to `volta-shim` stays
  // `codex`, because the shim run by its real name would not know what to start.
  return real && DISPATCHERS.includes(basename(real)) ? found : real;
}

export interface Machine {
  home: string;
  platform: string;
  winIo: WinIo;
}

/**
 * Only a leading `~/` is replaced: `~/x` becomes `x` within the home, and other paths stay as they
 * are.
 */
export const inHome = (dirs: string[], home: string): string[] =>
  dirs.map((dir) => (dir.startsWith('~/') ? join(home, dir.slice(2)) : dir));

export function usablePath(path: string, meta: ShellMeta, { platform, winIo }: Machine): string | undefined {
  if (platform === 'win32') return resolveWinPath(path, winIo, meta.winShim);
  // The path is returned as given, with its links unresolved.
  return isExecutable(path) ? path : undefined;
}

/** By its own name, or by an alias that proves to be the shell's own installation. */
export function findShell(meta: ShellMeta, dirs: string[], { home, platform, winIo }: Machine): string | undefined {
  // Alias folders replace `dirs` for aliases, they do not add to them. An alias without an
  // `aliasReal` pattern is accepted wherever it is found.
  const find = (name: string, where: string[]) => findExe(name, where, platform, winIo, meta.winShim);
  return (
    find(meta.bin, dirs) ??
    meta.aliases
      ?.map((alias) => find(alias, meta.aliasDirs ? inHome(meta.aliasDirs, home) : dirs))
      .find((path) => path && (meta.aliasReal?.test(realPath(path)) ?? true))
  );
}
