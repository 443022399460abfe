// What no snapshot holds may be moved, packed or copied to a name that snapshots do take. The new file is then the only
// copy, and a restore that knew nothing of this would delete it.
import type { Stats } from 'node:fs';
import { copyFile, readdir, readFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { saveFile } from '../../../save/index.ts';
import { isSecretPath } from '../../protected/index.ts';
import { inBatches } from './serial.ts';
import { infoOf, LSTAT_BATCH } from './temp-index.ts';

/** The former name of each file that was moved, by its present one. */
export type Moves = Map<string, string>;

/** Sizes and times of change by path; in whole milliseconds, which git and Node tell alike. */
export type Files = Map<string, { size: number; time: number }>;

/** What a chat's last capture saw of the files that it did not take. */
export interface Unheld {
  files: Files;
  moves: Moves;
}

export interface Taken {
  path: string;
  info: Stats;
  isNew: boolean;
}

/** Nobody keeps files of his own in these, and they hold tens of thousands. */
const DEPENDENCIES =
  /^(?:node_modules|\.git|\.?venv|__pycache__|site-packages|\.gradle|\.cache|\.next|\.nuxt|\.turbo)$/;
const MAX_FILES = 5000;
/** When more are gone, an equal size is chance unless the name is equal too. */
const MANY = 100;
const FEW = 10;
const LARGE = 2 ** 20;

const timeOf = ({ mtimeMs }: Stats) => Math.floor(mtimeMs);

export async function readUnheld(file: string): Promise<Unheld | null> {
  try {
    const { files, moves } = JSON.parse(await readFile(file, 'utf8'));
    return { files: new Map(files), moves: new Map(moves) };
  } catch {
    return null;
  }
}

export const saveUnheld = (file: string, { files, moves }: Unheld): Promise<unknown> =>
  saveFile(file, JSON.stringify({ files: [...files], moves: [...moves] }));

export const copyUnheld = (from: string, to: string): Promise<void> => copyFile(from, to).catch(() => {});

/** Looks at these files, and into the folders among them, which end with a slash. What lies deep may stay unlisted. */
export async function listFiles(real: string, paths: string[]): Promise<Files> {
  const files: Files = new Map();
  async function look(path: string): Promise<string[]> {
    if (path.endsWith('/')) {
      if (DEPENDENCIES.test(basename(path))) return [];
      const entries = await readdir(join(real, path), { withFileTypes: true }).catch(() => []);
      return entries.map((entry) => path + entry.name + (entry.isDirectory() ? '/' : ''));
    }
    const info = await infoOf(join(real, path));
    if (info?.isFile() && info.size > 0) files.set(path, { size: info.size, time: timeOf(info) });
    return [];
  }
  let seen = 0;
  for (let level = paths; level.length > 0; ) {
    const within = level.slice(0, MAX_FILES - seen);
    seen += within.length;
    level = (await inBatches(within, LSTAT_BATCH, look)).flat();
  }
  return files;
}

/** In which of the `taken` the files live on that are `gone`. `appeared` are new as well, but no snapshot holds them. */
function findMoves(gone: Files, taken: Taken[], appeared: Files): Moves {
  const fresh = taken.filter(({ isNew }) => isNew);
  const byTime = Map.groupBy(taken, ({ info }) => timeOf(info));
  const bySize = Map.groupBy(taken, ({ info }) => info.size);
  const others = [...appeared.values()];

  function placesOf(from: string, { size, time }: { size: number; time: number }): Taken[] {
    if (size === 0) return [];
    // Who moves or packs a file keeps its time, who copies it keeps its size, and an edit changes that a little.
    const sameTime = byTime.get(time);
    if (sameTime || others.some((other) => other.time === time)) return sameTime ?? [];
    const sameSize = (bySize.get(size) ?? []).filter(
      ({ path }) => gone.size <= MANY || basename(path) === basename(from),
    );
    const isSimilar = (other: { size: number }) => Math.abs(other.size - size) <= size / 4;
    if (sameSize.length > 0 || others.some(isSimilar)) return sameSize;
    const isPrecious = size > LARGE || isSecretPath(from);
    const isAlike = (path: string) => isPrecious || (gone.size <= FEW && extname(path) === extname(from));
    return fresh.filter(({ path, info }) => isSimilar(info) && isAlike(path));
  }

  return new Map([...gone].flatMap(([from, file]) => placesOf(from, file).map(({ path }) => [path, from] as const)));
}

/**
 * What was moved since the chat's last capture, and before that if it is still where it was moved to. `deleted` are
 * files that git knows, and snapshots still don't take.
 */
export async function followMoves(
  real: string,
  before: Unheld,
  files: Files,
  taken: Taken[],
  deleted: Files,
): Promise<Moves> {
  async function parted(paths: Iterable<string>): Promise<{ there?: string[]; gone?: string[] }> {
    const all = [...paths];
    const infos = await inBatches(all, LSTAT_BATCH, (path) => infoOf(join(real, path)));
    return Object.groupBy(all, (_, at) => (infos[at]?.isFile() ? 'there' : 'gone'));
  }
  const { there = [] } = await parted(before.moves.keys());
  const { gone = [] } = await parted([...before.files.keys()].filter((path) => !files.has(path)));
  const appeared = new Map([...files].filter(([path]) => !before.files.has(path)));
  const lost = new Map([...deleted, ...gone.map((path) => [path, before.files.get(path)!] as const)]);
  const found = findMoves(lost, taken, appeared);
  return new Map([...there.map((path) => [path, before.moves.get(path)!] as const), ...found]);
}
