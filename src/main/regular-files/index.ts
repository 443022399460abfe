import {
  type BigIntStats,
  closeSync,
  constants,
  fstatSync,
  open as openFile,
  openSync,
  readdirSync,
  readFile,
  readFileSync,
  readlinkSync,
  read as readOpen,
  readSync,
  realpathSync,
  type Stats,
  statSync,
} from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { mt, tx } from '@lumivane/core/i18n';
import { oldestKept } from '@lumivane/core/retention';

/** Opening a named pipe would wait for its writer, and hold one of the few threads that all saving needs. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Reading or writing a pipe or a device may never end. */
export function requireRegular(stats: Stats, path: string | Buffer): void {
  if (stats.isDirectory())
    throw new Error(mt(`这是文件夹，不是文件：${path}`, `This is a folder, not a file: ${path}`));
  if (!stats.isFile()) throw new Error(mt(`不是普通文件：${path}`, `Not a regular file: ${path}`));
}

/** Opens a regular file for reading; pipes and devices, which may never end, are refused. */
export async function openRegular(place: string | Buffer): Promise<{ file: FileHandle; size: number }> {
  const file = await open(place, WITHOUT_WAITING);
  try {
    const info = await file.stat();
    requireRegular(info, place);
    return { file, size: info.size };
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** The same for a thread that may wait. */
export function openRegularNow(place: string | Buffer): { file: number; size: number } {
  const file = openSync(place, WITHOUT_WAITING);
  try {
    const info = fstatSync(file);
    requireRegular(info, place);
    return { file, size: info.size };
  } catch (error) {
    closeSync(file);
    throw error;
  }
}

const TRIES = 5;

function isAt(place: string, file: FileHandle): boolean {
  const [there, here] = [statSync(place), fstatSync(file.fd)];
  return there.ino === here.ino && there.dev === here.dev;
}

/**
 * Where an open file really lies, or null when `path` no longer leads to it. Another program may swap links between any
 * two looks at a path, so that a file which was opened through one would seem to lie elsewhere.
 */
export function placeOfOpen(path: string, file: FileHandle): string | null {
  try {
    if (process.platform === 'linux') {
      const place = readlinkSync(`/proc/self/fd/${file.fd}`);
      return isAt(place, file) ? place : null;
    }
    const place = realpathSync.native(path);
    // Nothing tells the truth here, but to be deceived each time takes more luck than anybody has.
    for (let tries = 0; tries < TRIES; tries++)
      if (!isAt(place, file) || realpathSync.native(path) !== place) return null;
    return place;
  } catch {
    return null;
  }
}

const opened = promisify(openFile);
const readPart = promisify(readOpen);
const readWhole = promisify(readFile) as (file: number) => Promise<Buffer>;
/** Node reads no larger files whole. */
const LARGEST = 2 ** 31 - 2;

/** To fill more memory at once would hold up the other threads. */
const PIECE = 4 * 1024 * 1024;

/** Each trip to the thread pool costs more than reading a small file: mostly one opens it, and one reads it. */
export async function readRegular(place: string): Promise<Buffer> {
  const file = await opened(place, WITHOUT_WAITING);
  try {
    const info = fstatSync(file);
    requireRegular(info, place);
    if (info.size > LARGEST) return await readWhole(file);
    const bytes = Buffer.allocUnsafeSlow(info.size + 1);
    let size = 0;
    do {
      const { bytesRead } = await readPart(file, bytes, size, Math.min(PIECE, bytes.length - size), size);
      if (bytesRead === 0) break;
      size += bytesRead;
    } while (size < info.size);
    // A file that has grown meanwhile is read once more.
    return size > info.size ? await readWhole(file) : bytes.subarray(0, size);
  } finally {
    closeSync(file);
  }
}

const PAUSES = [50, 100, 150, 200];
const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));
const isHeld = (error: unknown) => ['EPERM', 'EACCES', 'EBUSY'].includes((error as { code?: string }).code ?? '');

/** A virus scanner or a cloud drive may hold a file for a moment. */
export async function patiently<Result>(step: () => Promise<Result>): Promise<Result> {
  for (const pause of PAUSES)
    try {
      return await step();
    } catch (error) {
      if (!isHeld(error)) throw error;
      await wait(pause);
    }
  return step();
}

/** Another one after each change of the file, also where its size stays. */
export const versionOf = ({ ino, size, mtimeNs }: BigIntStats): string => `${ino}-${size}-${mtimeNs}`;

/** The same of a path; empty while nothing is there. */
export function versionAt(path: string): string {
  const info = statSync(path, { bigint: true, throwIfNoEntry: false });
  return info ? versionOf(info) : '';
}

