/** A path with forward slashes, put below a root and written with that root's separator. */
export function fullPath(root: string, relative: string): string {
  const separator = root.includes('\\') && !root.includes('/') ? '\\' : '/';
  return [root.replace(/[\\/]+$/, ''), ...relative.split('/')].join(separator);
}
