import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { PickedFile } from '@lumivane/core/channels';
import { sourceKindOf } from '@lumivane/core/library';
import { readRegular } from '../regular-files/index.ts';
import { allowCopy } from './copy-in.ts';
import { picturesBeside } from './pictures-beside.ts';

const largest = 64 * 1024 * 1024;

/** A file as the page gets it: small ones as bytes, media and large ones as a path that may be copied in. */
export async function pickedFile(path: string): Promise<PickedFile> {
  const { isAgentsFile } = await import('../guard/index.ts');
  const file = { name: basename(path), ...((await isAgentsFile(path)) && { fromAgent: true }) };
  const kind = sourceKindOf(path);
  if (kind !== 'audio' && kind !== 'video' && (await stat(path)).size <= largest) {
    const data = await readRegular(path);
    const pictures = await picturesBeside(path, data);
    return { ...file, data, ...(pictures.length > 0 && { pictures }) };
  }
  allowCopy(path);
  return { ...file, path };
}
