import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';

/** Opening a named pipe would wait for its writer, and hold one of the few threads that all saving needs. */
export const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Opens a regular file for reading; pipes and devices, which may never end, are refused. */
export async function openRegular(place: string): Promise<{ file: FileHandle; size: number }> {
  const file = await open(place, WITHOUT_WAITING);
  try {
    const info = await file.stat();
    if (!info.isFile()) throw new Error(`Not a regular file: ${place}`);
    return { file, size: info.size };
  } catch (error) {
    await file.close();
    throw error;
  }
}

export async function readRegular(place: string): Promise<Buffer> {
  await using file = (await openRegular(place)).file;
  return await file.readFile();
}
