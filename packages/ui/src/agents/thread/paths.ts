import { decodeWholeAddress } from '@lumivane/core/text';

export { folderName as shortPath } from '@lumivane/core/projects';

export type MediaKind = 'image' | 'video' | 'audio' | 'html';

const MEDIA: [MediaKind, RegExp][] = [
  ['image', /\.(?:png|jpe?g|gif|webp|avif|bmp|svg)$/i],
  ['video', /\.(?:mp4|m4v|mov|webm|mkv|ogv|avi)$/i],
  ['audio', /\.(?:mp3|m4a|wav|flac|ogg)$/i],
  ['html', /\.html?$/i],
];

export const mediaKindOf = (path: string): MediaKind | undefined => MEDIA.find(([, ending]) => ending.test(path))?.[0];

const isAbsolutePath = (path: string): boolean => /^(?:[\\/]|[a-z]:[\\/])/i.test(path);

/** With forward slashes, a capital drive letter, and without dot segments or a closing slash. */
export function normalizePath(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  const start = /^(?:[a-z]:\/?|\/\/(?=[^/])|\/)/i.exec(slashed)?.[0] ?? '';
  const names: string[] = [];
  for (const name of slashed.slice(start.length).split('/')) {
    if (name === '' || name === '.') continue;
    if (name !== '..') names.push(name);
    else if (names.length > 0 && names.at(-1) !== '..') names.pop();
    else if (!start) names.push(name);
  }
  return start.toUpperCase() + names.join('/');
}

/** A relative path seen from the root; any other as it is. */
export const joinRoot = (root: string | undefined, path: string): string =>
  root && !isAbsolutePath(path) ? normalizePath(`${root}/${path}`) : path;

const withSlash = (folder: string): string => (folder.endsWith('/') ? folder : `${folder}/`);

/** The absolute path of what lies inside the root; none for what leads out of it. */
export function resolveInRoot(root: string | undefined, path: string): string | undefined {
  const folder = normalizePath(root ?? '');
  if (!folder || !path || /^~[\\/]/.test(path)) return undefined;
  const whole = normalizePath(joinRoot(folder, path));
  return whole.startsWith(withSlash(folder)) ? whole : undefined;
}

/** A path as seen from the project's folder; one outside it stays whole. */
export const pathInProject = (root: string | undefined, path: string): string =>
  resolveInRoot(root, path)?.slice(withSlash(normalizePath(root ?? '')).length) ?? path;

/** Where a picture that a text names lies, if it may be shown: in the project, or among those that Codex drew. */
export function localImagePath(root: string | undefined, reference: string): string | undefined {
  if (!root || !reference || /^(?:https?|data|blob|page|file):/i.test(reference)) return undefined;
  const path = decodeWholeAddress(reference).split(/[?#]/, 1)[0]!;
  if (mediaKindOf(path) !== 'image' || !normalizePath(root)) return undefined;
  const whole = normalizePath(joinRoot(root, path));
  return whole.includes('/.codex/generated_images/') ? whole : resolveInRoot(root, path);
}
