import { closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs';
import type { PackedFiles } from '@lumivane/core/channels';
import { readRegular, WITHOUT_WAITING } from '../regular-files/index.ts';

/** Milliseconds for which one request may hold the process. */
const SLICE = 10;

function readRegularNow(place: string): Buffer | null {
  let file: number | undefined;
  try {
    file = openSync(place, WITHOUT_WAITING);
    const info = fstatSync(file);
    if (!info.isFile()) return null;
    const bytes = Buffer.allocUnsafe(info.size + 1);
    const size = readSync(file, bytes, 0, bytes.length, 0);
    return size === info.size ? bytes.subarray(0, size) : readFileSync(file);
  } catch {
    return null;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/**
 * Reads many small files into one array. From the system's cache that is several times faster without the thread
 * pool; on a slow disk the slice is soon used up, and the pool reads the rest side by side.
 */
export async function readPacked(places: (string | null)[]): Promise<PackedFiles> {
  const until = performance.now() + SLICE;
  const files = await Promise.all(
    places.map((place) => {
      if (place === null) return null;
      return performance.now() < until ? readRegularNow(place) : readRegular(place).catch(() => null);
    }),
  );
  return { sizes: files.map((file) => file?.length ?? null), bytes: Buffer.concat(files.filter((file) => !!file)) };
}
