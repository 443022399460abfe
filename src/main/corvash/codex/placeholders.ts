import { existsSync } from 'node:fs';
import { rmdir } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * Codex's sandbox on Linux holds these places in a project with empty folders, so that no command can make them. When it is
 * ended hard, they stay behind.
 */
const NAMES = ['.git', '.agents', '.codex', '.aws'];

/** Gives what removes those that are not there yet, as long as they are empty. */
export function placeholdersIn(root: string): () => Promise<void> {
  const places = NAMES.map((name) => join(root, name)).filter((place) => !existsSync(place));
  return async () => {
    await Promise.all(places.map((place) => rmdir(place).catch(() => {})));
  };
}
