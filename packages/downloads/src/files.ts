import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { rename, rm, stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';

export const sizeOf = (path: string): Promise<number | undefined> =>
  stat(path).then(
    ({ size }) => size,
    () => undefined,
  );

/** The SHA-256 of a file. */
export async function digestOf(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path, { highWaterMark: 2 ** 20 }), hash, { signal });
  return hash.digest('hex');
}

/** What has arrived of a file. */
export const partOf = (file: string): string => `${file}.part`;
/** Which version that is the beginning of. */
export const tagOf = (file: string): string => `${partOf(file)}.etag`;

export async function discardPart(file: string): Promise<void> {
  await rm(partOf(file), { force: true });
  await rm(tagOf(file), { force: true });
}

/** On Windows a virus scanner may still hold what has just arrived. */
export async function moveIntoPlace(from: string, to: string): Promise<void> {
  for (let retries = process.platform === 'win32' ? 20 : 0; ; retries--) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (retries === 0) throw error;
      await sleep(250);
    }
  }
}
