import { NOT_IN_NAMES } from '../../disk-names/index.ts';

const LONGEST = 80;
/** With the longest ending and the stamp of the trash a name still fits into the 255 bytes that disks allow. */
const MOST_BYTES = 180;

/** As much of a name as fits, cut between characters. */
export function shortName(name: string): string {
  let bytes = 0;
  const kept = [...name.toWellFormed()].slice(0, LONGEST).filter((character) => {
    bytes += Buffer.byteLength(character);
    return bytes <= MOST_BYTES;
  });
  return kept.join('').trim();
}

/** A title as the name of a folder. */
export function slug(title: unknown, fallback: string): string {
  const name = String(title ?? '')
    .replace(NOT_IN_NAMES, '')
    .replace(/^[.\s]+|[.\s]+$/g, '');
  return shortName(name) || fallback;
}
