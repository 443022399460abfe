import { readdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { Region } from './region.ts';

export const SOUND_FILE = /\.(wav|flac|ogg|opus|mp3|m4a|aiff?)$/i;

/** Where a drum of this name lies by General MIDI; the more exact names come first. */
const PLACES: [RegExp, number][] = [
  [/(open|oh).*hat|hat.*open|\boh\b|openhh|hhopen/i, 46],
  [/pedal.*hat|hat.*pedal/i, 44],
  [/hat|\bhh\b|\bch\b/i, 42],
  [/side ?stick|rim/i, 37],
  [/snare|\bsd\b|\bsn\b/i, 38],
  [/kick|bass ?drum|\bbd\b/i, 36],
  [/clap/i, 39],
  [/crash/i, 49],
  [/ride/i, 51],
  [/tamb/i, 54],
  [/cow ?bell/i, 56],
  [/shaker|maraca/i, 70],
  [/clave/i, 75],
  [/tom.*(hi|high|1)|(hi|high).*tom/i, 50],
  [/tom.*(mid|2)|mid.*tom/i, 47],
  [/tom/i, 45],
];
const HATS = new Set([42, 44, 46]);
/** Sounds without such a name begin here. */
const FREE = 60;

const wordsOf = (name: string) => name.replace(/[_\-.]+/g, ' ');

/** Whether the files of a folder look like one drum kit. */
export const looksLikeKit = (names: readonly string[]): boolean =>
  new Set(names.flatMap((name) => PLACES.find(([pattern]) => pattern.test(wordsOf(name)))?.[1] ?? [])).size >= 3;

/** A key for each sound of a folder: drums lie where General MIDI has them, all else follows. */
export function readKit(folder: string): Region[] {
  const taken = new Set<number>();
  const files = readdirSync(folder).filter((name) => SOUND_FILE.test(name) && !name.startsWith('.'));
  const placed = files.sort().map((file) => {
    const wanted = PLACES.find(([pattern]) => pattern.test(wordsOf(file)))?.[1];
    const key = wanted !== undefined && !taken.has(wanted) ? wanted : undefined;
    if (key !== undefined) taken.add(key);
    return { file, key };
  });
  let next = FREE;
  return placed.flatMap(({ file, key }): Region[] => {
    while (key === undefined && taken.has(next)) next++;
    const place = key ?? next++;
    if (place > 127) return [];
    const name = file.slice(0, -extname(file).length);
    const hat = HATS.has(place) ? { group: 1, offBy: 1 } : {};
    const keys = { rootKey: place, lowKey: place, highKey: place };
    return [{ path: join(folder, file), name, ...keys, unit: 'seconds', oneShot: true, ...hat }];
  });
}
