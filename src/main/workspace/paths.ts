import { readlinkSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { mt } from '@lumivane/core/i18n';
import { loadConfig } from '../config/index.ts';
import { currentVaultRoot, resolvedVaultRoot } from '../library/index.ts';

const MAX_BROKEN_LINKS = 8;

function orNull<T>(look: () => T): T | null {
  try {
    return look();
  } catch {
    return null;
  }
}

/** The folder that the user chose, while it exists; else the open library. */
export function workspaceRoot(): string | null {
  const chosen = loadConfig().workspacePath;
  return typeof chosen === 'string' && orNull(() => statSync(chosen).isDirectory()) ? chosen : currentVaultRoot();
}

export function requireRoot(root = workspaceRoot()): string {
  if (!root) throw new Error(mt('还没有工作区', 'There is no workspace yet'));
  return resolve(root);
}

/** Whether an absolute path is the folder or lies below it, by its spelling alone. */
export const isInside = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

/** With slashes on every system; empty for the root itself. */
export const relativePath = (root: string, path: string): string => relative(root, path).split(sep).join('/');

/**
 * The absolute form of a path, which must not leave the root. Links are not followed: the permission guard judges where
 * they lead.
 */
export function inWorkspace(path: string, root?: string): string {
  const base = requireRoot(root);
  // The guard takes a leading `~` for the home folder, and both must mean the same place.
  const absolute = resolve(base, path.replace(/^~(?=$|[\\/])/, homedir));
  if (!isInside(absolute, base)) {
    throw new Error(mt(`路径不在工作区内：${path}`, `Path is outside the workspace: ${path}`));
  }
  return absolute;
}

/** Where a path really leads, also when its end does not exist yet or is a broken link. */
export function realOf(path: string): string {
  let current = resolve(path);
  let rest: string[] = [];
  for (let links = 0; ; ) {
    const real = orNull(() => realpathSync.native(current));
    if (real) return join(real, ...rest);
    const target = links < MAX_BROKEN_LINKS ? orNull(() => readlinkSync(current)) : null;
    if (target) {
      current = resolve(realOf(dirname(current)), target, ...rest);
      rest = [];
      links += 1;
    } else if (dirname(current) === current) {
      return join(current, ...rest);
    } else {
      rest.unshift(basename(current));
      current = dirname(current);
    }
  }
}

/** Whether a path stays inside the root when all links are followed. */
export const reallyInside = (path: string, root: string): boolean => isInside(realOf(path), realOf(root));

/** Equal for all spellings that this system takes for one place. */
function pathKey(path: string): string {
  const real = realOf(path);
  if (process.platform === 'win32') return real.replace(/[. ]+(?=[\\/]|$)/g, '').toLowerCase();
  return process.platform === 'darwin' ? real.toLowerCase() : real;
}

/** Where bots keep their rules and memories, which no agent may write. */
export const botDirs = (): string[] => ['.bots', '.bots-local'].map((name) => realOf(join(resolvedVaultRoot(), name)));

export function notBotDir(absolute: string, path: string): string {
  const key = pathKey(absolute);
  if (botDirs().some((folder) => isInside(key, pathKey(folder)))) {
    throw new Error(mt(`不能写 Bot 的文件夹：${path}`, `Bot folders cannot be written to: ${path}`));
  }
  return absolute;
}

/** The check before every write of an agent; gives the absolute path. */
export const wsWritable = (path: string, root?: string): string => notBotDir(inWorkspace(path, root), path);
