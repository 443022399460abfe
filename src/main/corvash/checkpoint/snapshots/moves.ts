// What no snapshot holds may be moved, packed or copied to a name that snapshots do take. The new file is then the only
// copy, and a restore that knew nothing of this would delete it.

import type { Stats } from 'node:fs';
import { copyFile, readdir, readFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { isSecretPath } from '@lumivane/ai/guard';
import { saveFile } from '../../../save/index.ts';
import { inBatches } from './serial.ts';
import { infoOf, LSTAT_BATCH } from './temp-index.ts';

/** The former name of each file that was moved, by its present one. */
export type Moves = Map<string, string>;

export interface FileMarks {
  size: number;
  /** Of its last change, in whole milliseconds, which git and Node tell alike. */
  time: number;
  /** Stays when a file is moved and then written to. */
  inode?: string;
}

/** By path. */
export type Files = Map<string, FileMarks>;

/** What a chat's last capture saw of the files that it did not take, and of those that were moved. */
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

export const marksOf = ({ size, mtimeMs, ino, birthtimeMs }: Stats): FileMarks => ({
  size,
  time: Math.floor(mtimeMs),
  // The number alone is soon given to another file.
  ...(birthtimeMs > 0 && { inode: `${ino} ${birthtimeMs}` }),
});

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
    if (info?.isFile() && info.size > 0) files.set(path, marksOf(info));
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

/** In which of the `taken` the files live on that are `gone`. `others` are new as well, but no snapshot holds them. */
function findMoves(gone: Files, taken: Taken[], others: FileMarks[]): Moves {
  const marked = taken.map((file) => ({ ...file, ...marksOf(file.info) }));
  const groupBy = (mark: keyof FileMarks) => Map.groupBy(marked, (file) => file[mark]);
  const by = { inode: groupBy('inode'), time: groupBy('time'), size: groupBy('size') };

  const lost = [...gone.values()].filter(({ size }) => size > 0).length;
  const goneInodes = new Set([...gone.values()].flatMap(({ inode }) => inode ?? []));
  const isMoved = ({ inode }: FileMarks) => inode !== undefined && goneInodes.has(inode);
  const movedInodes = new Set([...marked, ...others].filter(isMoved).map(({ inode }) => inode));
  const notMoved = [...gone.values()].filter(({ inode }) => inode === undefined || !movedInodes.has(inode));

  /** Where a file that was packed may be, which keeps its time. Many files may have the same, also such as git knows. */
  function packedAt(from: string, { time, size }: FileMarks): { places: Taken[]; isSure: boolean } {
    const isPacked = (file: FileMarks) => file.time === time && !isMoved(file);
    const places = (by.time.get(time) ?? []).filter(isPacked);
    const elsewhere = others.filter(isPacked);
    const isEnough = places.length + elsewhere.length >= notMoved.filter((file) => file.time === time).length;
    const isNamedSo = places.some(({ path }) => basename(path).startsWith(basename(from)));
    const isAsLarge = [...places.map(({ info }) => info), ...elsewhere].some((file) => file.size === size);
    return { places, isSure: isEnough && (isNamedSo || isAsLarge) };
  }

  function placesOf(from: string, marks: FileMarks): Taken[] {
    // A file that is moved stays itself.
    if (marks.inode !== undefined && movedInodes.has(marks.inode)) return by.inode.get(marks.inode) ?? [];
    const { places, isSure } = packedAt(from, marks);
    return isSure ? places : [...new Set([...places, ...copiesOf(from, marks)])];
  }

  function copiesOf(from: string, marks: FileMarks): Taken[] {
    if (marks.size === 0) return [];
    // A copy has the same size, or about the same once it was edited.
    const sameSize = (by.size.get(marks.size) ?? []).filter(
      ({ path }) => lost <= MANY || basename(path) === basename(from),
    );
    const isSimilar = ({ size }: FileMarks) => Math.abs(size - marks.size) <= marks.size / 4;
    if (sameSize.length > 0 || others.some(isSimilar)) return sameSize;
    const isPrecious = marks.size > LARGE || isSecretPath(from);
    const isAlike = (path: string) => isPrecious || (lost <= FEW && extname(path) === extname(from));
    return marked.filter((file) => file.isNew && isSimilar(file) && isAlike(file.path));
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
  const others = [...files].flatMap(([path, marks]) => (before.files.get(path)?.time === marks.time ? [] : marks));
  // Where another file has taken its place, only the file itself tells that it was moved.
  const replaced = [...before.files].flatMap(([path, { inode }]) => {
    const isReplaced = inode && files.has(path) && files.get(path)!.inode !== inode;
    return isReplaced ? [[path, { size: 0, time: -1, inode }] as const] : [];
  });
  const lost = [...replaced, ...deleted, ...gone.map((path) => [path, before.files.get(path)!] as const)];
  const found = [...findMoves(new Map(lost), taken, others)].map(
    ([path, from]) => [path, before.moves.get(from) ?? from] as const,
  );
  return new Map([...there.map((path) => [path, before.moves.get(path)!] as const), ...found]);
}
