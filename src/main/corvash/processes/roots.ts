import { posix, win32 } from 'node:path';

/** Without the prefix of a long or a device path. */
export const stripVerbatim = (path: string): string =>
  path.replace(/^\\\\[?.]\\UNC\\/i, '\\\\').replace(/^\\\\[?.]\\(?=[a-z]:)/i, '');

const backslashed = (path: string) => stripVerbatim(path).replaceAll('/', '\\');

/** An absolute path that is not the root of a file system, a drive or a share. */
export function isProjectRoot(root: unknown, platform: string = process.platform): root is string {
  if (typeof root !== 'string' || root.includes('\0')) return false;
  if (platform !== 'win32') return root.startsWith('/') && posix.resolve(root) !== '/';
  const path = backslashed(root);
  if (!path.startsWith('\\\\')) return /^[a-z]:\\/i.test(path) && !/^[a-z]:\\*$/i.test(win32.normalize(path));
  return !/^\\+[.?](?:\\|$)/.test(path) && win32.normalize(path).split('\\').filter(Boolean).length >= 3;
}

/** Strictly inside, by spelling alone: resolve the links of both first. */
export function isUnder(child: string, parent: string, platform: string = process.platform): boolean {
  if (platform !== 'win32') return child.startsWith(parent.endsWith('/') ? parent : `${parent}/`);
  const form = (path: string) => backslashed(path).replace(/\\+$/, '').toLowerCase();
  return form(child).startsWith(`${form(parent)}\\`);
}
