import fs from 'node:fs';
import { dirname } from 'node:path';
import { promisify } from 'node:util';

/** A value now, or a promise of it: the same steps run both ways. */
export type Soon<T> = T | Promise<T>;

/** The file operations that saving needs. Those on folders do nothing where a system has no such thing. */
export interface Disk {
  /** Opens for writing: `new` must not exist yet, `over` replaces the content, `old` keeps it, `end` adds to it. */
  open(path: string, how: 'new' | 'over' | 'old' | 'end'): Soon<number>;
  /** Writes some of the bytes and tells how many. */
  write(file: number, bytes: Uint8Array, from: number): Soon<number>;
  size(file: number): Soon<number>;
  /** What a file of this size that was opened for adding holds from there on. */
  end(file: number, from: number, size: number): Soon<Uint8Array>;
  /** Takes away what lies beyond this size. */
  cut(path: string, size: number): Soon<void>;
  /** Resolves when the file's content has reached the disk. */
  flush(file: number): Soon<void>;
  close(file: number): Soon<void>;
  /** Copies a whole file to a name that is not taken yet, and tells its size. */
  copy(from: string, to: string): Soon<number>;
  rename(from: string, to: string): Soon<void>;
  remove(path: string): Soon<void>;
  /** Makes a folder with its parents; tells the topmost one that is new. */
  makeFolder(path: string): Soon<string | undefined>;
  /** Resolves when the folder's list of names has reached the disk. */
  flushFolder(path: string): Soon<void>;
  /** Permissions of a file, or null when there is none. */
  mode(path: string): Soon<number | null>;
  /** Does nothing where files have no permissions. */
  setMode(file: number, mode: number): Soon<void>;
  /** When it was last changed. Does nothing where a file's time can't be set. */
  setTime(file: number, time: Date): Soon<void>;
  pause(milliseconds: number): Soon<void>;
}

const flags = { new: 'wx', over: 'w', old: 'r+', end: 'a+' } as const;
const copyFlags = fs.constants.COPYFILE_EXCL | fs.constants.COPYFILE_FICLONE;
/** The copy of a read-only file can be written again. Some network drives let nobody change permissions. */
const ownersToChange = 0o600;

/** No system writes more than 2 GB at once. */
const lengthFrom = ({ length }: Uint8Array, from: number) => Math.min(length - from, 2 ** 30);

const open = promisify(fs.open);
const write = promisify(fs.write);
const fstat = promisify(fs.fstat);
const close = promisify(fs.close);
const fsync = promisify(fs.fsync);
const read = promisify(fs.read);
const fchmod = promisify(fs.fchmod);
const futimes = promisify(fs.futimes);

/**
 * Group commit: all who ask during a flush, which may have begun before their rename, share the next one. Some systems and
 * network drives cannot flush a folder; the rename itself is then all there is.
 */
function folderFlusher() {
  const flushes = new Map<string, { running: Promise<void>; next?: Promise<void> }>();

  async function flushOnce(path: string): Promise<void> {
    let folder: number;
    try {
      folder = await open(path, 'r');
    } catch {
      return;
    }
    await fsync(folder).catch(() => {});
    await close(folder);
  }

  return function flushFolder(path: string): Promise<void> {
    const flush = flushes.get(path);
    if (flush) {
      const again = () => flushFolder(path);
      flush.next ??= flush.running.then(again, again);
      return flush.next;
    }
    const running = flushOnce(path).finally(() => flushes.delete(path));
    flushes.set(path, { running });
    return running;
  };
}

function flushFolderNow(path: string): void {
  try {
    const folder = fs.openSync(path, 'r');
    try {
      fs.fsyncSync(folder);
    } finally {
      fs.closeSync(folder);
    }
  } catch {}
}

/** A recursive `mkdir` reports a full or read-only disk as a missing folder; a plain one tells the reason. */
async function makeFolder(path: string): Promise<string | undefined> {
  try {
    return await fs.promises.mkdir(path, { recursive: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || dirname(path) === path) throw error;
    const first = await makeFolder(dirname(path));
    await fs.promises.mkdir(path);
    return first ?? path;
  }
}

export const disk: Disk = {
  open: (path, how) => open(path, flags[how]),
  write: async (file, bytes, from) => (await write(file, bytes, from, lengthFrom(bytes, from))).bytesWritten,
  size: async (file) => (await fstat(file)).size,
  end: async (file, from, size) => {
    const bytes = Buffer.alloc(size - from);
    await read(file, bytes, 0, bytes.length, from);
    return bytes;
  },
  cut: fs.promises.truncate,
  flush: fsync,
  close,
  copy: async (from, to) => {
    await fs.promises.copyFile(from, to, copyFlags);
    const { mode, size } = await fs.promises.stat(from);
    await fs.promises.chmod(to, mode | ownersToChange).catch(() => {});
    return size;
  },
  rename: fs.promises.rename,
  remove: (path) => fs.promises.rm(path, { force: true }),
  makeFolder,
  flushFolder: folderFlusher(),
  mode: (path) =>
    fs.promises.stat(path).then(
      ({ mode }) => mode & 0o777,
      () => null,
    ),
  setMode: (file, mode) => fchmod(file, mode).catch(() => {}),
  setTime: (file, time) => futimes(file, time, time).catch(() => {}),
  pause: (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
};

/** The same operations without waiting, for records that are read, changed and saved in one step. */
export const diskNow: Disk = {
  open: (path, how) => fs.openSync(path, flags[how]),
  write: (file, bytes, from) => fs.writeSync(file, bytes, from, lengthFrom(bytes, from)),
  size: (file) => fs.fstatSync(file).size,
  end: (file, from, size) => {
    const bytes = Buffer.alloc(size - from);
    fs.readSync(file, bytes, 0, bytes.length, from);
    return bytes;
  },
  cut: fs.truncateSync,
  flush: fs.fsyncSync,
  close: fs.closeSync,
  copy: (from, to) => {
    fs.copyFileSync(from, to, copyFlags);
    const { mode, size } = fs.statSync(from);
    try {
      fs.chmodSync(to, mode | ownersToChange);
    } catch {}
    return size;
  },
  rename: fs.renameSync,
  remove: (path) => fs.rmSync(path, { force: true }),
  makeFolder: (path) => fs.mkdirSync(path, { recursive: true }),
  flushFolder: flushFolderNow,
  mode: (path) => {
    const found = fs.statSync(path, { throwIfNoEntry: false });
    return found ? found.mode & 0o777 : null;
  },
  setMode: (file, mode) => {
    try {
      fs.fchmodSync(file, mode);
    } catch {}
  },
  setTime: (file, time) => {
    try {
      fs.futimesSync(file, time, time);
    } catch {}
  },
  pause: (milliseconds) => {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
  },
};

/** For few bytes: what takes longer to hand to another thread than to do is done at once. */
export const diskForFew: Disk = { ...diskNow, flush: disk.flush, flushFolder: disk.flushFolder, pause: disk.pause };
