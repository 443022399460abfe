// What a clone that did not finish has made, and how that is cleared away.
import { existsSync, readFileSync } from 'node:fs';
import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isFile } from '../git/index.ts';
import { saveFileNow } from '../save/index.ts';

export interface Remains {
  path: string;
  /** Whether the job made the target itself. */
  ownDir: boolean;
  /** The folders that it made above the target. */
  parents: string[];
}

export const entriesOf = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

/** The index is the last file that a checkout writes. */
export const looksCloned = (folder: string): boolean =>
  ['HEAD', 'index'].every((name) => isFile(join(folder, '.git', name)));

/** Deletes these entries of the target, and then the job's folders as far as they are empty. */
export async function cleanUp({ path, ownDir, parents }: Remains, entries: string[]): Promise<void> {
  for (const name of entries)
    await rm(join(path, name), { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  const made = [...(ownDir ? [path] : []), ...parents].sort((a, b) => b.length - a.length);
  for (const folder of made) await rmdir(folder).catch(() => {});
}

/** For a job of an earlier run. Anything beside a repository that was never checked out may be somebody's work. */
export async function cleanUpLost(remains: Remains): Promise<void> {
  const entries = await entriesOf(remains.path);
  await cleanUp(remains, entries.join('/') === '.git' && !looksCloned(remains.path) ? entries : []);
}

/** The remains of unfinished clones by their job's id. Kept in the file, they outlast a crash. */
export function createRemainsList(file: string | undefined) {
  let list = new Map<string, Remains>();
  try {
    const stored: [string, Remains][] = file ? JSON.parse(readFileSync(file, 'utf8')) : [];
    list = new Map(stored.filter(([, { path }]) => existsSync(path) && !looksCloned(path)));
  } catch {}

  function save(): void {
    try {
      if (file) saveFileNow(file, JSON.stringify([...list]));
    } catch (error) {
      console.warn('[git]', (error as Error).message);
    }
  }

  return {
    get: (id: string): Remains | undefined => list.get(id),
    delete: (id: string): void => void (list.delete(id) && save()),

    /** Takes over what unfinished jobs have made for the same target. */
    add(id: string, remains: Remains): void {
      for (const [former, { path, ownDir, parents }] of list) {
        if (path !== remains.path) continue;
        list.delete(former);
        remains.ownDir ||= ownDir;
        remains.parents = [...new Set([...remains.parents, ...parents])];
      }
      list.set(id, remains);
      save();
    },
  };
}
