import { dirname, join } from 'node:path';
import type { FileBeside } from '@lumivane/core/channels';
import { decodeText, texPictureNames, texPicturePaths } from '@lumivane/core/text';
import { readRegular } from '../regular-files/index.ts';
import { mdImageRefs } from './note-images.ts';

/** Bytes; what lies beyond is left behind, since pages get these at once. */
const MOST = 128 * 1024 * 1024;

/** The pictures that a text shows and that lie beside it, without which it isn't whole. */
export async function picturesBeside(path: string, source: Uint8Array, kind: 'md' | 'tex'): Promise<FileBeside[]> {
  const text = decodeText(source);
  const wanted =
    kind === 'tex'
      ? texPictureNames(text).map((name) => texPicturePaths(name, text))
      : Array.from(mdImageRefs(text), (place) => [place]);
  const found: FileBeside[] = [];
  let room = MOST;
  for (const places of wanted)
    for (const place of places) {
      const data = await readRegular(join(dirname(path), place)).catch(() => null);
      if (!data) continue;
      room -= data.length;
      if (room > 0) found.push({ path: place, data });
      break;
    }
  return found;
}
