import { readdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { inOrder, removeLeftovers, type SaveOptions } from '../save/index.ts';

/** How the engine saves songs and exports: the safe way. What a killed engine has left beside them is taken away. */
export function createEngineSave(saved: (path: string) => void) {
  const tidied = new Set<string>();

  async function tidy(folder: string): Promise<void> {
    if (tidied.has(folder)) return;
    tidied.add(folder);
    await removeLeftovers(folder, await readdir(folder).catch(() => []));
  }

  return async (path: string, content: Uint8Array, options?: SaveOptions): Promise<void> => {
    // Half an export may be what has filled the disk.
    await tidy(dirname(path));
    await inOrder([path], ({ save }) => save(path, content, options));
    saved(path);
  };
}
