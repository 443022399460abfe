import { realpath, stat } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import type { FileBeside } from '@lumivane/core/channels';
import { type SourceKind, sourceKindOf } from '@lumivane/core/library';
import { decodeText, mdImageRefs, texPictureNames, texPicturePaths } from '@lumivane/core/text';
import { readRegular } from '../regular-files/index.ts';

/** Bytes; what lies beyond is left behind, since pages get these at once. */
const MOST = 128 * 1024 * 1024;

/** The places where a text looks for each picture that it shows, from its own folder. */
const lookups: Partial<Record<SourceKind, (text: string) => string[][]>> = {
  md: (text) => Array.from(mdImageRefs(text), (place) => [place]),
  tex: (text) => texPictureNames(text).map((name) => texPicturePaths(name, text)),
};

/** Null for a file that has more than `most` bytes, or is not in the folder: a link may lead anywhere. */
async function readBelow(folder: string, place: string, most: number): Promise<Uint8Array | null> {
  const [root, file] = await Promise.all([realpath(folder), realpath(join(folder, place))]);
  const isBelow = file.startsWith(root.endsWith(sep) ? root : root + sep);
  return isBelow && (await stat(file)).size <= most ? readRegular(file) : null;
}

/**
 * The pictures that a source shows and that lie beside it, without which it isn't whole. `data` is what it holds; `read`
 * reads what lies at a place below its folder.
 */
export async function picturesBeside(
  path: string,
  data?: Uint8Array,
  read: typeof readBelow = readBelow,
): Promise<FileBeside[]> {
  const kind = sourceKindOf(path);
  const look = kind && lookups[kind];
  if (!look) return [];
  const wanted = look(decodeText(data ?? (await readRegular(path))));
  const found: FileBeside[] = [];
  let room = MOST;
  for (const places of wanted)
    for (const place of places) {
      const picture = await read(dirname(path), place, room).catch(() => null);
      if (!picture) continue;
      room -= picture.length;
      found.push({ path: place, data: picture });
      break;
    }
  return found;
}
