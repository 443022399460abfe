/** The parameter that names a file or folder, of each method that reads or writes there for the user. */
export const PATH_PARAMS: Record<string, string> = {
  'project.open': 'path',
  'project.create': 'path',
  'project.saveCopy': 'path',
  'project.importUstx': 'path',
  'render.bounce': 'outDir',
  'export.mix': 'path',
  'export.stems': 'outDir',
  'export.midi': 'path',
  'export.credits': 'path',
  'export.ustx': 'path',
  'export.dawproject': 'path',
};

/**
 * An absolute path without detours, with `/` between its names; an empty text for anything else. Only Windows takes `\`
 * for a separator: elsewhere it belongs to a name.
 */
export function normaliseHostPath(path: unknown, isWindows = process.platform === 'win32'): string {
  if (typeof path !== 'string') return '';
  const plain = isWindows ? path.replaceAll('\\', '/') : path;
  const [root] = (isWindows && /^(?:[a-z]:\/|\/\/)/i.exec(plain)) || /^\//.exec(plain) || [];
  if (!root) return '';
  const names: string[] = [];
  for (const name of plain.slice(root.length).split('/')) {
    if (name === '..') names.pop();
    else if (name !== '' && name !== '.') names.push(name);
  }
  return root.toLowerCase() + names.join('/');
}

export const isWithinRoot = (path: string, root: string): boolean =>
  path !== '' && root !== '' && (path === root || path.startsWith(root.endsWith('/') ? root : `${root}/`));
