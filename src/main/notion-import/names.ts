import { cleanName } from '@lumivane/core/library';

const MAX_LENGTH = 100;
/** Disks allow 255; a number, an extension and the temporary file's marks come on top. */
const MAX_BYTES = 180;

/** A title as a file name that every system takes and that a wiki link can hold. Empty when nothing is left. */
export function safeName(title: string): string {
  const chars = [...cleanName(title.replace(/[\p{Cc}\s]+/gu, ' ').replace(/[#[\]^]/g, '-'))].slice(0, MAX_LENGTH);
  while (Buffer.byteLength(chars.join('')) > MAX_BYTES) chars.pop();
  return chars.join('').replace(/[. ]+$/, '');
}

/** Gives each name once, whatever its case; later ones are numbered. */
export function createNamer(taken: Iterable<string> = []): (stem: string, extension?: string) => string {
  const fold = (name: string) => name.normalize('NFC').toLowerCase();
  const used = new Set(Array.from(taken, fold));
  return (stem, extension = '') => {
    let name = stem + extension;
    for (let n = 2; used.has(fold(name)); n++) name = `${stem} ${n}${extension}`;
    used.add(fold(name));
    return name;
  };
}
