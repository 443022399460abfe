import { dirname, join } from 'node:path';
import type { FileBeside } from '@lumivane/core/channels';
import { decodeText, texPictureNames, texPicturePaths } from '@lumivane/core/text';
import { readRegular } from '../regular-files/index.ts';

/** Bytes; what lies beyond is left behind, since pages get these at once. */
const MOST = 128 * 1024 * 1024;

/** The pictures that a TeX source shows and that lie beside it, without which it can't be compiled. */
export async function picturesOfTex(path: string, source: Uint8Array): Promise<FileBeside[]> {
  const text = decodeText(source);
  const found: FileBeside[] = [];
  let room = MOST;
  for (const name of texPictureNames(text))
    for (const place of texPicturePaths(name, text)) {
      const data = await readRegular(join(dirname(path), place)).catch(() => null);
      if (!data) continue;
      room -= data.length;
      if (room > 0) found.push({ path: place, data });
      break;
    }
  return found;
}
