/*
 * Tells whether folders exist, through a cache that all callers share, so asking again within five
 * seconds costs no second look at the disk.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';

const FRESH_MS = 5000;
const MAX_CACHED = 1000;
const MAX_ASKED = 500;

const cache = new Map<string, { at: number; exists: boolean }>();

export async function dirExists(path: string, now = Date.now()): Promise<boolean> {
  if (typeof path !== 'string' || !isAbsolute(path)) return false;
  const known = cache.get(path);
  if (known && now - known.at < FRESH_MS) return known.exists;
  const exists = (await stat(path).catch(() => null))?.isDirectory() === true;
  cache.set(path, { at: now, exists });
  // A map keeps the order of first insertion, even when a key is set again, so entry 1001 pushes
  // out the path that was added first.
  if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value as string);
  return exists;
}

/** Which of these folders are still there. */
export async function dirsExist(paths: unknown): Promise<Record<string, boolean>> {
  const now = Date.now();
  const asked = Array.isArray(paths) ? paths.filter((path) => typeof path === 'string').slice(0, MAX_ASKED) : [];
  return Object.fromEntries(await Promise.all(asked.map(async (path) => [path, await dirExists(path, now)])));
}
