import { rename, writeFile } from 'node:fs/promises';

/** Puts a file that only its owner may read in place at once, so that none is ever half written. */
export async function savePrivately(path: string, text: string): Promise<void> {
  await writeFile(`${path}.partial`, text, { mode: 0o600, flush: true });
  await rename(`${path}.partial`, path);
}
