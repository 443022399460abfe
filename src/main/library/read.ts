import { closeSync, constants, fstatSync, openSync, readFileSync, readSync } from 'node:fs';
import { open } from 'node:fs/promises';
import type { PackedFiles } from '@lumivane/core/channels';

/** Opening a named pipe would wait for its writer. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);
/** Milliseconds for which one request may hold the process. */
const SLICE = 10;

/** The bytes of a regular file; pipes and devices, which may never end, are refused. */
export async function readRegular(place: string): Promise<Buffer> {
  await using file = await open(place, WITHOUT_WAITING);
  if (!(await file.stat()).isFile()) throw new Error(`Not a regular file: ${place}`);
  return await file.readFile();
}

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