/** Another program wrote a file between the look at it and its replacement. */
export class WrittenMeanwhile extends Error {}

const MOST_SWAPS = 8;

/**
 * Compare and swap: `save` makes a file's new content from what the file holds, and passes `beforeReplacing` on to its save.
 * When another program writes the file in between, all is made anew from that.
 */
export async function compareAndSwap<T>(path: string, save: (beforeReplacing: () => void) => Promise<T>): Promise<T> {
  for (let tries = 1; ; tries++) {
    const version = versionAt(path);
    try {
      return await save(() => {
        if (versionAt(path) !== version) throw new WrittenMeanwhile(tx('这个文件正在被别处不断改动'));
      });
    } catch (error) {
      if (!(error instanceof WrittenMeanwhile) || tries === MOST_SWAPS) throw error;
    }
  }
}

/** Differs for every copy of a folder, and stays when it is renamed. Empty for one that can't be examined. */
export function identityOfFolder(path: string): string {
  try {
    const { ino, birthtimeNs } = statSync(path, { bigint: true });
    return `${ino} ${birthtimeNs}`;
  } catch {
    return '';
  }
}

/** Follows links. Nothing for a path that is missing or can't be examined. */
export function statOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** Whether another disk shows in this place than in the folder above. While it is away, an empty folder often stays. */
export const isMounted = (path: string): boolean => statOf(path)?.dev !== statOf(dirname(path))?.dev;

/** False also for the folder of a network drive whose server is gone. */
export const isFolder = (path: string): boolean => statOf(path)?.isDirectory() === true;

/** Libraries that are the root of a disk. */
const mounted = new Set<string>();

/** While the disk of such a library is away, the empty folder in its place is not taken for it. */
export function noteDisk(root: string): boolean {
  if (isFolder(root) && isMounted(root)) mounted.add(root);
  return mounted.has(root);
}

export const isAway = (root: string) => !isFolder(root) || (mounted.has(root) && !isMounted(root));

/** Throws for a library whose folder was renamed or deleted, or whose disk is away. */
export function requireFolder(root: string): void {
  if (isAway(root)) throw new Error(tx('找不到书库文件夹 {path}。它所在的磁盘接上了吗？', { path: root }));
}

/** Nothing for what is no readable folder. */
export function namesIn(folder: string): string[] | undefined {
  try {
    return readdirSync(folder);
  } catch {
    return undefined;
  }
}

/** What nobody has written to in a folder for so many days. */
export function outdatedIn(folder: string, days: number): string[] {
  const names = namesIn(folder) ?? [];
  const times = names.map((name) => statOf(join(folder, name))?.mtimeMs ?? Number.NaN);
  const oldest = oldestKept(times, days, Date.now());
  return names.filter((_, index) => times[index]! < oldest);
}

/** Milliseconds for which one request may hold the process. */
const SLICE = 10;

/** Null for a file that can't be read. */
export function readRegularNow(place: string): Buffer | null {
  let file: number | undefined;
  try {
    file = openSync(place, WITHOUT_WAITING);
    const info = fstatSync(file);
    if (!info.isFile()) return null;
    const bytes = Buffer.allocUnsafe(info.size + 1);
    const size = readSync(file, bytes, 0, bytes.length, 0);
    return size === info.size ? bytes.subarray(0, size) : readFileSync(file);
  } catch {
    return null;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

const SMALL = 64 * 1024;
/** Milliseconds that a small file may take, and for which a slower disk is then left to the thread pool. */
const PROMPT = 2;
const PAUSE = 1000;
let slowUntil = 0;

/** Reads a file for somebody who waits for it alone: a small one is read sooner than another thread is asked. */
export async function readPromptly(place: string): Promise<Buffer> {
  const start = performance.now();
  if (start < slowUntil || statSync(place).size > SMALL) return readRegular(place);
  const bytes = readRegularNow(place);
  if (performance.now() - start > PROMPT) slowUntil = performance.now() + PAUSE;
  return bytes ?? readRegular(place);
}

/**
 * Reads many small files; null for each that can't be read. From the system's cache that is several times faster
 * without the thread pool; on a slow disk the slice is soon used up, and the pool reads the rest side by side.
 */
export function readMany(places: (string | null)[]): Promise<(Buffer | null)[]> {
  const until = performance.now() + SLICE;
  return Promise.all(
    places.map((place) => {
      if (place === null) return null;
      return performance.now() < until ? readRegularNow(place) : readRegular(place).catch(() => null);
    }),
  );
}
