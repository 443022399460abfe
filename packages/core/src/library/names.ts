import { extOf } from './paths.ts';

/** File names are compared as disks do that ignore case and the way accents are stored. */
export const foldName = (name: string): string => name.normalize('NFC').toLowerCase();

export const isSameName = (a: string, b: string): boolean => foldName(a) === foldName(b);

/** The characters that file names can't hold everywhere, as `-`. */
export const withoutReserved = (name: string): string => name.trim().replace(/[\\/:*?"<>|]/g, '-');

/** As `withoutReserved`, and never hidden: files whose names begin with a dot are passed over. */
export const cleanName = (name: string): string =>
  withoutReserved(name).replace(/^\.+/, (dots) => '-'.repeat(dots.length));

/** The name, or with the first number from 2 that makes it free. */
export function freeName(stem: string, ext: string, taken: Iterable<string>, gap = ' '): string {
  const used = new Set(Array.from(taken, foldName));
  let name = stem + ext;
  for (let n = 2; used.has(foldName(name)); n++) name = `${stem}${gap}${n}${ext}`;
  return name;
}

/** As `freeName`, with the number before the name's extension. */
export function freeFileName(name: string, taken: Iterable<string>, gap?: string): string {
  const ext = extOf(name) && name.slice(-extOf(name).length - 1);
  return freeName(name.slice(0, name.length - ext.length), ext, taken, gap);
}
