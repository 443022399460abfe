import { open, rename, rm, writeFile } from 'node:fs/promises';

/** Puts a file that only its owner may read in place at once, so that none is ever half written. */
export async function savePrivately(path: string, text: string): Promise<void> {
  const partial = `${path}.partial`;
  try {
    await writeFile(partial, text, { mode: 0o600, flush: true });
    await rename(partial, path);
  } catch (error) {
    // On a full disk it would take the room that others have left.
    await rm(partial, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Writes the text over what the file holds, and blanks over its rest: a full disk still takes that. False for a text that
 * is longer than the file.
 */
export async function saveOver(path: string, text: string): Promise<boolean> {
  await using file = await open(path, 'r+');
  const { size } = await file.stat();
  const bytes = Buffer.from(text + ' '.repeat(Math.max(0, size - Buffer.byteLength(text))));
  if (bytes.length > size) return false;
  await file.write(bytes, 0, size, 0);
  return true;
}
