import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readlink } from 'node:fs/promises';
import { infoOf } from './temp-index.ts';

/** The id under which git would store a file or link; null where there is neither. Its `length` tells the kind of hash. */
export async function blobIdOf(file: string, length: number): Promise<string | null> {
  const info = await infoOf(file);
  if (!info?.isFile() && !info?.isSymbolicLink()) return null;
  const link = info.isSymbolicLink() ? await readlink(file, 'buffer') : null;
  // Git stores the target of a link with slashes.
  const target = link && process.platform === 'win32' ? link.map((byte) => (byte === 0x5c ? 0x2f : byte)) : link;
  const id = createHash(length === 40 ? 'sha1' : 'sha256').update(`blob ${target?.length ?? info.size}\0`);
  for await (const piece of target ? [target] : createReadStream(file)) id.update(piece);
  return id.digest('hex');
}
