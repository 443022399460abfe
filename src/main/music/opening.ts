import { createHash } from 'node:crypto';
import { dirname, join, resolve } from 'node:path';

/** Where the engine keeps what it can make again, and the one folder that holds the project's sounds. */
export function openingOf(
  cacheRoot: string,
  project: string,
): { path: string; cacheDir: string; assetRoots: string[] } {
  const path = resolve(project);
  const key = createHash('sha1').update(path).digest('hex').slice(0, 16);
  return { path, cacheDir: join(cacheRoot, key), assetRoots: [dirname(path)] };
}

/** Tells the engine's process where the data folder lies. */
export const DATA_VARIABLE = 'TESSIK_DATA';

export const cacheRootIn = (userData: string): string => join(userData, 'tessik', 'cache');
