import { extOf } from './paths.ts';

/** File names are compared as disks do that ignore case and the way accents are stored. */
export const foldName = (name: string): string => name.normalize('NFC').toLowerCase();

export const isSameName = (a: string, b: string): boolean => foldName(a) === foldName(b);

/** The characters that file names can't hold everywhere, as `-`; line breaks and the like as a space. */
export const withoutReserved = (name: string): string =>
  name
    .replace(/\p{Cc}+/gu, ' ')
    .trim()
    .replace(/[\\/:*?"<>|]/g, '-');

/** Most disks take names of so many bytes. */
const LONGEST = 255;
/** What is written over a source has a longer name, and a shortened one may still get a number. */
const [MOST_BYTES, SHORTENED_BYTES] = [240, 220];

const bytesOf = (text: string): number => new TextEncoder().encode(text).length;

export const isTooLong = (name: string): boolean => bytesOf(name) > LONGEST;

/** A text with an ending, without those of its last letters for which a name has no room. */
export function nameWithEnding(text: string, ending: string, most = LONGEST): string {
  const letters = [...text.slice(0, most)];
  while (letters.length > 0 && bytesOf(letters.join('') + ending) > most) letters.pop();
  const kept = letters.join('');
  return (kept === text ? kept : kept.trimEnd()) + ending;
}

/** The name, or its beginning and its extension where it is longer than disks take. */
function shortened(name: string): string {
  if (bytesOf(name) <= MOST_BYTES) return name;
  const ext = /\.\w{1,10}$/.exec(name)?.[0] ?? '';
  return nameWithEnding(name.slice(0, name.length - ext.length), ext, SHORTENED_BYTES);
}

/** As `withoutReserved`, never too long, and never hidden: files whose names begin with a dot are passed over. */
export const cleanName = (name: string): string =>
  shortened(withoutReserved(name).replace(/^\.+/, (dots) => '-'.repeat(dots.length)));

/** The name, or with the first number from 2 that makes it free. */
export function freeName(stem: string, ext: string, taken: Iterable<string>, gap = ' '): string {
  const used = new Set(Array.from(taken, foldName));
  let name = stem + ext;
  for (let n = 2; used.has(foldName(name)); n++) name = nameWithEnding(stem, `${gap}${n}${ext}`);
  return name;
}

/** As `freeName`, with the number before the name's extension. */
export function freeFileName(name: string, taken: Iterable<string>, gap?: string): string {
  const ext = extOf(name) && name.slice(-extOf(name).length - 1);
  return freeName(name.slice(0, name.length - ext.length), ext, taken, gap);
}
