import { basename } from 'node:path';
import type { FileBeside } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { picturesBeside } from './pictures-beside.ts';

/** Bytes that a page gets at once. */
const MOST = 600 * 2 ** 20;

/** Throws for files that are too much together for a page. */
export function requireBatchSize(bytes: number, most = MOST): void {
  if (bytes > most)
    throw new Error(
      mt('这一批加起来超过 600MB，分几次导入', 'This batch exceeds 600MB in total; import in several batches'),
    );
}

interface BatchFile {
  place: string;
  read(): Promise<Uint8Array>;
}

/** Reads files that an agent puts into the library, each with the pictures beside it. */
export async function readBatch(
  files: readonly BatchFile[],
  readPicture?: Parameters<typeof picturesBeside>[2],
  most?: number,
): Promise<{ name: string; data: Uint8Array; pictures: FileBeside[] }[]> {
  const batch: Awaited<ReturnType<typeof readBatch>> = [];
  let bytes = 0;
  for (const { place, read } of files) {
    const data = await read();
    const pictures = await picturesBeside(place, data, readPicture);
    bytes += pictures.reduce((sum, picture) => sum + picture.data.length, data.length);
    requireBatchSize(bytes, most);
    batch.push({ name: basename(place), data, pictures });
  }
  return batch;
}
