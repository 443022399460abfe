import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { ARRIVING, type Locations } from '../locations.ts';
import { FETCHING } from './installed.ts';
import type { Jobs } from './jobs.ts';

/** The beginning of what a removed pack is called until all of it is gone. */
export const REMOVED = '.removed-';

/** The bytes of all files below a folder. */
async function bytesBelow(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile());
  const sizes = files.map(({ parentPath, name }) =>
    stat(join(parentPath, name)).then(
      ({ size }) => size,
      () => 0,
    ),
  );
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

/**
 * What stands in a location beside its packs: downloads that go on or may be continued, packs that are just moving in,
 * and what nobody will ask for again.
 */
export async function leftoversIn(location: string, { jobs, locations }: { jobs: Jobs; locations: Locations }) {
  const names = await readdir(location).catch(() => []);
  const begun = await jobs.list();
  const isWanted = (pack: string) =>
    begun.some((job) => job.pack === pack && job.state !== 'done' && job.state !== 'canceled');
  const sized = (some: readonly string[]) =>
    Promise.all(
      some.map(async (name) => ({ path: join(location, name), bytes: await bytesBelow(join(location, name)) })),
    );
  const [downloads, orphans] = [true, false].map((wanted) =>
    names.filter((name) => name.startsWith(FETCHING) && isWanted(name.slice(FETCHING.length)) === wanted),
  );
  const [staging, broken] = [true, false].map((moving) =>
    names.filter((name) => name.startsWith(ARRIVING) && locations.isMoving(name.slice(ARRIVING.length)) === moving),
  );
  const removed = names.filter((name) => name.startsWith(REMOVED));
  return {
    downloads: await sized(downloads),
    staging: await sized(staging),
    abandoned: await sized([...orphans, ...broken, ...removed]),
  };
}

/** Deletes folders; gives what that has freed. */
export async function discard(folders: readonly { path: string; bytes: number }[]): Promise<number> {
  for (const { path } of folders) await rm(path, { recursive: true, force: true });
  return folders.reduce((sum, { bytes }) => sum + bytes, 0);
}
