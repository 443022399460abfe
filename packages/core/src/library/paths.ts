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

/** The set's folder, of a path in the library or of a card's or map's key. */
export const setOf = (path: string): string => path.slice(0, path.indexOf('/'));

/** The lower-case extension without its dot; '' for none, also for a name such as `.md`. */
export function extOf(path: string): string {
  const name = baseName(path);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : '';
}
