// Starts while files are already arriving: whatever else it imported would have to be read first.
import { closeSync, fstatSync, fsync, futimesSync, lstatSync, open, renameSync, type Stats, writeSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { parentPort } from 'node:worker_threads';

export interface Batch {
  /** The library's folder, below which no link is followed. */
  root: string;
  /** The time that they get, in seconds. */
  time: number;
  files: { number: number; place: string; end: number }[];
  /** Their contents, one after another. */
  bytes: Uint8Array;
}

/** Null for a file that could not be written, or whose name is taken. */
export type Done = [number: number, stat: { size: number; mtimeMs: number } | null][];

const create = promisify(open);
const flush = promisify(fsync);
/** Another computer may have files on their way to the same folder. */
const own = Math.random().toString(36).slice(2, 8);

/** Named like those of any other saving, so that they are left alone and cleared away in the same manner. */
const temporaryName = (place: string, number: number): string =>
  join(dirname(place), `.${basename(place)}.${process.pid}.${own}${number.toString(36)}.partial`);

/** For this moment only: another program may put a link in a folder's place. */
const realFolders = new Set<string>();

function requireReal(folder: string, root: string): void {
  if (folder.length <= root.length || realFolders.has(folder)) return;
  requireReal(dirname(folder), root);
  if (lstatSync(folder).isSymbolicLink()) throw new Error(folder);
  if (realFolders.size === 0) setImmediate(() => realFolders.clear());
  realFolders.add(folder);
}

/**
 * Only what may take long is worth a trip to yet another thread: flushing, and creating a file, for which some disks pass
 * over the places of all that were deleted minutes ago.
 */
async function write(temporary: string, place: string, bytes: Uint8Array, { time, root }: Batch) {
  requireReal(dirname(place), root);
  const file = await create(temporary, 'wx');
  let stat: Stats;
  try {
    requireReal(dirname(place), root);
    writeSync(file, bytes);
    futimesSync(file, time, time);
    await flush(file);
    stat = fstatSync(file);
  } finally {
    closeSync(file);
  }
  if (stat.size !== bytes.length || lstatSync(place, { throwIfNoEntry: false })) throw new Error(place);
  requireReal(dirname(place), root);
  renameSync(temporary, place);
  return { size: stat.size, mtimeMs: stat.mtimeMs };
}

let done: Done = [];

function report(...result: Done[number]): void {
  if (done.length === 0)
    setImmediate(() => {
      parentPort!.postMessage(done);
      done = [];
    });
  done.push(result);
}

parentPort!.on('message', (batch: Batch) => {
  let start = 0;
  for (const { number, place, end } of batch.files) {
    const temporary = temporaryName(place, number);
    write(temporary, place, batch.bytes.subarray(start, end), batch).then(
      (stat) => report(number, stat),
      async () => {
        await rm(temporary, { force: true }).catch(() => {});
        report(number, null);
      },
    );
    start = end;
  }
});
