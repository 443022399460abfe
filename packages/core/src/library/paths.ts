/** The parts joined by single slashes, without one at either end. */
export const joinPath = (...parts: string[]): string =>
  parts
    .filter((part) => part !== '')
    .join('/')
    .replace(/\/+/g, '/')
    .replace(/^\/|\/$/g, '');

export const baseName = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

/** The folder that holds the path; '' at the root. */
export const parentOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')));

/** Where a path with `..` leads from a folder; null for one that leaves what the folder lies in. */
export function pathFrom(folder: string, path: string): string | null {
  const parts = folder.split('/').filter(Boolean);
  for (const step of path.split('/')) {
    if (step !== '..') parts.push(step);
    else if (parts.pop() === undefined) return null;
  }
  return parts.join('/');
}

/** What the path names behind its last `..`. */
export const withoutStepsUp = (path: string): string => path.replace(/^(?:.*\/)?\.\.\//s, '');

/** The set's folder, of a path in the library or of a card's or map's key. */
export const setOf = (path: string): string => path.slice(0, path.indexOf('/'));

/** The lower-case extension without its dot; '' for none, also for a name such as `.md`. */
export function extOf(path: string): string {
  const name = baseName(path);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : '';
}
