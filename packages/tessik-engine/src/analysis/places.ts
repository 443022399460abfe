import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isPackRef, REFUSALS } from '@lumivane/core/music';
import { type Context, leadsInto, placeOf, refusal, type Song } from '../engine/index.ts';

/** Where a sound lies that a call names: from the project's folder, by its whole path, or as `pack:path`. */
export function soundAt(
  { options }: Pick<Context, 'options'>,
  { folder }: Pick<Song, 'folder'>,
  given: string,
): string {
  const own = placeOf(folder, given);
  const isRef = !!options.libraryRoot && !existsSync(own) && isPackRef(given);
  const [pack] = given.split(':', 1);
  const path = isRef ? join(options.libraryRoot, pack, given.slice(pack.length + 1)) : own;
  // A link in a pack may lead anywhere.
  const strays = isRef && !leadsInto(join(options.libraryRoot, pack), path);
  if (strays || !existsSync(path))
    throw refusal(REFUSALS.fileMissing, `找不到文件：${given}`, `The file is not there: ${given}`);
  return path;
}
