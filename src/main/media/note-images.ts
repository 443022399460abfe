import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { normalizeRel } from '@lumivane/core/text';

export const imageTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  bmp: 'image/bmp',
  svg: 'image/svg+xml',
  ico: 'image/x-icon',
};

/** Where an asked-for image lies; null unless the note refers to it and it is in the note's folder or below. */
export function allowedAsset(note: string, asked: string, refs: ReadonlySet<string>): string | null {
  const path = normalizeRel(asked);
  if (path === null || !refs.has(path)) return null;
  const folder = dirname(note);
  const place = resolve(folder, path);
  const below = relative(folder, place);
  return below === '' || isAbsolute(below) || below.split(sep).includes('..') ? null : place;
}
